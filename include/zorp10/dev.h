/* Print devices: the engines behind a server, numbered from 0. No session is needed.
 *
 * Count the devices with DEV_getNumDevices, ask DEV_getInfo or DEV_classifyCurrentEvents what one is doing, and follow its
 * changes with DEV_getEventsEx. To align a tray, find it with DEV_getFineAlignTrayInfo, print its alignment page, pass
 * what that page shows to DEV_setFineAlignment, and print the confirmation page.
 *
 * Indexes, numbers and names go to the server unchecked. common.h tells how outputs are released.
 *
 * An "older server" is one that answers TESSARY_RESULT_FUNCTION_NOT_AVAILABLE. Where an operation has another way for it,
 * it takes that even when its ticket has been cancelled meanwhile.
 *
 * Sections: Enumerations and records; The devices; What a device is doing; Events; Control and maintenance; Built-in
 * pages; Trays; Alignment; Versions. */
#ifndef ZORP10_DEV_H
#define ZORP10_DEV_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- Enumerations and records. */

typedef struct TessaryDeviceInfo TessaryDeviceInfo;
typedef struct TessaryTrayInfo TessaryTrayInfo;
typedef struct TessaryFineAlignTrayInfo TessaryFineAlignTrayInfo;
typedef struct TessaryDeviceEvent TessaryDeviceEvent;

typedef enum TessaryDeviceState ZORP_INT32_ENUM {
    TESSARY_DEVICE_STATE_DISCONNECTED = 0,
    TESSARY_DEVICE_STATE_OFFLINE = 1,
    TESSARY_DEVICE_STATE_ONLINE = 2
} TessaryDeviceState;
ZORP_LOOKUPS(TessaryDeviceState);

/* For DEV_setEvent: whether an event is raised or withdrawn. */
typedef enum TessaryDeviceEventOperation ZORP_INT32_ENUM {
    TESSARY_DEVICE_EVENT_OP_EVENT_OCCURRED = 1,
    TESSARY_DEVICE_EVENT_OP_EVENT_CANCELED = 2
} TessaryDeviceEventOperation;
ZORP_LOOKUPS(TessaryDeviceEventOperation);

/* What can be the matter with a device. An event stands from when it is raised until it is withdrawn, and several may
 * stand at once. MAX only closes the list. */
typedef enum TessaryDeviceEventID ZORP_INT32_ENUM {
    TESSARY_EVENT_DEVICE_UNKNOWN_EVENT = -1,
    TESSARY_EVENT_DEVICE_OK = 0,
    TESSARY_EVENT_DEVICE_POWER = 1,
    TESSARY_EVENT_DEVICE_DOOR = 2,
    TESSARY_EVENT_DEVICE_INPUT_TRAY_MISSING = 3,
    TESSARY_EVENT_DEVICE_INPUT_TRAY_LOW = 4,
    TESSARY_EVENT_DEVICE_INPUT_TRAY_EMPTY = 5,
    TESSARY_EVENT_DEVICE_OUTPUT_TRAY_MISSING = 6,
    TESSARY_EVENT_DEVICE_OUTPUT_TRAY_ALMOST_FULL = 7,
    TESSARY_EVENT_DEVICE_OUTPUT_TRAY_FULL = 8,
    TESSARY_EVENT_DEVICE_MARKER_SUPPLY_MISSING = 9,
    TESSARY_EVENT_DEVICE_MARKER_SUPPLY_LOW = 10,
    TESSARY_EVENT_DEVICE_MARKER_SUPPLY_EMPTY = 11,
    TESSARY_EVENT_DEVICE_BUSY = 12,
    TESSARY_EVENT_DEVICE_OFF = 13,
    TESSARY_EVENT_DEVICE_DISCONNECTED = 14,
    TESSARY_EVENT_DEVICE_OFFLINE = 15,
    TESSARY_EVENT_DEVICE_ONLINE = 16,
    TESSARY_EVENT_DEVICE_STANDBY = 17,
    TESSARY_EVENT_DEVICE_WARMUP = 18,
    TESSARY_EVENT_DEVICE_ATTENTION = 19,
    TESSARY_EVENT_DEVICE_LOAD_PAPER = 20,
    TESSARY_EVENT_DEVICE_LOAD_SPECIFIC_PAPER = 21,
    TESSARY_EVENT_DEVICE_LOAD_MANUAL_PAPER = 22,
    TESSARY_EVENT_DEVICE_FUSER_OIL = 23,
    TESSARY_EVENT_DEVICE_NO_TONER = 24,
    TESSARY_EVENT_DEVICE_LOW_TONER = 25,
    TESSARY_EVENT_DEVICE_WASTE_TONER_FULL = 26,
    TESSARY_EVENT_DEVICE_WASTE_TONER_ALMOST_FULL = 27,
    TESSARY_EVENT_DEVICE_NO_SPECIFIC_TONER = 28,
    TESSARY_EVENT_DEVICE_JAM = 29,
    TESSARY_EVENT_DEVICE_REMOVE_MANUAL = 30,
    TESSARY_EVENT_DEVICE_SERVICE_CABLE = 31,
    TESSARY_EVENT_DEVICE_SET_SIZE = 32,
    TESSARY_EVENT_DEVICE_CARD = 33,
    TESSARY_EVENT_DEVICE_KEY = 34,
    TESSARY_EVENT_DEVICE_FINISHER_ERROR = 35,
    TESSARY_EVENT_DEVICE_STAPLER_ERROR = 36,
    TESSARY_EVENT_DEVICE_UNKNOWN_ERROR = 37,
    TESSARY_EVENT_DEVICE_IDLE = 38,
    TESSARY_EVENT_DEVICE_PRINTING = 39,
    TESSARY_EVENT_DEVICE_SCANNING = 40,
    TESSARY_EVENT_DEVICE_PLEASE_REBOOT = 41,
    TESSARY_EVENT_DEVICE_CALL_FOR_SERVICE = 42,
    TESSARY_EVENT_DEVICE_ERROR_PLEASE_RESET = 43,
    TESSARY_EVENT_DEVICE_ERROR_PLEASE_WAIT = 44,
    TESSARY_EVENT_DEVICE_SET_DEVELOPER_UNIT = 45,
    TESSARY_EVENT_DEVICE_FINISHER_FULL = 46,
    TESSARY_EVENT_DEVICE_STAPLER_JAM = 47,
    TESSARY_EVENT_DEVICE_STAPLER_EMPTY = 48,
    TESSARY_EVENT_DEVICE_HOLE_PUNCH_FULL = 49,
    TESSARY_EVENT_DEVICE_TIME_FOR_PERIODIC_MAINTENANCE = 50,
    TESSARY_EVENT_DEVICE_STATUS_MESSAGE = 51,
    TESSARY_EVENT_DEVICE_ERROR_MESSAGE = 52,
    TESSARY_EVENT_DEVICE_NO_CYAN_TONER = 53,
    TESSARY_EVENT_DEVICE_NO_MAGENTA_TONER = 54,
    TESSARY_EVENT_DEVICE_NO_YELLOW_TONER = 55,
    TESSARY_EVENT_DEVICE_NO_BLACK_TONER = 56,
    TESSARY_EVENT_DEVICE_SCAN_CONFIG_ERROR = 57,
    TESSARY_EVENT_DEVICE_SCAN_OPERATION_ERROR = 58,
    TESSARY_EVENT_DEVICE_WARNING_MESSAGE = 59,
    TESSARY_EVENT_DEVICE_SCAN_ERROR = 60,
    TESSARY_EVENT_DEVICE_SCAN_ADF_JAM = 61,
    TESSARY_EVENT_DEVICE_SCAN_ADF_FEEDER_EMPTY = 62,
    TESSARY_EVENT_DEVICE_SCAN_GLASS_EMPTY = 63,
    TESSARY_EVENT_DEVICE_SCAN_NO_PAPER = 64,
    TESSARY_EVENT_DEVICE_SCAN_ADF_OPEN = 65,
    TESSARY_EVENT_DEVICE_SCAN_SUSPENDED = 66,
    TESSARY_EVENT_DEVICE_SCAN_RESUMED = 67,
    TESSARY_EVENT_DEVICE_SCAN_WARNING = 68,
    TESSARY_EVENT_DEVICE_SCAN_STATUS = 69,
    TESSARY_EVENT_DEVICE_SCAN_ENGINE_HDD_FULL = 70,
    TESSARY_EVENT_DEVICE_SCAN_QUARN_HDD_FULL = 71,
    TESSARY_EVENT_DEVICE_WAIT_FOR_PRINT_RESUME = 72,
    TESSARY_EVENT_DEVICE_LCD_STATUS = 73,
    TESSARY_EVENT_DEVICE_SAMPLE_PRINT = 74,
    TESSARY_EVENT_DEVICE_LCD_ERROR_MESSAGE = 75,
    TESSARY_EVENT_DEVICE_DUP_STATUS_MESSAGE = 76,
    TESSARY_EVENT_DEVICE_DUP_ERROR_MESSAGE = 77,
    TESSARY_EVENT_DEVICE_DUP_WARNING_MESSAGE = 78,
    TESSARY_EVENT_DEVICE_PCAT_SYNC_FAIL = 79,
    TESSARY_EVENT_DEVICE_SCAN_ENGINE_HDD_FULL2 = 80,
    TESSARY_EVENT_DEVICE_HARD_DISK_STATUS_FULL = 81,
    TESSARY_EVENT_DEVICE_HARD_DISK_STATUS_NORMAL = 82,
    TESSARY_EVENT_DEVICE_NO_CYAN_LUBRICANT = 83,
    TESSARY_EVENT_DEVICE_NO_MAGENTA_LUBRICANT = 84,
    TESSARY_EVENT_DEVICE_NO_YELLOW_LUBRICANT = 85,
    TESSARY_EVENT_DEVICE_NO_BLACK_LUBRICANT = 86,
    TESSARY_EVENT_DEVICE_NO_CLEAR_LUBRICANT = 87,
    TESSARY_EVENT_DEVICE_NO_WHITE_LUBRICANT = 88,
    TESSARY_EVENT_DEVICE_NO_CLEAR_TONER = 89,
    TESSARY_EVENT_DEVICE_NO_WHITE_TONER = 90,
    TESSARY_EVENT_DEVICE_PATCHING = 91,
    TESSARY_EVENT_DEVICE_QUARN_RESTART_INITIATED = 92,
    TESSARY_EVENT_DEVICE_RESOLVABLE_ERROR = 93,
    TESSARY_EVENT_DEVICE_ENGINE_PAUSED = 94,
    TESSARY_EVENT_DEVICE_ADAPTER_DOWN = 95,
    TESSARY_EVENT_DEVICE_INVALID_GW = 96,
    TESSARY_EVENT_DEVICE_UNSTABLE_CONN = 97,
    TESSARY_EVENT_DEVICE_ENGINE_STOPPED = 98,
    TESSARY_EVENT_DEVICE_MAX = 99
} TessaryDeviceEventID;
ZORP_LOOKUPS(TessaryDeviceEventID);

/* The built-in pages. NUM_SYSTEM_PAGES only closes the list. */
typedef enum TessaryPage ZORP_INT32_ENUM {
    TESSARY_CONFIG_PAGE = 0,
    TESSARY_PS_TEST_PAGE = 1,
    TESSARY_PCL_TEST_PAGE = 2,
    TESSARY_PS_FONT_LIST = 3,
    TESSARY_PCL_FONT_LIST = 4,
    TESSARY_CONTROL_PANEL = 5,
    TESSARY_COLOR_CHART = 6,
    TESSARY_JOB_LOG = 7,
    TESSARY_DEMO_PAGE = 8,
    TESSARY_SYSTEM_SPECIFIC_PAGE_0 = 9,
    TESSARY_SYSTEM_SPECIFIC_PAGE_1 = 10,
    TESSARY_SYSTEM_SPECIFIC_PAGE_2 = 11,
    TESSARY_SYSTEM_SPECIFIC_PAGE_3 = 12,
    TESSARY_SYSTEM_SPECIFIC_PAGE_4 = 13,
    TESSARY_SYSTEM_SPECIFIC_PAGE_5 = 14,
    TESSARY_SYSTEM_SPECIFIC_PAGE_6 = 15,
    TESSARY_SYSTEM_SPECIFIC_PAGE_7 = 16,
    TESSARY_SYSTEM_SPECIFIC_PAGE_8 = 17,
    TESSARY_SYSTEM_SPECIFIC_PAGE_9 = 18,
    TESSARY_EMAIL_LOG = 19,
    TESSARY_FTP_LOG = 20,
    TESSARY_KESTRO_ERROR_LOG = 21,
    TESSARY_NUM_SYSTEM_PAGES = 22
} TessaryPage;
ZORP_LOOKUPS(TessaryPage);

typedef enum TessaryDeviceDiagnostic ZORP_INT32_ENUM {
    TESSARY_DEV_DIAG_SCAN2PRINT = 0,
    TESSARY_DEV_DIAG_SINGLEPASS = 1,
    TESSARY_DEV_DIAG_MULTIPASS = 2,
    TESSARY_DEV_DIAG_CABLECHECK = 3
} TessaryDeviceDiagnostic;
ZORP_LOOKUPS(TessaryDeviceDiagnostic);

/* events are those that stand now. The array and the names may be NULL. The units of calibration_time and load are the
 * server's. */
struct TessaryDeviceInfo {
    int32 device_index;
    TessaryDeviceState state;
    ZORP_ARRAY(TessaryDeviceEventID, events, num_events);
    int32 num_events;
    char *device_name;
    char *pretty_name;
    int64 calibration_time;
    int32 load;
};

/* An input tray with its media, and its alignment in whole steps: three values and the time when they were set, and the
 * same for the duplex side. Entry i of each array belongs to the same medium. Any text or array may be NULL. */
struct TessaryTrayInfo {
    char *tray_name;
    char *tray_alias;
    int32 tray_number;
    int32 duplex;
    ZORP_ARRAY(char *, media_name, num_media);
    ZORP_ARRAY(char *, media_alias, num_media);
    ZORP_ARRAY(int32, media_duplex, num_media);
    int32 num_media;
    int32 alignment_A;
    int32 alignment_B;
    int32 alignment_C;
    int32 duplex_alignment_A;
    int32 duplex_alignment_B;
    int32 duplex_alignment_C;
    uint64 alignment_timestamp;
    uint64 duplex_alignment_timestamp;
};

/* The same, with the alignment in fractions of a step. */
struct TessaryFineAlignTrayInfo {
    char *tray_name;
    char *tray_alias;
    int32 tray_number;
    int32 duplex;
    ZORP_ARRAY(char *, media_name, num_media);
    ZORP_ARRAY(char *, media_alias, num_media);
    ZORP_ARRAY(int32, media_duplex, num_media);
    int32 num_media;
    float32 alignment_A;
    float32 alignment_B;
    float32 alignment_C;
    float32 duplex_alignment_A;
    float32 duplex_alignment_B;
    float32 duplex_alignment_C;
    uint64 alignment_timestamp;
    uint64 duplex_alignment_timestamp;
};

/* Something has happened to a device. It doesn't say whether the event was raised or withdrawn: look for ID among the
 * events of device_info, which is read on delivery and is never NULL. The message is NULL when the event has none. */
struct TessaryDeviceEvent {
    TessaryDeviceEventID ID;
    char *message;
    TessaryDeviceInfo *device_info;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* --- The devices. */

/* Check the count as well as the result: the server's refusal, like TESSARY_RESULT_FUNCTION_NOT_AVAILABLE, comes as a
 * count below 0 with result 0. The result is a failure when no answer came, and TESSARY_RESULT_BAD_PARAM for a NULL
 * num_devices. */
ZORP_CLIENT TessaryResult DEV_getNumDevices(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *num_devices,
    ZORP_TICKET);

/* The devices' names, and those for display, in the server's order. An entry may be NULL. */
ZORP_REMOTE TessaryResult DEV_getDeviceNameList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_OUT int32 *num_names,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_getPrettyDeviceNameList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_OUT int32 *num_names,
    ZORP_TICKET);

/* One device's state, names and standing events, without their messages. */
ZORP_REMOTE TessaryResult DEV_getInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW TessaryDeviceInfo **info,
    ZORP_TICKET);

/* Releases the record with its texts and events. */
ZORP_RELEASE TessaryResult DEV_freeInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryDeviceInfo *info,
    ZORP_TICKET);

/* A copy, and the release of a copy or of what DEV_getInfo gave. */
ZORP_PLAIN ZORP_COPY TessaryResult DEV_duplicateTessaryDeviceInfo(TessaryDeviceInfo **dest, TessaryDeviceInfo *source);
ZORP_PLAIN ZORP_RELEASE TessaryResult DEV_freeTessaryDeviceInfo(TessaryDeviceInfo *info);

/* What else the server keeps about the device; its settings are in attr.h. Release the list with freeTessaryAttributes. */
ZORP_REMOTE TessaryResult DEV_getDeviceAttributes(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW TessaryAttributes **attrs,
    ZORP_TICKET);

/* --- What a device is doing. These need every output, or the result is TESSARY_RESULT_BAD_PARAM. Even a failure may bring
 * texts and arrays to release. Texts come as the server has them: want_ansi_translation, which is all that the variants
 * with a 2 add, has no effect. */

/* The events that stand now. Message i belongs to event i, and may be NULL. */
ZORP_CLIENT TessaryResult DEV_getCurrentEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW_ARRAY(TessaryDeviceEventID, events, num_events),
    ZORP_NEW_ARRAY(char *, messages, num_events),
    ZORP_OUT int32 *num_events,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DEV_getCurrentEvents2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW_ARRAY(TessaryDeviceEventID, events, num_events),
    ZORP_NEW_ARRAY(char *, messages, num_events),
    ZORP_OUT int32 *num_events,
    int32 want_ansi_translation,
    ZORP_TICKET);

/* Sets exactly one output to 1; an error wins over activity.
 *   idle      no events but UNKNOWN_EVENT, OK, ONLINE, IDLE, STATUS_MESSAGE, and even ERROR_MESSAGE
 *   active    BUSY, PRINTING or SCANNING; or SERVER_isIdle finds a job at work, on whichever device. A failure of that
 *             check is ignored.
 *   error     any other event, even STANDBY and WARMUP */
ZORP_CLIENT TessaryResult DEV_classifyCurrentEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_OUT int32 *device_idle,
    ZORP_OUT int32 *device_active,
    ZORP_OUT int32 *device_error,
    ZORP_TICKET);

/* The device's present status message and error message. Either may be NULL. */
ZORP_CLIENT TessaryResult DEV_getMessages(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW char **status_message,
    ZORP_NEW char **error_message,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DEV_getMessages2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW char **status_message,
    ZORP_NEW char **error_message,
    int32 want_ansi_translation,
    ZORP_TICKET);

/* Only the event's name, like "TESSARY_EVENT_DEVICE_JAM"; NULL and result 0 for an unknown one. Nothing is sent, but the
 * connection has to be up. */
ZORP_CLIENT TessaryResult DEV_getDeviceEventDescription(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryDeviceEventID id,
    ZORP_NEW char **description,
    ZORP_TICKET);

/* --- Events. */

/* The events of all devices; nb.h tells how a subscription runs. Each one that is delivered adds 1 to the ticket's count, also
 * with a NULL callback.
 *
 * Every event costs a DEV_getInfo, and is dropped when that fails. While the connection stands, a cancel waits for one that is
 * under way: at most for the handle's timeout, or 128 seconds if it has none. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult DEV_getEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryDeviceEvent *),
    ZORP_REQUIRED ZORP_TICKET);

/* The same with a state for the callback. want_ansi_translation has no effect. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult DEV_getEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryDeviceEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult DEV_getEvents2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryDeviceEvent *, void *),
    void * local_state,
    int32 want_ansi_translation,
    ZORP_REQUIRED ZORP_TICKET);

/* An event is only lent to the callback. These make and release a copy, with its message and device information. The copy
 * shares the event's server handle, which must outlive its use. */
ZORP_COPY TessaryResult DEV_duplicateTessaryDeviceEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryDeviceEvent **dest,
    TessaryDeviceEvent *source);

ZORP_RELEASE TessaryResult DEV_freeTessaryDeviceEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryDeviceEvent *ev);

/* Posts an event of device 0 to the subscriptions of this connection; the device's standing events stay as they are. Any
 * ID will do, and an empty message arrives as NULL. An event that may have been lost isn't sent again.
 *   TESSARY_RESULT_BAD_PARAM        eventOperation is neither of its two values
 *   TESSARY_RESULT_GENERAL_FAILURE  the connection has no event channel */
ZORP_CLIENT TessaryResult DEV_setEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryDeviceEventID eventID,
    TessaryDeviceEventOperation eventOperation,
    const char *eventMessage,
    ZORP_TICKET);

/* --- Control and maintenance. What the states, modes, keys, codes and tables mean is up to the server. */

ZORP_REMOTE TessaryResult DEV_pause(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index, ZORP_TICKET);
ZORP_REMOTE TessaryResult DEV_resume(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index, ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_getCalibrationMode(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_OUT int32 *state,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_setCalibrationMode(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 state,
    ZORP_TICKET);

/* For one calibrator. result_code is a second answer of the server's, beside the result. It and error_key may be NULL. */
ZORP_REMOTE TessaryResult DEV_setCalibrationMode2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 calibratorID,
    int32 mode,
    const char *error_key,
    ZORP_OUT int32 *result_code,
    ZORP_TICKET);

/* Switches the device's sample print on or off. */
ZORP_REMOTE TessaryResult DEV_setSamplePrint(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    boolean flag,
    ZORP_TICKET);

/* Hands a request to the device and gives its answer; the library looks into neither text. It is never sent twice: after
 * TESSARY_RESULT_CONNECTION_FAILED it may have been carried out or not. */
ZORP_REMOTE ZORP_ONCE TessaryResult DEV_videoActions(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *jsonInput,
    ZORP_NEW char **jsonOutput,
    ZORP_TICKET);

/* Runs with the connection's login, and is never sent twice either. The unit of time is the server's. */
ZORP_CLIENT ZORP_ONCE TessaryResult DEV_diagnostic(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    TessaryDeviceDiagnostic diagnostic_type,
    int32 time,
    ZORP_TICKET);

/* *table_size is the size asked for, and afterwards the number of bytes that came, which may be more. */
ZORP_REMOTE TessaryResult DEV_readEngineTable(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 table_num,
    ZORP_NEW_ARRAY(int8, table_data, table_size),
    ZORP_INOUT int32 *table_size,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_setEngineTable(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 table_num,
    ZORP_ARRAY(const int8, table_data, table_size),
    int32 table_size,
    ZORP_TICKET);

/* --- Built-in pages. */

/* The pages that the server can print; the list may be NULL when there are none. For an older server they are taken from its
 * feature "LCDPages": that needs both outputs, and any failure to read the features is TESSARY_RESULT_SYSTEM_ERROR. */
ZORP_CLIENT TessaryResult DEV_getAvailablePages(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(TessaryPage, page_list, num_pages),
    ZORP_OUT int32 *num_pages,
    ZORP_TICKET);

/* A short key in capitals, like "CONFIGTITLE". For an older server the library answers, with TESSARY_RESULT_BAD_PARAM for the
 * system-specific pages and TESSARY_KESTRO_ERROR_LOG, although the latter may be listed. */
ZORP_CLIENT TessaryResult DEV_getPageName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryPage page,
    ZORP_NEW char **page_key,
    ZORP_TICKET);

/* This and the two alignment pages are printed with the connection's login, on an older server without. No page is asked
 * for twice: after TESSARY_RESULT_CONNECTION_FAILED it may have been printed or not. */
ZORP_CLIENT ZORP_ONCE TessaryResult DEV_printPage(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    TessaryPage page,
    ZORP_TICKET);

/* A page that the server knows by name, with settings for it: value i belongs to key i. */
ZORP_REMOTE ZORP_ONCE TessaryResult DEV_printOEMPage(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *pagename,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_ARRAY(char *, values, num_keys),
    int32 num_keys,
    ZORP_TICKET);

/* The page from which a tray's alignment is read, and the one that confirms it afterwards. Here the tray goes by the
 * tray_name of its record. Either text may be NULL. */
ZORP_CLIENT ZORP_ONCE TessaryResult DEV_printAlignmentPage(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *tray_name,
    int32 duplex,
    const char *pageSize,
    ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult DEV_printAlignmentConfirmationPage(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *tray_name,
    int32 duplex,
    const char *pageSize,
    ZORP_TICKET);

/* --- Trays. */

/* A device's input trays; an entry may be NULL. Release each record with the operation below, then the array with
 * tessary_free. */
ZORP_REMOTE TessaryResult DEV_getTrayInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW_ARRAY(TessaryTrayInfo *, tray_info, num_trays),
    ZORP_OUT int32 *num_trays,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult DEV_freeTrayInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryTrayInfo *info,
    ZORP_TICKET);

/* The same in fractions of a step, and released in the same way. An older server's whole steps are converted, which needs
 * both outputs. */
ZORP_CLIENT TessaryResult DEV_getFineAlignTrayInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW_ARRAY(TessaryFineAlignTrayInfo *, tray_info, num_trays),
    ZORP_OUT int32 *num_trays,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult DEV_freeFineAlignTrayInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryFineAlignTrayInfo *info,
    ZORP_TICKET);

/* What each input tray holds, as the device's settings tell it: entry i is tray i + 1. Sizes are in points, across the
 * feed (size_xd) and along it (size_fd), and 0 when they aren't known; names may be NULL. custom_size is 0 when the device
 * has a standard page size of the medium's name whose sides differ by less than 2 points, and 1 otherwise. A page size
 * that gives its longer side first matches no tray.
 *
 * All outputs are needed. Without trays they are NULL and 0. More than 65535 trays are TESSARY_RESULT_PROTOCOL_ERROR. */
ZORP_CLIENT TessaryResult DEV_getTrayMediaDimensions(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    ZORP_NEW_ARRAY(char *, tray_names, traycount),
    ZORP_NEW_ARRAY(char *, size_names, traycount),
    ZORP_NEW_ARRAY(float32, size_xd, traycount),
    ZORP_NEW_ARRAY(float32, size_fd, traycount),
    ZORP_NEW_ARRAY(int32, custom_size, traycount),
    ZORP_OUT int32 *traycount,
    ZORP_TICKET);

/* --- Alignment. These set the values A, B and C of a tray's record, and tray_num is its tray_number. pageSize names the
 * page size to which they apply, and may be NULL. The duplex variants set both sides at once. */

/* In whole steps. */
ZORP_REMOTE TessaryResult DEV_setAlignmentValues(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 tray_num,
    int32 valA,
    int32 valB,
    int32 valC,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_setAlignmentValuesWithPageSize(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 tray_num,
    int32 valA,
    int32 valB,
    int32 valC,
    const char *pageSize,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult DEV_setDuplexAlignmentValuesWithPageSize(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 tray_num,
    int32 valA,
    int32 valB,
    int32 valC,
    int32 duplex_valA,
    int32 duplex_valB,
    int32 duplex_valC,
    const char *pageSize,
    ZORP_TICKET);

/* In fractions of a step. An older server gets the values without their fractions, -2.75 as -2; there one that is no number or
 * doesn't fit an int32 gives TESSARY_RESULT_BAD_PARAM, and nothing is set. */
ZORP_CLIENT TessaryResult DEV_setFineAlignment(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 tray_num,
    float32 valA,
    float32 valB,
    float32 valC,
    const char *pageSize,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DEV_setDuplexFineAlignment(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    int32 tray_num,
    float32 valA,
    float32 valB,
    float32 valC,
    float32 duplex_valA,
    float32 duplex_valB,
    float32 duplex_valC,
    const char *pageSize,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(1, 32) void DEV_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void DEV_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
