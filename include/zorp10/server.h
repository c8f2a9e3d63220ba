/* The print server itself: what it is, its state and events, its clock and locale, and how to restart it.
 *
 * Nothing here needs a session: connect (init.h) and pass the server handle. Where a login is needed, the connection's is
 * used. Ask SERVER_getInfo64 what the server is, release the record with SERVER_freeInfo64, and follow its changes with
 * SERVER_getEventsEx. Any text in a record or a list may be NULL.
 *
 * Sections: Enumerations and records; Information and name; RIPs; Restart, shutdown and reset; Sleep and activity; The
 * configuration as a file; Server events; Status messages; Storage; Date and time; Locale; Time zones; Versions. */
#ifndef ZORP10_SERVER_H
#define ZORP10_SERVER_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- Enumerations and records. */

typedef struct TessaryServerInfo TessaryServerInfo;
typedef struct TessaryServerInfo64 TessaryServerInfo64;
typedef struct TessaryRipInfo TessaryRipInfo;
typedef struct TessaryServerStatusInfo TessaryServerStatusInfo;
typedef struct TessaryServerStatusEvent TessaryServerStatusEvent;
typedef struct TessaryServerEvent TessaryServerEvent;
typedef struct TessaryServerStatusInfoEvent TessaryServerStatusInfoEvent;
typedef struct TessaryStorageInfoEvent TessaryStorageInfoEvent;

/* SERVER_getEvents never gives RIP_OFFLINE, NO_ACTIVITY, UNKNOWN_EVENT or the last three; STATUS_EVENT marks status
 * messages. NEED_RESYNC says that events were lost: read anew whatever you keep up to date by them. */
typedef enum TessaryServerEventID ZORP_INT32_ENUM {
    TESSARY_EVENT_SERVER_INFO_CHANGE = 0,
    TESSARY_EVENT_RIP_DISCONNECTED = 1,
    TESSARY_EVENT_RIP_OFFLINE = 2,
    TESSARY_EVENT_RIP_ONLINE = 3,
    TESSARY_EVENT_SERVER_SAFE_ERASE_OCURRED = 4,
    TESSARY_EVENT_SERVER_SAFE_ERASE_FINISHED = 5,
    TESSARY_EVENT_SERVER_ABOUT_SLEEP = 6,
    TESSARY_EVENT_SERVER_SLEEP_MODE = 7,
    TESSARY_EVENT_SERVER_WAKE_UP_MODE = 8,
    TESSARY_EVENT_SERVER_NO_ACTIVITY = 9,
    TESSARY_EVENT_SERVER_UNKNOWN_EVENT = 10,
    TESSARY_EVENT_SERVER_STATUS_EVENT = 11,
    TESSARY_EVENT_CON_BUFFER_OVERFLOW_NEED_RESYNC_EVENT = 12,
    TESSARY_EVENT_SERVER_DEVICE_HEALTH_INFO = 14,
    TESSARY_EVENT_SERVER_UCC_INFO = 15,
    TESSARY_EVENT_SERVER_MAX = 16
} TessaryServerEventID;
ZORP_LOOKUPS(TessaryServerEventID);

/* Of a status message. The last value only closes the list, here and in the next enumeration. */
typedef enum TessaryServerEventPriority ZORP_INT32_ENUM {
    TESSARY_SERVER_EVENT_URGENT_ERROR = 1,
    TESSARY_SERVER_EVENT_URGENT_STATUS = 2,
    TESSARY_SERVER_EVENT_ERROR = 3,
    TESSARY_SERVER_EVENT_STATUS = 4,
    TESSARY_SERVER_EVENT_NUM_PRIORITIES = 5
} TessaryServerEventPriority;
ZORP_LOOKUPS(TessaryServerEventPriority);

/* Which of several messages a status display should show. */
typedef enum TessaryServerEventDisplayType ZORP_INT32_ENUM {
    TESSARY_SERVER_EVENT_DISPLAY_HIGHEST_PRIORITY = 1,
    TESSARY_SERVER_EVENT_DISPLAY_MOST_CURRENT = 2,
    TESSARY_SERVER_EVENT_NUM_DISPLAY_TYPE = 3
} TessaryServerEventDisplayType;
ZORP_LOOKUPS(TessaryServerEventDisplayType);

/* A RIP turns the pages of jobs into images for a device. */
typedef enum TessaryRipState ZORP_INT32_ENUM {
    TESSARY_RIP_STATE_DISCONNECTED = 0,
    TESSARY_RIP_STATE_OFFLINE = 1,
    TESSARY_RIP_STATE_ONLINE = 2
} TessaryRipState;
ZORP_LOOKUPS(TessaryRipState);

typedef enum TessaryShieldMode ZORP_INT32_ENUM {
    TESSARY_SHIELD_MODE_UP = 0,
    TESSARY_SHIELD_MODE_DOWN = 1
} TessaryShieldMode;
ZORP_LOOKUPS(TessaryShieldMode);

/* These three are the regional formats of SERVER_getSystemLocale4. */
typedef enum TessaryDateFormat ZORP_INT32_ENUM {
    TESSARY_DATE_FORMAT_MM_DD_YYYY = 0,
    TESSARY_DATE_FORMAT_DD_MM_YYYY = 1,
    TESSARY_DATE_FORMAT_YYYY_MM_DD = 2,
    TESSARY_DATE_FORMAT_INVALID = 3
} TessaryDateFormat;
ZORP_LOOKUPS(TessaryDateFormat);

typedef enum TessaryNumberFormat ZORP_INT32_ENUM {
    TESSARY_NUMBER_FORMAT_DECIMAL_POINT_IS_DOT = 0,
    TESSARY_NUMBER_FORMAT_DECIMAL_POINT_IS_COMMA = 1,
    TESSARY_NUMBER_FORMAT_INVALID = 2
} TessaryNumberFormat;
ZORP_LOOKUPS(TessaryNumberFormat);

typedef enum TessaryMeasurementUnit ZORP_INT32_ENUM {
    TESSARY_MEASUREMENT_UNIT_METRIC = 0,
    TESSARY_MEASUREMENT_UNIT_US = 1,
    TESSARY_MEASUREMENT_UNIT_INVALID = 2
} TessaryMeasurementUnit;
ZORP_LOOKUPS(TessaryMeasurementUnit);

/* What a server says of itself. */
struct TessaryServerInfo {
    char *name;
    char *version;
    char *serial_number;
    char *locale;
    char *timezone;
    int32 disk_available; /* these four in KiB */
    int32 disk_total;
    int32 memory_available;
    int32 memory_total;
    int64 epoch_time;     /* seconds since 1970-01-01 00:00 UTC */
    int64 uptime;         /* in the server's own unit */
};

struct TessaryServerInfo64 {
    char *name;
    char *version;
    char *serial_number;
    char *locale;
    char *timezone;
    int64 disk_available; /* these four in bytes */
    int64 disk_total;
    int64 memory_available;
    int64 memory_total;
    int64 epoch_time;
    int64 uptime;
};

struct TessaryRipInfo {
    int32 rip_index;
    TessaryRipState state;
    char *rip_name;
    int32 device_index; /* of the device that it serves */
    char *device_pretty_name;
};

/* A chain of status messages, of any length. The first one owns those behind it. What timestamp and status mean is up to
 * the server. */
struct TessaryServerStatusInfo {
    uint64 timestamp;
    TessaryServerEventPriority priority;
    TessaryServerEventID event_id;
    boolean status;
    char *message;
    TessaryServerStatusInfo *next;
};

/* Not an event, despite its name: the summary that SERVER_getCurrentStatusEvents gives. */
struct TessaryServerStatusEvent {
    TessaryServerEventID highest_priority_event;
    TessaryServerEventID most_recent_event;
    TessaryServerEventDisplayType d; /* which of the two to show */
    TessaryServerStatusInfo *info;   /* NULL: there are no messages */
};

/* The events of the three kinds of subscription. What doesn't apply is NULL. */
struct TessaryServerEvent {
    TessaryServerEventID ID;        /* -1: a phase of sleep or of a safe erase that the library doesn't know */
    TessaryServerInfo *server_info; /* with INFO_CHANGE */
    TessaryRipInfo *rip_info;       /* with RIP_ONLINE; with RIP_DISCONNECTED too, whose device_index is -1 */
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

struct TessaryServerStatusInfoEvent {
    TessaryServerEventPriority priority;
    TessaryServerEventID event_id;        /* always TESSARY_EVENT_SERVER_STATUS_EVENT */
    TessaryServerEventID status_event_id; /* the server's own number for the message */
    char *message;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

struct TessaryStorageInfoEvent {
    TessaryAttributes *storage_info; /* six totals as decimal texts, in the unit of the jobs' "size" */
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* --- Information and name. */

/* The older record, which every server has. */
ZORP_REMOTE TessaryResult SERVER_getInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerInfo **info,
    ZORP_TICKET);

/* The same with sizes in bytes; prefer it. For an older server the library works it out. */
ZORP_CLIENT TessaryResult SERVER_getInfo64(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerInfo64 **info,
    ZORP_TICKET);

/* Each releases its kind of record, with the texts. */
ZORP_RELEASE TessaryResult SERVER_freeInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryServerInfo *info,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult SERVER_freeInfo64(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryServerInfo64 *info,
    ZORP_TICKET);

/* A copy, and the release of a copy or of what SERVER_getInfo gave. */
ZORP_PLAIN ZORP_COPY TessaryResult SERVER_duplicateTessaryServerInfo(
    TessaryServerInfo **dest,
    TessaryServerInfo *source);
ZORP_PLAIN ZORP_RELEASE TessaryResult SERVER_freeTessaryServerInfo(TessaryServerInfo *info);

/* Release the text with tessary_free; after a failure it is NULL. From an older server it is the first 1,023 bytes of a
 * file, a line end included, and needs a login that may read files. A NULL product_id is TESSARY_RESULT_BAD_PARAM. */
ZORP_CLIENT TessaryResult SERVER_getProductID(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **product_id,
    ZORP_TICKET);

/* Bytes, without a NUL behind them. Release them with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getSerialString(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(int8, serial_string, data_length),
    ZORP_OUT int32 *data_length,
    ZORP_TICKET);

/* In bytes; from an older server in whole KiB. Either output may be NULL. */
ZORP_CLIENT TessaryResult SERVER_getDiskInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int64 *disk_free,
    ZORP_OUT int64 *disk_total,
    ZORP_TICKET);

/* The same for each server that this one speaks for. Release the names with freeStringList and the figures with
 * tessary_free; a failure brings nothing. An older server gives one entry, under the host name of the connection, and then
 * a NULL output is TESSARY_RESULT_BAD_PARAM. */
ZORP_CLIENT TessaryResult SERVER_getDiskInfoEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, servers, num_servers),
    ZORP_NEW_ARRAY(int64, disk_free, num_servers),
    ZORP_NEW_ARRAY(int64, disk_total, num_servers),
    ZORP_OUT int32 *num_servers,
    ZORP_TICKET);

/* The text is the server's own. Release it with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getTessarySupportLevel(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **support_string,
    ZORP_TICKET);

/* Sets the server's own name, its name for file sharing and its host name at once. The server judges the name, even an
 * empty one; NULL is TESSARY_RESULT_BAD_PARAM. It takes a session of settings (attr.h), and a failure to close that is
 * reported although the name has been written. */
ZORP_CLIENT TessaryResult SERVER_setServerName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *new_name,
    ZORP_TICKET);

/* --- RIPs. */

ZORP_REMOTE TessaryResult SERVER_getNumRips(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *num_rips,
    ZORP_TICKET);

/* rip_index is the server's number for the RIP, as its events give it. */
ZORP_REMOTE TessaryResult SERVER_getRipInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 rip_index,
    ZORP_NEW TessaryRipInfo **info,
    ZORP_TICKET);

/* Releases the record with its texts. */
ZORP_RELEASE TessaryResult SERVER_freeRipInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryRipInfo *info,
    ZORP_TICKET);

/* A copy, and the release of a copy or of what SERVER_getRipInfo gave. */
ZORP_PLAIN ZORP_COPY TessaryResult SERVER_duplicateTessaryRipInfo(TessaryRipInfo **dest, TessaryRipInfo *source);
ZORP_PLAIN ZORP_RELEASE TessaryResult SERVER_freeTessaryRipInfo(TessaryRipInfo *info);

/* --- Restart, shutdown and reset. The connection's user must have the right to these. A request goes out once at most,
 * also on an automatic connection, and a cancel doesn't stop it. */

/* A server may go down before it answers these five. So once the request has gone out, a lost connection is 0, and so is
 * no answer within 64 seconds (SERVER_waitAndRestart: 8), whatever the handle's timeout. None waits for the server to come
 * back. What SERVER_clear removes is up to the server. */
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_restart(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_reboot(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

/* The server restarts after the delay, or reboots with do_reboot. */
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_waitAndRestart(
    ZORP_INOUT TessaryServerHandle *server_handle,
    boolean do_reboot,
    int32 delay_seconds,
    ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_shutdown(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_clear(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

/* These three wait as long as the handle says, and 0 is the server's own answer. After
 * TESSARY_RESULT_CONNECTION_FAILED or TESSARY_RESULT_TIMEOUT it may have done the work all the same. */
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_clearVideoMailboxJobs(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_restoreDefaults(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_restoreNetworkFactoryDefaults(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_TICKET);

/* --- Sleep and activity. */

/* What the server last said on this connection. Nothing is sent, so the question doesn't wake it. A NULL isAsleep is
 * TESSARY_RESULT_BAD_PARAM. */
ZORP_LOCAL TessaryResult SERVER_checkSleepState(TessaryServerHandle *server_handle, ZORP_OUT boolean *isAsleep);

/* Asks it to go to sleep. The server decides what the seconds mean. */
ZORP_REMOTE TessaryResult SERVER_sleep(ZORP_INOUT TessaryServerHandle *server_handle, int32 seconds, ZORP_TICKET);

/* 0: idle. TESSARY_RESULT_BUSY: a job is spooling, ripping or printing. Any other result says neither. */
ZORP_CLIENT TessaryResult SERVER_isIdle(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

/* What the shield keeps out is up to the server. */
ZORP_REMOTE TessaryResult SERVER_setShieldMode(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryShieldMode mode,
    ZORP_TICKET);

/* These two hand figures to the server, as they are. To learn the server's own, use SERVER_getInfo64. */
ZORP_REMOTE TessaryResult SERVER_reportDiskAvailableInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int64 available,
    int64 total,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_reportMemoryAvailableInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int64 available,
    int64 total,
    ZORP_TICKET);

/* --- The configuration as a file. filename is a local file, whose content is the server's business; for a backup by
 * categories see sysconf.h. It travels by file transfer, through a temporary directory that is removed again. On the
 * server's own host a file in the server's tree is used in place: one named "/not-scsi0...", or an existing one whose real
 * path begins with "/scsi0". For the latter a line is written to standard error, on any host. It may be a pipe; ft.h says
 * what a lost connection means then. On a handle that is connected, -12 means that the server has restarted meanwhile: call
 * again. */

/* Progress runs from 50 to 99 during the download. A download that fails or is cancelled may leave a part of the file;
 * before it an earlier file is untouched. TESSARY_RESULT_PROTOCOL_ERROR: less has come than the server had announced. A
 * failure to delete the server's copy is reported although the local one is complete. A NULL name is
 * TESSARY_RESULT_BAD_PARAM. */
ZORP_CLIENT TessaryResult SERVER_saveConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

/* Progress runs to 50 during the upload, and on to 99 while the server restores. It is asked to once at most: after -9, -102 or
 * a late cancel it may have done so, or still be at it. The uploaded file then stays on the server, in its temporary directory.
 * A file that can't be opened, or a NULL name, is TESSARY_RESULT_FILE_NOT_FOUND. */
ZORP_CLIENT TessaryResult SERVER_restoreConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

/* The file on the server that holds its configuration page. Release the name with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getConfigPageFilename(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **filename,
    ZORP_TICKET);

/* --- Server events. nb.h tells how a subscription runs. Here and for status messages, each event adds 1 to the ticket's
 * count, also with a NULL callback. Duplicate an event to keep it; the copy shares its server handle. */

/* Changed information, RIPs that come and go, safe erase and sleep. Nothing tells of the state at the start.
 *
 * The library fetches the information, or the record of a RIP that came online, and drops the event if that fails. It also
 * drops information that differs from the last one delivered in nothing but epoch_time and uptime. While the connection
 * stands, a cancel waits for a fetch that is under way: at most for the handle's timeout, or 128 seconds if it has none. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* A copy of an event with its server and RIP information, and the release of such a copy. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryServerEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryServerEvent **dest,
    TessaryServerEvent *source);

ZORP_RELEASE TessaryResult SERVER_freeTessaryServerEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerEvent *ev);

/* --- Status messages. */

/* The messages that stand now, in the server's order. */
ZORP_REMOTE TessaryResult SERVER_getCurrentStatusEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerStatusEvent **status,
    ZORP_TICKET);

/* Releases the summary with its whole chain of messages. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusEvent *status);

/* Copies one message, not those behind it: the copy's next is NULL. */
ZORP_COPY ZORP_ONE_NODE TessaryResult SERVER_duplicateTessaryServerStatusInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfo **dest,
    TessaryServerStatusInfo *src);

/* Releases this message and all behind it; one before it still points to it. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfo *info);

/* New messages as they come. For each event of the handle's other subscriptions this one writes a line to standard error. To
 * avoid that, give it a connection of its own, or take the lines with tessary_setTraceHook (misc.h). */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStatusEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerStatusInfoEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStatusEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerStatusInfoEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* A copy of an event with its message, and the release of such a copy. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryServerStatusInfoEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfoEvent **dest,
    TessaryServerStatusInfoEvent *src);

ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusInfoEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfoEvent *info);

/* --- Storage. */

/* How much storage the jobs take. The library adds up their "size" by their "status", under these keys and in this order:
 *   "completed"  done printing
 *   "active"     spooling, waiting to rip, ripping, waiting to print, printing
 *   "held"       done spooling, done ripping, printing suspended, freeform master
 *   "archived"   archived
 *   "scanned"    scanning, done scanning
 *   "unknown"    any other status, or none
 *
 * First it lists all jobs: the ticket counts them, and its percentage climbs to 98. At 99 comes the first report, also
 * after a cancel, and also if the listing broke off. Then one follows whenever a job is deleted or changes its size or its
 * category, even if the totals stay the same. What changes while the connection is lost is missed; subscribe anew then.
 *
 * It ends before its cancel, with the reason, only when it can't follow the jobs. The callback may be NULL. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStorageInfoEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryStorageInfoEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* A copy of an event with its totals, and the release of such a copy. It shares the event's server handle. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryStorageInfoEvent(
    ZORP_INOUT TessaryStorageInfoEvent **dest,
    TessaryStorageInfoEvent *source);

ZORP_RELEASE TessaryResult SERVER_freeTessaryStorageInfoEvent(TessaryStorageInfoEvent *evt);

/* --- Date and time. As the server's clock shows them. The numbers pass unchecked; the server judges them. Any output may
 * be NULL. */

/* The year has two digits in these two. */
ZORP_REMOTE TessaryResult SERVER_getSystemDate(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *month,
    ZORP_OUT int32 *day,
    ZORP_OUT int32 *year,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemDate(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 month,
    int32 day,
    int32 year,
    ZORP_TICKET);

/* With four digits: 2000 is added to a server's year below 70, and 1900 to any other. A reply without a usable year, or
 * without the month or day that you ask for, is TESSARY_RESULT_PROTOCOL_ERROR. */
ZORP_CLIENT TessaryResult SERVER_getSystemDate_4DY(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *month,
    ZORP_OUT int32 *day,
    ZORP_OUT int32 *year,
    ZORP_TICKET);

/* With four digits too. TESSARY_RESULT_BAD_PARAM for a year outside 1970 to 2069. */
ZORP_CLIENT TessaryResult SERVER_setSystemDate_4DY(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 month,
    int32 day,
    int32 year,
    ZORP_TICKET);

/* The seconds can be read, but not set. */
ZORP_REMOTE TessaryResult SERVER_getSystemTime(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *hour,
    ZORP_OUT int32 *minute,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_getSystemTimeEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *hour,
    ZORP_OUT int32 *minute,
    ZORP_OUT int32 *second,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemTime(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 hour,
    int32 minute,
    ZORP_TICKET);

/* Seconds since 1970, and microseconds. For an older server they are the low 32 bits of its epoch_time, and 0. While the
 * connection stands a cancel doesn't cut the call short. */
ZORP_CLIENT TessaryResult SERVER_getTimeOfDay(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT uint32 *tv_sec,
    ZORP_OUT uint32 *tv_usec,
    ZORP_TICKET);

/* --- Locale. Texts and values pass unchecked, and a text may be NULL either way. Release each text that you get with
 * tessary_free. No variant falls back to an older one: where a server lacks it, call the older one yourself. */

/* The print server's own locale. */
ZORP_REMOTE TessaryResult SERVER_getSystemLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **server_locale,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *server_locale,
    ZORP_TICKET);

/* The print server's locale (quarn_locale) and that of its operating system. */
ZORP_REMOTE TessaryResult SERVER_getSystemLocale2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **quarn_locale,
    ZORP_NEW char **os_locale,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemLocale2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *quarn_locale,
    const char *os_locale,
    ZORP_TICKET);

/* The same, and the server may restart over it. So it is never sent twice, whatever restart says: after
 * TESSARY_RESULT_CONNECTION_FAILED the locales may have been set or not. */
ZORP_REMOTE ZORP_ONCE TessaryResult SERVER_setSystemLocale3(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *quarn_locale,
    const char *os_locale,
    int32 restart,
    ZORP_TICKET);

/* Both locales and the regional formats. The default paper size is just metric or US. */
ZORP_REMOTE TessaryResult SERVER_getSystemLocale4(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **quarn_locale,
    ZORP_NEW char **os_locale,
    ZORP_OUT TessaryDateFormat *date_format,
    ZORP_OUT TessaryNumberFormat *number_format,
    ZORP_OUT TessaryMeasurementUnit *measurement_unit,
    ZORP_OUT TessaryMeasurementUnit *default_paper_size,
    ZORP_TICKET);

/* Never sent twice, like SERVER_setSystemLocale3. */
ZORP_REMOTE ZORP_ONCE TessaryResult SERVER_setSystemLocale4(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *quarn_locale,
    const char *os_locale,
    TessaryDateFormat date_format,
    TessaryNumberFormat number_format,
    TessaryMeasurementUnit measurement_unit,
    TessaryMeasurementUnit default_paper_size,
    int32 restart,
    ZORP_TICKET);

/* The choices for os_locale. Release the list with freeStringList. */
ZORP_REMOTE TessaryResult SERVER_getOSLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, os_locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

/* --- Time zones. They go by the server's names or by Java ids. Names are compared exactly, and those that you get are
 * released with tessary_free. Offsets count minutes west of UTC: 300 is UTC-05:00.
 *
 * SERVER_getSystemTimezoneEx and the last four read the server's list of zones each time, and write their outputs only on
 * success. Their outputs for numbers and flags may be NULL. They answer
 *   TESSARY_RESULT_BAD_PARAM       a name, or the place for one, is NULL
 *   TESSARY_RESULT_ITEM_NOT_FOUND  the server's list is empty
 *   TESSARY_RESULT_KEY_NOT_FOUND   the name isn't in that list, or is no Java id that the library knows */

/* The current zone and its daylight-saving setting. */
ZORP_REMOTE TessaryResult SERVER_getSystemTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **tag,
    ZORP_OUT int32 *dst,
    ZORP_TICKET);

/* The current zone, if it is listed. uses_dst is its dst_option in the list, not the server's setting. */
ZORP_CLIENT TessaryResult SERVER_getSystemTimezoneEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **zone_name,
    ZORP_OUT int32 *uses_dst,
    ZORP_TICKET);

/* The zones that the server offers; entry i of each array belongs to the same one. dst_option is 1 for a zone that has
 * daylight-saving time. Release the names with freeStringList, the other two arrays with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getSystemTimezoneList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, tags, num_zones),
    ZORP_NEW_ARRAY(boolean, dst_option, num_zones),
    ZORP_NEW_ARRAY(int32, offsets, num_zones),
    ZORP_OUT int32 *num_zones,
    ZORP_TICKET);

/* Sends the name and the daylight-saving setting as they are, without a look at the list. */
ZORP_REMOTE TessaryResult SERVER_setSystemTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *tag,
    int32 dst,
    ZORP_TICKET);

/* Sets a listed zone with the daylight-saving setting 0, even one that has daylight-saving time, and with 1 only if the
 * server refuses that; after -3, -9, -10, -12 or -102 it may have been set. uses_dst is its dst_option, whichever was accepted.
 * To choose the setting, use SERVER_setSystemTimezone. */
ZORP_CLIENT TessaryResult SERVER_setTimezoneBySystemName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *system_name,
    ZORP_OUT boolean *uses_dst,
    ZORP_TICKET);

/* The same for the zone that the operation below finds without exact_match. */
ZORP_CLIENT TessaryResult SERVER_setTimezoneByJavaName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *java_name,
    ZORP_OUT boolean *uses_dst,
    ZORP_TICKET);

/* Of the zones with the same offset and daylight-saving flag, these two give the one whose name is most like from_zone, and
 * the offsets and flags of both. Without exact_match the other flag will do next, and then the offset's whole hour and the
 * hours beside that. In any case UTC-12:00 and UTC+12:00 stand in for each other at last. TESSARY_RESULT_VALUE_NOT_FOUND:
 * no zone fits.
 *
 * The Java ids are a fixed table of 322, with the offsets of their time. The system's zone data play no part. */
ZORP_CLIENT TessaryResult SERVER_translateJavaToSystemTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *from_zone,
    ZORP_NEW char **to_zone,
    boolean exact_match,
    ZORP_OUT int32 *from_offset,
    ZORP_OUT int32 *from_flag,
    ZORP_OUT int32 *to_offset,
    ZORP_OUT int32 *to_flag,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SERVER_translateSystemToJavaTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *from_zone,
    ZORP_NEW char **to_zone,
    boolean exact_match,
    ZORP_OUT int32 *from_offset,
    ZORP_OUT int32 *from_flag,
    ZORP_OUT int32 *to_offset,
    ZORP_OUT int32 *to_flag,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(1, 34) void SERVER_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void SERVER_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
