/* What all families of operations share. An application's usual course:
 *
 *     INIT_connect           gives a server handle (init.h)
 *     FT_openSession ...     most families want a session on it
 *     FT_putFile ...         any number of calls, each to its end or in the background (nb.h)
 *     FT_closeSession
 *     INIT_disconnect
 *
 * The ZORP_ words in the declarations are explained in marks.h.
 *
 * Results. The headers give the most frequent ones by their numbers. Any call on a server can end with these:
 *
 *       -1  BAD_PARAM                an argument that can't be used
 *       -3  SYSTEM_ERROR             mostly a lack of memory, here or on the server
 *       -9  CONNECTION_FAILED        the connection is down, or was lost during the call
 *      -10  PROTOCOL_ERROR           a reply that makes no sense, or a request that can't be sent: one above 256 MiB, or with
 *                                    lists nested more than 64 deep
 *      -11  GENERAL_FAILURE          mostly a lack of memory or threads here
 *      -12  INVALID_HANDLE           a server handle or a session that is NULL or isn't open
 *      -88  (it has no name)         a negative count, or a count without its ZORP_REQUIRED array; nothing was sent
 *      -99  FUNCTION_NOT_COMPATIBLE  a server has the call with other parameters. From then on the operation answers so on
 *                                    every connection of the process
 *     -100  FUNCTION_NOT_AVAILABLE   the server doesn't have the call
 *     -102  TIMEOUT                  no reply within the handle's time limits (init.h)
 *     -103  CANCELED                 the call's ticket was cancelled
 *
 * After -9, -102 and -103 the server may have done the work all the same. Its own results are passed on as they are, also
 * those without a name, so compare with TESSARY_RESULT_OK instead of testing the sign.
 *
 * Outputs. Set them to NULL and 0 before the call, and use them only after TESSARY_RESULT_OK, unless the operation says
 * otherwise. Even a success may lack a text, an array or a record, and a failed or cancelled call may have brought some: release
 * what is there, whatever the result. What an operation allocates (ZORP_NEW, ZORP_NEW_ARRAY) is yours. Release
 * texts and plain arrays with tessary_free, arrays of texts with freeStringList, attribute lists with freeTessaryAttributes (all
 * in misc.h), and other records with their family's own operation. Never use free.
 *
 * Copies and releases. A copy (ZORP_COPY) is yours, and shares nothing with its source but the fields marked ZORP_ORIGINAL. Set
 * the place for it to NULL first; what it held isn't released. A NULL source gives NULL, a NULL place is -1, and a lack of
 * memory is -3 and leaves NULL. A release (ZORP_RELEASE) accepts NULL. Never give it an event that a callback received, only a
 * copy of one. Neither talks to a server, yet unless ZORP_UNCHECKED they refuse a server handle whose connection is down or
 * closed, and then do nothing. So pass NULL for it, which always serves.
 *
 * Kept events. The copy of a job event or an accounting event has a server handle of its own, which stands for the original, the
 * handle that was connected. A call through it, or through a session opened with it, is in every way a call on the original: it
 * follows and changes the same settings, keeps it from being disconnected, and its events name the original. Use it only in
 * calls, since its fields don't follow. It can't be disconnected or connected (-12). Once the original is disconnected its
 * calls answer -9 for good (INIT_handleIsValid -12), and they may begin even while another thread disconnects. The handle goes
 * with its event, and a session opened with it goes on naming it: close such sessions, and let every call through either end,
 * before you release the event. Copies of all other events share the original itself.
 *
 * Threads. Any number of threads may call on one server handle at once, and wait for, ask or cancel one ticket. None may
 * begin to use a handle or a ticket while another disconnects or destroys it. They may share a session as they share a handle,
 * as long as its record stays in place, unless its family says otherwise. Other records, lists and outputs have no lock.
 * Callbacks run beside the application's own threads:
 *  - those of subscriptions on one thread of the library for each server handle, one at a time and in the order of the
 *    events, so a slow one holds up that handle's other events. Only what a subscription lists at its start comes on the
 *    thread of its ticket, before any change;
 *  - those of a search for servers on the thread that runs it: the caller's without a ticket, else one of the library;
 *  - those of a ticket one at a time, on the thread that advances or ends its call, or on the registering thread, before
 *    the registration returns, when they are due already. Only an automatic connect goes on while its progress callback
 *    runs, on another thread of the library.
 *
 * Versions. Each family's interface has a version. ..._client_api_version gives the library's, and ..._query_api_version asks
 * for the server's. That one has no result: when it fails the numbers stay as they were, so set them to 0 first.
 *
 * The call trace. With the environment variable ZORP_TRACE set to "stdout", "stderr" or a file's path, every call is written
 * there with its arguments, outputs and result. Parameters that take a password or a key are masked, but a password that is
 * the value of a setting or an attribute is traced like any other value. Warnings go to standard error in any case, or to
 * tessary_setTraceHook (misc.h).
 *
 * In a program that was started without standard input, output or error, the library opens the null device in its place. Where
 * nobody reads standard output or error any more, what it writes there is lost, and raises no SIGPIPE. */
#ifndef ZORP10_COMMON_H
#define ZORP10_COMMON_H

#include <stdint.h>

#include <zorp10/marks.h>

typedef int8_t int8;
typedef uint8_t uint8;
typedef int32_t int32;
typedef uint32_t uint32;
typedef int64_t int64;
typedef uint64_t uint64;
typedef float float32;

/* 0 is false, everything else true. jpeglib.h, which you may want for previews, has another type of this name: include the two
 * in separate source files. */
typedef uint8_t boolean;

#define MSWSTDCALL /* the calling convention of callbacks: the usual one */

/* 0 for success, a negative code for a failure. trpc_enum_TessaryResult_get_name and trpc_enum_TessaryResult_get_description
 * put one into words, and give NULL for one that isn't listed here. Some descriptions hold HTML. */
typedef enum TessaryResult ZORP_INT32_ENUM {
    TESSARY_RESULT_OK = 0 ZORP_MEANS("Operation completed successfully."),
    TESSARY_RESULT_BAD_PARAM = -1 ZORP_MEANS("Unacceptable parameter was passed in the call."),
    TESSARY_RESULT_ACCESS_DENIED = -2 ZORP_MEANS("Invalid username/password, or the permission set for this service do not allow you access to the service."),
    TESSARY_RESULT_SYSTEM_ERROR = -3 ZORP_MEANS("Server hardware error; possibly a lack of memory."),
    TESSARY_RESULT_FILE_NOT_FOUND = -5 ZORP_MEANS("File specified was not found, or the path specified does not exist."),
    TESSARY_RESULT_BUSY = -6 ZORP_MEANS("If you try to perform an action on a job which is not in a state in which it is capable of performing that action, this error is returned. For example, if you try to RIP a job which is still spooling, you will get this result."),
    TESSARY_RESULT_HOST_NOT_FOUND = -7 ZORP_MEANS("Could not connect to the IP address specified."),
    TESSARY_RESULT_HOST_UNREACHABLE = -8 ZORP_MEANS("No longer able to interact with server."),
    TESSARY_RESULT_CONNECTION_FAILED = -9 ZORP_MEANS("Not able to connect to the server at the specified IP address. The server is not responding; possibly the server is down or the network is down."),
    TESSARY_RESULT_PROTOCOL_ERROR = -10 ZORP_MEANS("The tessary connection encountered unexpected errors in the underlying protocol.  This is usually indicative of memory corruption or parameters that do not match their struct types."),
    TESSARY_RESULT_GENERAL_FAILURE = -11 ZORP_MEANS("Client hardware error; possibly a lack of memory."),
    TESSARY_RESULT_INVALID_HANDLE = -12 ZORP_MEANS("The session handle being passed was not properly initialized or does not exist."),
    TESSARY_RESULT_LP_NOT_FOUND = -13 ZORP_MEANS("Logical printer specified does not exist."),
    TESSARY_RESULT_LP_EXISTS = -14 ZORP_MEANS("A logical printer with the name you specified already exists."),
    TESSARY_RESULT_ITEM_NOT_FOUND = -15 ZORP_MEANS("A bad/unrecognized job ID or key was specified."),
    TESSARY_RESULT_BAD_DEVICE_INDEX = -16 ZORP_MEANS("Device index was out of range."),
    TESSARY_RESULT_NO_SUCH_SCOPE = -17 ZORP_MEANS("The scope specified in <b>scope</b> was not found on the server."),
    TESSARY_RESULT_KEY_NOT_FOUND = -18 ZORP_MEANS("No key specified by <b>keyname</b>, <b>key</b>, etc. was not found on the server."),
    TESSARY_RESULT_VALUE_NOT_FOUND = -19 ZORP_MEANS("One or more of the values specified in <b>attr</b> or by <b>value</b> was not acceptable to the corresponding key."),
    TESSARY_RESULT_MALFORMED_ATTRIBUTES = -20 ZORP_MEANS("The attribute set that was submitted is not valid."),
    TESSARY_RESULT_INVALID_SCOPE = -21 ZORP_MEANS("The scope specified cannot be used with this function."),
    TESSARY_RESULT_CONSTRAINTS_VIOLATED = -22 ZORP_MEANS("One or more of the new defaults violates server constraints."),
    TESSARY_RESULT_FILE_LOCKED = -23 ZORP_MEANS("File specified was already locked."),
    TESSARY_RESULT_OUT_OF_MEMORY = -24 ZORP_MEANS("Server is out of memory."),
    TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH = -25 ZORP_MEANS("The local path specified could not be read or written."),
    TESSARY_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH = -26 ZORP_MEANS("The path specified was not found on the server's media."),
    TESSARY_RESULT_LOCL_PARMERR = -30 ZORP_MEANS("An invalid parameter was passed to a LOCL function."),
    TESSARY_RESULT_LOCL_NOMEMERR = -31 ZORP_MEANS("The LOCL service has run out of memory."),
    TESSARY_RESULT_LOCL_INVALID_HANDLE = -32 ZORP_MEANS("An invalid session handle was passed to a LOCL function."),
    TESSARY_RESULT_LOCL_UNKNOWN_KEY = -33 ZORP_MEANS("The requested key is unknown to the LOCL service."),
    TESSARY_RESULT_LOCL_INVALID_LOCALE = -34 ZORP_MEANS("The requested locale is not supported by the LOCL service."),
    TESSARY_RESULT_LOCL_INVALID_ENCODING = -35 ZORP_MEANS("The requested encoding is not supported by the LOCL service."),
    TESSARY_RESULT_LOCL_INTERNAL_ERROR = -36 ZORP_MEANS("Unexpected error in a LOCL function."),
    TESSARY_RESULT_LOCL_UNSUPPORTED = -37 ZORP_MEANS("The specified locale or encoding is not currently supported by the LOCL service."),
    TESSARY_RESULT_OFFSET_OUT_OF_RANGE = -38 ZORP_MEANS("Offset into array or file is not valid."),
    TESSARY_RESULT_BAD_LIMIT = -39 ZORP_MEANS("The limit specified is less than 0(zero)."),
    TESSARY_RESULT_ACTION_UNNECESSARY = -40 ZORP_MEANS("The server is already in the state that was asked for."),
    TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL = -41 ZORP_MEANS("A <b>NULL</b> value was passed in a parameter that must not be <b>NULL</b>."),
    TESSARY_RESULT_NO_DEFAULT = -42 ZORP_MEANS("The key specified has no default value."),
    TESSARY_RESULT_NO_CONSTRAINTS = -43 ZORP_MEANS("<b>ATTR_checkConstraints()</b> was called on a key that has no constraints."),
    TESSARY_RESULT_BAD_ARRAY_SIZE = -44 ZORP_MEANS("specified array size is not valid."),
    TESSARY_RESULT_JOB_NOT_FOUND = -50 ZORP_MEANS("The job specified was not found on the server."),
    TESSARY_RESULT_BAD_PATH = -51 ZORP_MEANS("The path specified is not valid."),
    TESSARY_RESULT_ARCHIVE_NOT_FOUND = -52 ZORP_MEANS("The archive specified was not found."),
    TESSARY_RESULT_DISK_FULL = -53 ZORP_MEANS("There is not enough free disk space to complete the operation."),
    TESSARY_RESULT_TAB_EXISTS = -54 ZORP_MEANS("A tab with the name you specified already exists."),
    TESSARY_RESULT_NO_RETURN = -60 ZORP_MEANS("(Not used)"),
    TESSARY_RESULT_CANNOT_REUSE_NBTICKET = -61 ZORP_MEANS("The <b>TessaryNBTicket</b> specified must be passed to <b>NB_destroy()</b> before it can be reused."),
    TESSARY_RESULT_ITEM_EXISTS = -62 ZORP_MEANS("An item with the name you specified already exists."),
    TESSARY_RESULT_LOCKOUT = -63 ZORP_MEANS("Another client has locked the server or the job."),
    TESSARY_RESULT_LIBRARIES_NOT_COMPATIBLE = -98 ZORP_MEANS("tessary_core library is not compatible with other trpc client library."),
    TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE = -99 ZORP_MEANS("The version of Tessary on the server may be incompatible with the version of Tessary on the client. The function called is not available on the system called."),
    TESSARY_RESULT_FUNCTION_NOT_AVAILABLE = -100 ZORP_MEANS("The function is not yet implemented, or this product does not support the function."),
    TESSARY_RESULT_PENDING = -101 ZORP_MEANS("The function was called as a non-blocking call and did not complete executing."),
    TESSARY_RESULT_TIMEOUT = -102 ZORP_MEANS("If a function call exceeds the given timeout, this error is returned and the call is cancelled. To set timeout, call <a href=../init/INIT_setTimeout.detail.html>INIT_setTimeout()</a>."),
    TESSARY_RESULT_CANCELED = -103 ZORP_MEANS("The function was called as a non-blocking call and was canceled."),
    TESSARY_RESULT_ACTION_NOT_SUPPORTED = -104 ZORP_MEANS("The feature requested is not available on the given server. Some Tessary functionality is not available on legacy servers, and may return this error."),
    TESSARY_RESULT_AUTH_NOT_AVAILABLE = -105 ZORP_MEANS("If you are trying to pass a username and password to INIT_connect, you need to use tessary10 and the server must support AUTH.  Try passing NULL for the username and password."),
    TESSARY_RESULT_ADDRESS_DATABASE_OPEN_ERROR = -110 ZORP_MEANS("The address book could not be opened."),
    TESSARY_RESULT_ADDRESS_DATABASE_WRITE_ERROR = -111 ZORP_MEANS("The address book could not be written."),
    TESSARY_RESULT_ADDRESS_SERVICE_ERROR = -112 ZORP_MEANS("The address book service is not available."),
    TESSARY_RESULT_ADDRESS_DUPLICATE_ENTRY = -113 ZORP_MEANS("The address book already contains this entry."),
    TESSARY_RESULT_ADDRESS_DATABASE_FULL = -114 ZORP_MEANS("The address book is full."),
    TESSARY_RESULT_ADDRESS_MAXENTRIES_ERROR = -116 ZORP_MEANS("The address book holds no more entries of this kind."),
    TESSARY_RESULT_ADDRESS_NOT_PRESENT = -117 ZORP_MEANS("The address book does not contain this entry."),
    TESSARY_RESULT_SFTP_ADDRBOOK_ERROR = -120,
    TESSARY_RESULT_SFTP_ADDR_NOT_FOUND = -121,
    TESSARY_RESULT_SFTP_ADDRBOOK_FULL = -122,
    TESSARY_RESULT_SFTP_ADDRBOOK_DUPLICATE = -123,
    TESSARY_RESULT_ADDRESS_BADADDR = -130 ZORP_MEANS("The address specified is not valid."),
    TESSARY_RESULT_ADDRESS_GENERAL_ERROR = -131 ZORP_MEANS("The address book operation failed."),
    TESSARY_RESULT_ADDRESS_ADD_ERROR = -132 ZORP_MEANS("The entry could not be added to the address book."),
    TESSARY_RESULT_ADDRESS_DELETE_ERROR = -133 ZORP_MEANS("The entry could not be deleted from the address book."),
    TESSARY_RESULT_ADDRESS_INTERNAL_ERROR = -134 ZORP_MEANS("Unexpected error in the address book service."),
    TESSARY_RESULT_SCAN_DEST_NOT_SUPPORTED = -200 ZORP_MEANS("The server cannot send scans to the destination specified."),
    TESSARY_RESULT_SCAN_DEST_FAILED = -201 ZORP_MEANS("The scan could not be delivered to its destination."),
    TESSARY_RESULT_SCAN_DISK_PARTITION_FULL = -202 ZORP_MEANS("The disk partition for scans is full."),
    TESSARY_RESULT_SCAN_IDLE = -203 ZORP_MEANS("No scan is in progress."),
    TESSARY_RESULT_SCAN_INIT_LOCKED = -204 ZORP_MEANS("Indicates that scanning cannot be initiated by this client (Config Key SCAN_INIT_LOCKBY)"),
    TESSARY_RESULT_CTP_PATH_NOT_FOUND = -500 ZORP_MEANS("?."),
    TESSARY_RESULT_CORP_LDAP_INIT_ERROR = -600,
    TESSARY_RESULT_CORP_LDAP_BIND_ERROR = -601,
    TESSARY_RESULT_CORP_ENCRYPTION_ERROR = -602,
    TESSARY_RESULT_CORP_LDAP_SEARCH_ERROR = -603,
    TESSARY_RESULT_CORP_ERROR = -604,
    TESSARY_RESULT_CORP_INTERNAL_ERROR = -605,
    TESSARY_RESULT_CORP_CANNOT_RESOLVE_HOST = -606,
    TESSARY_RESULT_CORP_CLOCK_SKEW_ERROR = -607,
    TESSARY_RESULT_CORP_LDAP_OPERATIONS_ERROR = -621,
    TESSARY_RESULT_CORP_LDAP_PROTOCOL_ERROR = -622,
    TESSARY_RESULT_CORP_LDAP_TIMELIMIT_EXCEEDED = -623,
    TESSARY_RESULT_CORP_LDAP_SIZELIMIT_EXCEEDED = -624,
    TESSARY_RESULT_CORP_LDAP_COMPARE_FALSE = -625,
    TESSARY_RESULT_CORP_LDAP_COMPARE_TRUE = -626,
    TESSARY_RESULT_CORP_LDAP_AUTH_METHOD_NOT_SUPPORTED = -627,
    TESSARY_RESULT_CORP_LDAP_STRONG_AUTH_REQUIRED = -628,
    TESSARY_RESULT_CORP_LDAP_PARTIAL_RESULTS = -629,
    TESSARY_RESULT_CORP_LDAP_REFERRAL = -630,
    TESSARY_RESULT_CORP_LDAP_ADMIN_LIMIT_EXCEEDED = -631,
    TESSARY_RESULT_CORP_LDAP_UNAVAILABLE_CRIT_EXTENSION = -632,
    TESSARY_RESULT_CORP_LDAP_CONFIDENTIALITY_REQUIRED = -633,
    TESSARY_RESULT_CORP_LDAP_NO_SUCH_ATTRIBUTE = -636,
    TESSARY_RESULT_CORP_LDAP_UNDEFINED_TYPE = -637,
    TESSARY_RESULT_CORP_LDAP_INAPPROPRIATE_MATCHING = -638,
    TESSARY_RESULT_CORP_LDAP_CONSTRAINT_VIOLATION = -639,
    TESSARY_RESULT_CORP_LDAP_ATTRIBUTE_OR_VALUE_EXISTS = -640,
    TESSARY_RESULT_CORP_LDAP_INVALID_SYNTAX = -641,
    TESSARY_RESULT_CORP_LDAP_NO_SUCH_OBJECT = -652,
    TESSARY_RESULT_CORP_LDAP_ALIAS_PROBLEM = -653,
    TESSARY_RESULT_CORP_LDAP_INVALID_DN_SYNTAX = -654,
    TESSARY_RESULT_CORP_LDAP_IS_LEAF = -655,
    TESSARY_RESULT_CORP_LDAP_ALIAS_DEREF_PROBLEM = -656,
    TESSARY_RESULT_CORP_LDAP_INAPPROPRIATE_AUTH = -668,
    TESSARY_RESULT_CORP_LDAP_INVALID_CREDENTIALS = -669,
    TESSARY_RESULT_CORP_LDAP_INSUFFICIENT_RIGHTS = -670,
    TESSARY_RESULT_CORP_LDAP_BUSY = -671,
    TESSARY_RESULT_CORP_LDAP_UNAVAILABLE = -672,
    TESSARY_RESULT_CORP_LDAP_UNWILLING_TO_PERFORM = -673,
    TESSARY_RESULT_CORP_LDAP_LOOP_DETECT = -674,
    TESSARY_RESULT_CORP_LDAP_NAMING_VIOLATION = -684,
    TESSARY_RESULT_CORP_LDAP_OBJECT_CLASS_VIOLATION = -685,
    TESSARY_RESULT_CORP_LDAP_NOT_ALLOWED_ON_NONLEAF = -686,
    TESSARY_RESULT_CORP_LDAP_NOT_ALLOWED_ON_RDN = -687,
    TESSARY_RESULT_CORP_LDAP_ALREADY_EXISTS = -688,
    TESSARY_RESULT_CORP_LDAP_NO_OBJECT_CLASS_MODS = -689,
    TESSARY_RESULT_CORP_LDAP_RESULTS_TOO_LARGE = -690,
    TESSARY_RESULT_CORP_LDAP_AFFECTS_MULTIPLE_DSAS = -691,
    TESSARY_RESULT_CORP_LDAP_OTHER = -700,
    TESSARY_RESULT_CORP_LDAP_SERVER_DOWN = -701,
    TESSARY_RESULT_CORP_LDAP_LOCAL_ERROR = -702,
    TESSARY_RESULT_CORP_LDAP_ENCODING_ERROR = -703,
    TESSARY_RESULT_CORP_LDAP_DECODING_ERROR = -704,
    TESSARY_RESULT_CORP_LDAP_TIMEOUT = -705,
    TESSARY_RESULT_CORP_LDAP_AUTH_UNKNOWN = -706,
    TESSARY_RESULT_CORP_LDAP_FILTER_ERROR = -707,
    TESSARY_RESULT_CORP_LDAP_USER_CANCELLED = -708,
    TESSARY_RESULT_CORP_LDAP_PARAM_ERROR = -709,
    TESSARY_RESULT_CORP_LDAP_NO_MEMORY = -710,
    TESSARY_RESULT_CORP_LDAP_CONNECT_ERROR = -711,
    TESSARY_RESULT_CORP_LDAP_NOT_SUPPORTED = -712,
    TESSARY_RESULT_CORP_LDAP_NO_RESULTS_RETURNED = -713,
    TESSARY_RESULT_CORP_LDAP_CONTROL_NOT_FOUND = -714,
    TESSARY_RESULT_CORP_LDAP_MORE_RESULTS_TO_RETURN = -715,
    TESSARY_RESULT_CORP_LDAP_CLIENT_LOOP = -716,
    TESSARY_RESULT_CORP_LDAP_REFERRAL_LIMIT_EXCEEDED = -717,
    TESSARY_RESULT_MFP_XML_INVALID = -800 ZORP_MEANS("The XML sent to the multifunction printer is not valid."),
    TESSARY_RESULT_MFP_XML_PARSE_FAILED = -801 ZORP_MEANS("The XML received from the multifunction printer could not be parsed."),
    TESSARY_RESULT_MFP_ATTR_SET_FAILED = -802 ZORP_MEANS("The multifunction printer did not accept the attributes."),
    TESSARY_RESULT_MFP_INITIATE_FAILED = -803 ZORP_MEANS("The job could not be started on the multifunction printer."),
    TESSARY_RESULT_MFP_PAUSE_PRINT_FAILED = -804 ZORP_MEANS("The multifunction printer could not pause printing."),
    TESSARY_RESULT_MFP_RESUME_PRINT_FAILED = -805 ZORP_MEANS("The multifunction printer could not resume printing."),
    TESSARY_RESULT_MFP_PAUSE_COPY_FAILED = -806 ZORP_MEANS("The multifunction printer could not pause copying."),
    TESSARY_RESULT_MFP_RESUME_COPY_FAILED = -807 ZORP_MEANS("The multifunction printer could not resume copying."),
    TESSARY_RESULT_MFP_END_JOB_FAILED = -808 ZORP_MEANS("The multifunction printer could not end the job."),
    TESSARY_RESULT_MFP_CANCEL_COPY_FAILED = -809 ZORP_MEANS("The multifunction printer could not cancel the copy."),
    TESSARY_RESULT_MFP_INVALID_SETTING_NAME = -810 ZORP_MEANS("The multifunction printer has no setting of this name."),
    TESSARY_RESULT_MFP_DIAGS_FAILED = -811 ZORP_MEANS("The diagnostics of the multifunction printer failed."),
    TESSARY_RESULT_UNINITIALIZED = -999 ZORP_MEANS("indicates the function was never called or the result is unknown."),
    TESSARY_RESULT_AUTH_ITEM_EXISTS = -1000 ZORP_MEANS("A directory entry with this name and type already exists."),
    TESSARY_RESULT_AUTH_ITEM_NOT_FOUND = -1001 ZORP_MEANS("The directory has no entry with this name and type."),
    TESSARY_RESULT_AUTH_INVALID_TYPE = -1002 ZORP_MEANS("The type of directory entry specified is not valid here."),
    TESSARY_RESULT_AUTH_USER_AUTH_NOT_SUPPORTED = -1003 ZORP_MEANS("User Authentication is not supported."),
    TESSARY_RESULT_RESMAN_ITEM_EXISTS = -1004 ZORP_MEANS("A resource with the name you specified already exists."),
    TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL = -1005 ZORP_MEANS("Failure due to pwd not conforming to  std ( 8 >= pwd <= 15 )."),
    TESSARY_RESULT_AUTH_PWD_REPETITIVE_FAIL = -1006 ZORP_MEANS("Failure due to pwd containing repetitive chars."),
    TESSARY_RESULT_CERT_INVALID_ID = -1101 ZORP_MEANS("No certificate has the ID specified."),
    TESSARY_RESULT_CERT_INVALID_USAGE = -1102 ZORP_MEANS("The certificate cannot be used for the purpose specified."),
    TESSARY_RESULT_CERT_INVALID_SCOPE = -1103 ZORP_MEANS("The scope specified is not valid for certificates."),
    TESSARY_RESULT_CERT_INVALID_CERTIFICATE = -1104 ZORP_MEANS("The data specified is not a valid certificate."),
    TESSARY_RESULT_CERT_INVALID_PRIVKEY = -1105 ZORP_MEANS("The private key is not valid or does not match the certificate."),
    TESSARY_RESULT_CERT_IN_USE = -1106 ZORP_MEANS("The certificate is in use and cannot be changed."),
    TESSARY_RESULT_PCAT_ERROR = -1200 ZORP_MEANS("The paper catalog operation failed."),
    TESSARY_RESULT_PCAT_ENG_ERROR = -1201 ZORP_MEANS("The print engine reported an error in its paper catalog."),
    TESSARY_RESULT_PCAT_TIMEOUT = -1202 ZORP_MEANS("The print engine did not answer the paper catalog in time."),
    TESSARY_RESULT_PCAT_EID_ERROR = -1203 ZORP_MEANS("The paper catalog entry has an ID that is not valid."),
    TESSARY_RESULT_PCAT_ENAME_ERR = -1204 ZORP_MEANS("The paper catalog entry has a name that is not valid."),
    TESSARY_RESULT_PCAT_MAX_ENTRIES_LIMIT_REACHED = -1205 ZORP_MEANS("The paper catalog holds no more entries."),
    TESSARY_RESULT_PCAT_ENG_OFF_SLEEP = -1206 ZORP_MEANS("The print engine is off or asleep and its paper catalog cannot be reached."),
    TESSARY_RESULT_IMPOSE_NORMALIZE_ERROR = -1300 ZORP_MEANS("normalize failed; details provided in error_string"),
    TESSARY_RESULT_IMPOSE_TEMPLATE_LOCKED = -1301 ZORP_MEANS("The imposition template is locked by another client."),
    TESSARY_RESULT_IMPOSE_TEMPLATE_NOT_FOUND = -1302 ZORP_MEANS("The imposition template specified was not found."),
    TESSARY_RESULT_IMPOSE_TEMPLATE_NOT_LOCKED = -1303 ZORP_MEANS("The imposition template must be locked before it can be changed.")
} TessaryResult;

typedef struct TessaryServerHandle TessaryServerHandle;

/* One connection to one print server; see init.h. Only the library writes it. It is known by its address, so a record that
 * you have copied or moved is no handle. */
struct TessaryServerHandle {
    char *hostname;
    char *username;        /* as the server's directory knows the user; "guest" when none was given */
    char *password;
    int32 uid;             /* the connection's number; a reconnection changes it */
    int32 timeout_seconds; /* for each request; 0 or less: no limit */
    int32 trpc_version;    /* of the protocol, as agreed with the server */
    int32 bridge;
    int32 dedicated_thread;
    int32 encrypted;
    const char *last_call;
    int32 use_lpc;
    void *bridge_context;
    TessaryServerHandle *self; /* the record's own address while the handle is valid */
};

/* A session with one service of a server. The record is yours: the family's open fills it, and its close leaves it as it is.
 * The library keeps no list of sessions, so it neither closes them at a disconnect nor opens them again after a reconnection;
 * whether one outlasts its connection is up to the server. Once the server has lost it, as in a restart, it must be opened anew;
 * calls in the old one are refused, mostly with -12. The record points to its server handle: don't use it once that has been
 * released. An open that is cancelled may still have opened one. */
typedef struct TessarySessionHandle {
    int32 session_id;
    TessaryServerHandle *server_handle;
} TessarySessionHandle;

/* A list of attributes: entry i is element i of each array. Any of the arrays may be NULL, and so may a key, a value or an
 * entry's nested list in subattrs. A list from the library owns all of it; misc.h has what changes, copies and releases one.
 * A list that is only an input may lie anywhere and point to your own arrays. */
typedef struct TessaryAttributes TessaryAttributes;
struct TessaryAttributes {
    ZORP_ARRAY(char *, keys, num_attributes);
    ZORP_ARRAY(char *, values, num_attributes);
    ZORP_ARRAY(boolean, locked, num_attributes);
    ZORP_ARRAY(TessaryAttributes *, subattrs, num_attributes);
    int32 num_attributes;
};

/* Stands for a call that runs in the background; see nb.h. */
typedef struct TessaryNBTicket {
    int64 ID; /* -1: not in use */
    TessaryServerHandle *server_handle;
} TessaryNBTicket;

ZORP_BEGIN

ZORP_LOOKUPS(TessaryResult);

ZORP_VERSION(1, 11) void COMMON_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
