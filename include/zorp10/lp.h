/* Logical printers: the hot folders, virtual printers and presets through which jobs reach a server. The settings of each
 * form one attribute list, its record, which the server reads and writes only whole. The usual course:
 *
 *     LP_openSession                 on a connected handle
 *     LP_initializeLogicalPrinter    to set one up
 *     LP_setAttribute ...            for single settings
 *     LP_getEvents                   to follow what others do
 *     LP_closeSession
 *
 * A name that the server doesn't know gives TESSARY_RESULT_LP_NOT_FOUND, one that is taken TESSARY_RESULT_LP_EXISTS. A
 * cancel doesn't stop an operation that makes several calls: it runs to its end, and only then answers -103. So a
 * cancelled call may have brought an output, which is yours to release.
 *
 * Sections: sessions, lists, whole records, single settings, all settings in one call, helpers without a server, events,
 * versions. */
#ifndef ZORP10_LP_H
#define ZORP10_LP_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryLpEvent TessaryLpEvent;

/* What happens first to a job that arrives. A logical printer can take the first five. */
typedef enum TessaryInitialAction ZORP_INT32_ENUM {
    TESSARY_INITIAL_ACTION_HOLD = 0,
    TESSARY_INITIAL_ACTION_RIP_HOLD = 1,
    TESSARY_INITIAL_ACTION_PRINT = 2,
    TESSARY_INITIAL_ACTION_PRINT_HOLD = 3,
    TESSARY_INITIAL_ACTION_PRINT_DELETE = 4,
    TESSARY_INITIAL_ACTION_PRESS_WAITING = 5,
    TESSARY_INITIAL_ACTION_PRESS_PRINT = 6,
    TESSARY_INITIAL_ACTION_DIRECT = 7,
    TESSARY_INITIAL_ACTION_SEQUENTIAL_PRINT = 8
} TessaryInitialAction;
ZORP_LOOKUPS(TessaryInitialAction);

typedef enum TessaryLpEventType ZORP_INT32_ENUM {
    TESSARY_LP_EVENT_TYPE_NEW = 0,
    TESSARY_LP_EVENT_TYPE_CHANGED = 1,
    TESSARY_LP_EVENT_TYPE_DELETED = 2
} TessaryLpEventType;
ZORP_LOOKUPS(TessaryLpEventType);

/* A logical printer has changed. The record is only lent to the callback. */
struct TessaryLpEvent {
    TessaryLpEventType event_type;
    TessaryAttributes *new_record; /* its settings; NULL after a deletion, or when the server sent none */
    char *name;                    /* never NULL */
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* --- Sessions. */

/* Logs in as the connection's user. While the connection stands a cancel doesn't stop it: after -103 the session may be open. */
ZORP_CLIENT TessaryResult LP_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Lists, in the server's order. They leave out the hidden ones until LP_enableHiddenLogicalPrinters. */

ZORP_REMOTE TessaryResult LP_getNumLogicalPrinters(
    TessarySessionHandle *handle,
    ZORP_OUT int32 *numLogicalPrinters,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_getLogicalPrinterNameList(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_OUT int32 *num_names,
    ZORP_TICKET);

/* Each one's name with its whole record; element i of both arrays belongs together. Release the names with freeStringList,
 * each record with freeTessaryAttributes and their array with tessary_free. */
ZORP_REMOTE TessaryResult LP_getLogicalPrinterAttributesList(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_lps),
    ZORP_NEW_ARRAY(char *, names, num_lps),
    ZORP_OUT int32 *num_lps,
    ZORP_TICKET);

/* The same for those, hidden ones too, that have given values. Each entry of selected_attributes names a top-level key;
 * one with a value also demands exactly that value of the first entry with the key. NULL selects nothing and keeps all.
 *
 * Each list that comes back holds the selected keys that the record has, in the order of the selection, and may be
 * empty. Of a key that the record has twice it holds the last value. A selected key is no path: "a/b" finds only a
 * top-level key of that spelling, though that one comes back as "b" inside "a".
 *
 * TESSARY_RESULT_ITEM_NOT_FOUND: none matches. All three outputs are required, and a failure leaves them alone. The
 * operation opens a session of its own, and uses only the connection of the given one. */
ZORP_CLIENT TessaryResult LP_getLogicalPrinterListWithSelectedAttributes(
    TessarySessionHandle *handle,
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_lps),
    ZORP_NEW_ARRAY(char *, names, num_lps),
    ZORP_OUT int32 *num_lps,
    ZORP_TICKET);

/* From now on this session's lists include the hidden ones. There is no way back. */
ZORP_REMOTE TessaryResult LP_enableHiddenLogicalPrinters(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Whole records. */

/* Creates one with the record LP, which stays the caller's. A creation or deletion that is repeated after a lost
 * connection may find its own work done, and answer that the name is taken or unknown. */
ZORP_REMOTE TessaryResult LP_create(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAttributes *LP,
    ZORP_TICKET);

/* The same on a print device and for a queue, both of which only the server checks. */
ZORP_REMOTE TessaryResult LP_createLogicalPrinter(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *name,
    const char *queue_name,
    TessaryAttributes *LP,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_delete(TessarySessionHandle *handle, const char *lpName, ZORP_TICKET);

/* A copy of the record, for freeTessaryAttributes. It may be NULL also after success. */
ZORP_REMOTE TessaryResult LP_getAttributes(
    TessarySessionHandle *handle,
    const char *lpName,
    ZORP_NEW TessaryAttributes **attributes,
    ZORP_TICKET);

/* Whether the list replaces the record or is merged into it is up to the server, so send all of it. */
ZORP_REMOTE TessaryResult LP_setAttributes(
    TessarySessionHandle *handle,
    const char *lpName,
    TessaryAttributes *attributes,
    ZORP_TICKET);

/* --- Single settings. The key is a path whose '/' lead into nested lists: "setting_preset/is_active". An empty component
 * is a key like any other, and of equal keys in a list the first is meant. A NULL key is -1. A server that reports success
 * and sends no record gives -10, here and in LP_retrieveLogicalPrinter. */

/* An entry without a value gives success and NULL. A path that isn't there gives TESSARY_RESULT_ITEM_NOT_FOUND, and like
 * every failure leaves *value alone. value is required. */
ZORP_CLIENT TessaryResult LP_getAttribute(
    TessarySessionHandle *handle,
    const char *lpName,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* Creates what is missing of the path; the entry keeps its lock and its nested list. A NULL value clears the value, and
 * neither removes nor creates an entry. A path of more than 64 levels gives TESSARY_RESULT_GENERAL_FAILURE.
 *
 * The record is read and written back whole, without a lock: what someone else changes in between is lost. */
ZORP_CLIENT TessaryResult LP_setAttribute(
    TessarySessionHandle *handle,
    const char *lpName,
    const char *key,
    const char *value,
    ZORP_TICKET);

/* --- All settings in one call. */

/* Creates a logical printer for the queue "print" with all its settings. Each _type says whether it serves in that
 * role, each _active whether the role is switched on. The record has these paths, with "yes" or "no" for a boolean:
 *
 *   setting_hotfolder/        is_type, is_active, initial_action
 *   setting_virtualPrinter/   is_type, is_active, initial_action
 *   setting_preset/           is_type, is_active
 *   description               unless it is NULL
 *   processing instructions   unless they are NULL: no value, and a copy of them as its nested list
 *
 * An initial_action holds the action's number, and nested in it the list of LP_getActionAttributes. An action that a
 * logical printer can't take is left out, which is no error. TESSARY_RESULT_BAD_DEVICE_INDEX: the server has no such
 * device, or refuses to count them. */
ZORP_CLIENT TessaryResult LP_initializeLogicalPrinter(
    TessarySessionHandle *handle,
    const char *lpname,
    int32 device_index,
    boolean hotfolder_type,
    boolean hotfolder_active,
    TessaryInitialAction hotfolder_action,
    boolean virtualPrinter_type,
    boolean virtualPrinter_active,
    TessaryInitialAction virtualPrinter_action,
    boolean preset_type,
    boolean preset_active,
    const char *description,
    TessaryAttributes *processing_instructions,
    ZORP_TICKET);

/* Reads those settings back, and the "device index" that the server has added. Any output may be NULL, and a failure
 * writes none. What the record lacks is 0 or NULL; so are empty processing instructions. An action is read from its
 * nested list, never from its number, and is -1 where that list is missing or stands for none. */
ZORP_CLIENT TessaryResult LP_retrieveLogicalPrinter(
    TessarySessionHandle *handle,
    const char *lpname,
    ZORP_OUT int32 *device_index,
    ZORP_OUT boolean *hotfolder_type,
    ZORP_OUT boolean *hotfolder_active,
    ZORP_OUT TessaryInitialAction *hotfolder_action,
    ZORP_OUT boolean *virtualPrinter_type,
    ZORP_OUT boolean *virtualPrinter_active,
    ZORP_OUT TessaryInitialAction *virtualPrinter_action,
    ZORP_OUT boolean *preset_type,
    ZORP_OUT boolean *preset_active,
    ZORP_NEW char **description,
    ZORP_NEW TessaryAttributes **processing_instructions,
    ZORP_TICKET);

/* --- Helpers without a server. */

/* How a record spells an action: "rip", "print", "hold raster", "may swap", "hold pdl" and "delete when done printing",
 * each "yes" or "no". The output is required. An action that a logical printer can't take gives
 * TESSARY_RESULT_KEY_NOT_FOUND, and leaves it alone. */
ZORP_LOCAL TessaryResult LP_getActionAttributes(
    TessaryInitialAction action,
    ZORP_NEW TessaryAttributes **action_attrs);

/* Likewise its name for people, such as "Print And Hold". */
ZORP_LOCAL TessaryResult LP_getActionName(TessaryInitialAction action, ZORP_NEW char **action_name);

/* For debugging: a line for each entry on standard output, nested ones below theirs and further in. Begin with depth 0. */
ZORP_PLAIN void printAttributes(const TessaryAttributes *attributes, int32 depth);

/* --- Events. */

/* Every creation, change and deletion, until the ticket is cancelled, which ends it with -103. Without a ticket it is -1.
 * Keep the session open, and its handle in place, until the ticket has ended.
 *
 * Before the callback runs, the record of a new or changed logical printer is read in the session, so it may show later
 * changes too; when that fails, the event is dropped. Each event that isn't adds 1 to the ticket's count, also when the
 * callback is NULL. Nothing tells when the subscription listens, and one that the server has refused only shows in that no
 * events come. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult LP_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryLpEvent *),
    ZORP_REQUIRED ZORP_TICKET);

/* The same, and hands local_state to the callback. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult LP_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryLpEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* Releases a copy that you have made with tessary_calloc, tessary_strdup and duplicateTessaryAttributes; there is no
 * operation that makes one. The copy's server handle stays. Better pass NULL as the first argument: with a handle whose
 * connection is down it answers -9 and releases nothing. */
ZORP_RELEASE TessaryResult LP_freeTessaryLpEvent(ZORP_INOUT TessaryServerHandle *server_handle, TessaryLpEvent *ev);

/* --- Versions: the library's and the server's. */

ZORP_VERSION(1, 6) void LP_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void LP_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
