/* The server's configuration: save it to a file, restore it, and print or fetch a report. Nothing here needs a session. The
 * usual course:
 *
 *     SYSCONF_saveConfiguration       everything, into a local file
 *     SYSCONF_restoreConfiguration    some day later, from that file
 *
 * For a part of it, choose among the names that SYSCONF_listServerCategories gives and use the operations by categories.
 * The server packs and reads its archives itself; the library only carries them, in a file-transfer session of its own.
 *
 * TESSARY_RESULT_FILE_NOT_FOUND may stand for a refusal or any other failure: it is the result whenever the server names no
 * file to download, and whenever a restore can't open its session. Otherwise a reply of 0 that lacks its statuses is -10. On a
 * handle that is connected, -12 means that the server has restarted meanwhile: call again. The local file may be a pipe; ft.h
 * says what a lost connection means then.
 *
 * On a ticket the progress rises to 99 or 100. After a cancel no further step begins, but what the server has been asked
 * for may still take place: a restore, or an archive that then stays there. A lost connection may leave a temporary file or
 * a session on the server, also when the operation starts again and succeeds.
 *
 * Sections: Categories; Saving; Restoring; Reports; Versions. */
#ifndef ZORP10_SYSCONF_H
#define ZORP10_SYSCONF_H

#include <zorp10/common.h>

ZORP_BEGIN

/* What became of one category. */
typedef enum TessarySaveRestoreStatus ZORP_INT32_ENUM {
    TESSARY_SAVE_RESTORE_STATUS_OK = 0 ZORP_MEANS("Operation completed successfully."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_UNKNOWN = -1 ZORP_MEANS("Specified category is unkown."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_NOT_FOUND = -2 ZORP_MEANS("Specified category not found in backup file."),
    TESSARY_SAVE_RESTORE_STATUS_WRONG_SYSINFO = -3 ZORP_MEANS("backup file has different product name with server."),
    TESSARY_SAVE_RESTORE_STATUS_DIFF_BRVERSION = -4 ZORP_MEANS("Backup file has different backup/restore verion with server."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_DISABLE = -5 ZORP_MEANS("Specified category is not supported by server.")
} TessarySaveRestoreStatus;
ZORP_LOOKUPS(TessarySaveRestoreStatus);

/* The sections of a report: 0 for all, or any sum of the others. */
typedef enum TessaryEcsFlags ZORP_INT32_ENUM {
    SYSCONF_ECS_FLAG_ALL_SECTIONS = 0 ZORP_MEANS("Fetch all the information/section required for PLQ Setup-Summary."),
    SYSCONF_ECS_FLAG_SERVER_INFO = 1 ZORP_MEANS("Fetch Server Info."),
    SYSCONF_ECS_FLAG_SERVER_SETUP = 2 ZORP_MEANS("Fetch Server Setup."),
    SYSCONF_ECS_FLAG_NETWORK_SETUP = 4 ZORP_MEANS("Fetch Network Setup."),
    SYSCONF_ECS_FLAG_PRINTER_SETUP = 8 ZORP_MEANS("Fetch Printer Setup."),
    SYSCONF_ECS_FLAG_PRINTER_INFO = 16 ZORP_MEANS("Fetch Printer Info."),
    SYSCONF_ECS_FLAG_PRINTER_INSTALLED_OPTIONS = 32 ZORP_MEANS("Fetch Printer Installed Option."),
    SYSCONF_ECS_FLAG_SYSTEM_UPDATES = 64 ZORP_MEANS("Fetch System Updates.")
} TessaryEcsFlags;
ZORP_LOOKUPS(TessaryEcsFlags);

/* What became of a report. */
typedef enum TessaryEcsStatus ZORP_INT32_ENUM {
    TESSARY_ECS_OK = 0 ZORP_MEANS("ECS operation successful."),
    TESSARY_ECS_ERR = -1 ZORP_MEANS("ECS operation failed.")
} TessaryEcsStatus;
ZORP_LOOKUPS(TessaryEcsStatus);

typedef enum TessaryEcsFileFormat ZORP_INT32_ENUM {
    SYSCONF_ECS_PDF_FILE = 0 ZORP_MEANS("PDF Format"),
    SYSCONF_ECS_TEXT_FILE = 1 ZORP_MEANS("Text Format"),
    SYSCONF_ECS_XML_FILE = 2 ZORP_MEANS("XML Format")
} TessaryEcsFileFormat;
ZORP_LOOKUPS(TessaryEcsFileFormat);

/* --- Categories. In a save or restore by categories, *n_categories is the number of names, and afterwards that of the
 * statuses in *results, which is the server's and may differ. Success only says that the server has answered: read the
 * statuses.
 *
 * Statuses may come with a failure too. A refusal without any leaves NULL and 0, so set the count again before you try once
 * more. A failure without a reply leaves both variables alone, so set *results to NULL before, and release it with
 * tessary_free afterwards. results may be NULL. A NULL n_categories gives -1. */

/* The names that this server knows. Release them with freeStringList. */
ZORP_REMOTE TessaryResult SYSCONF_listServerCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, categories, n_categories),
    ZORP_OUT int32 *n_categories,
    ZORP_TICKET);

/* Does nothing, since the library can't look into an archive: it answers 0 and leaves its outputs as they are. */
ZORP_CLIENT TessaryResult SYSCONF_getFileCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, categories, n_categories),
    ZORP_OUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

/* --- Saving. The archive is downloaded into the local file, which is replaced. It is then deleted on the server, also
 * after a failed download, which may leave a part of it in the local file. One that brings less than the server had announced
 * gives -10. The archive stays there when the server's answer is a failure or is lost, or no session opens. A save by categories
 * that has begun and ends with -9 leaves NULL and 0 for the statuses. */

/* Its download shows no progress, and once that has begun a cancel doesn't stop it. */
ZORP_CLIENT TessaryResult SYSCONF_saveConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_saveConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

/* Leaves the archive on the server, for SYSCONF_restoreConfigByCategoriesEx and until you delete it with FT_delete. *server_file
 * is its path in file transfer; release it with tessary_free, after a failure too. It is NULL when the server names no archive,
 * even with result 0. server_file may be NULL. */
ZORP_CLIENT TessaryResult SYSCONF_saveConfigByCategoriesEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    ZORP_NEW char **server_file,
    ZORP_TICKET);

/* --- Restoring. The local file is uploaded, and deleted on the server afterwards. It always has the same name there, so
 * restores from local files must not overlap on one server, from whichever client.
 *
 * The server is never asked twice, since a restore may itself make it drop its connections. After -9 the configuration may
 * or may not have been restored. The same holds after -102 and a cancel. The server may then still be reading the uploaded
 * file, so it stays there as /not-scsi0/tmp/finalEncryptedZip. The next restore replaces it: begin that only when the server has
 * had the time to end this one. */

ZORP_CLIENT TessaryResult SYSCONF_restoreConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_restoreConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

/* From an archive in the server's temporary directory, which stays there. server_name is its path in file transfer, as
 * SYSCONF_saveConfigByCategoriesEx gives it; one that lacks "/not-scsi0/" or "tmp/" gives -1. */
ZORP_CLIENT TessaryResult SYSCONF_restoreConfigByCategoriesEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *server_name,
    ZORP_TICKET);

/* The upload with which a restore begins: FT_putFile to the archive's fixed name, in an open file-transfer session. Whatever its
 * result, *server_path is that file's path for the configuration service, in a buffer of 256 bytes; release it with tessary_free.
 * Without memory for that it is NULL, nothing starts, and the result is -3. */
ZORP_PLAIN TessaryResult sysconf_upload_file(
    TessarySessionHandle *handle,
    const char *filename,
    char **server_path,
    TessaryNBTicket *nbticket);

/* --- Reports. The server's own status goes to *results and doesn't change the result: read it. results may be NULL. */

/* The report comes into the local file as a saved archive does. client_locale may be NULL. */
ZORP_CLIENT TessaryResult SYSCONF_getSystemConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryEcsFlags ecs_flags,
    TessaryEcsFileFormat file_format,
    const char *client_locale,
    const char *filename,
    ZORP_OUT TessaryEcsStatus *results,
    ZORP_TICKET);

/* The attributes are for the server, and may be NULL. It is never asked twice: after -9 the report may or may not be printed. */
ZORP_REMOTE ZORP_ONCE TessaryResult SYSCONF_printSystemConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAttributes *attributes,
    ZORP_OUT TessaryEcsStatus *results,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(2, 2) void SYSCONF_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void SYSCONF_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
