/* Logical printers: the hot folders, virtual printers and presets through which jobs reach a server. The settings of
 * each form one list of attributes. */
#ifndef ZORP10_LP_H
#define ZORP10_LP_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryLpEvent TessaryLpEvent;

/* What happens first to a job that arrives. */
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
    TessaryAttributes *new_record; /* its settings; NULL after a deletion */
    char *name;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* Sessions. */
ZORP_CLIENT TessaryResult LP_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Which there are. */
ZORP_REMOTE TessaryResult LP_getNumLogicalPrinters(
    TessarySessionHandle *handle,
    ZORP_OUT int32 *numLogicalPrinters,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_getLogicalPrinterNameList(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_OUT int32 *num_names,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_getLogicalPrinterAttributesList(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_lps),
    ZORP_NEW_ARRAY(char *, names, num_lps),
    ZORP_OUT int32 *num_lps,
    ZORP_TICKET);

/* Only those that have the selected values, with their values of the selected keys. */
ZORP_CLIENT TessaryResult LP_getLogicalPrinterListWithSelectedAttributes(
    TessarySessionHandle *handle,
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_lps),
    ZORP_NEW_ARRAY(char *, names, num_lps),
    ZORP_OUT int32 *num_lps,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_enableHiddenLogicalPrinters(TessarySessionHandle *handle, ZORP_TICKET);

/* Create, change and delete one. */
ZORP_REMOTE TessaryResult LP_create(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAttributes *LP,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_createLogicalPrinter(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *name,
    const char *queue_name,
    TessaryAttributes *LP,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_delete(TessarySessionHandle *handle, const char *lpName, ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_getAttributes(
    TessarySessionHandle *handle,
    const char *lpName,
    ZORP_NEW TessaryAttributes **attributes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LP_setAttributes(
    TessarySessionHandle *handle,
    const char *lpName,
    TessaryAttributes *attributes,
    ZORP_TICKET);

/* A key with '/' in it leads into nested lists: "setting_preset/is_active". */
ZORP_CLIENT TessaryResult LP_getAttribute(
    TessarySessionHandle *handle,
    const char *lpName,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult LP_setAttribute(
    TessarySessionHandle *handle,
    const char *lpName,
    const char *key,
    const char *value,
    ZORP_TICKET);

/* All settings of a logical printer in one call. */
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

/* Initial actions, without a server. */
ZORP_LOCAL TessaryResult LP_getActionAttributes(
    TessaryInitialAction action,
    ZORP_NEW TessaryAttributes **action_attrs);

ZORP_LOCAL TessaryResult LP_getActionName(TessaryInitialAction action, ZORP_NEW char **action_name);

/* Events, until the ticket is cancelled. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult LP_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryLpEvent *),
    ZORP_REQUIRED ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult LP_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryLpEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* Releases a copy that the application has made on the library heap, with its name and list but not its server
 * handle. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult LP_freeTessaryLpEvent(ZORP_INOUT TessaryServerHandle *server_handle, TessaryLpEvent *ev);

/* The interface's version, the library's and the server's. */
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
