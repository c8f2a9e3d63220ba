/* The print server itself: what it is, its state and events, its clock and locale, and how to restart it.
 *
 * Nothing here needs a session: the operations take the server handle, and those that need a login use the one with
 * which it was connected. Where an older server lacks a call, the library works the answer out by other means, so an
 * application needn't know which kind it talks to. A cancel gives TESSARY_RESULT_CANCELED, but takes back nothing: the
 * server may have acted, and an output that has been set is the caller's to release. */
#ifndef ZORP10_SERVER_H
#define ZORP10_SERVER_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryServerInfo TessaryServerInfo;
typedef struct TessaryServerInfo64 TessaryServerInfo64;
typedef struct TessaryRipInfo TessaryRipInfo;
typedef struct TessaryServerStatusInfo TessaryServerStatusInfo;
typedef struct TessaryServerStatusEvent TessaryServerStatusEvent;
typedef struct TessaryServerEvent TessaryServerEvent;
typedef struct TessaryServerStatusInfoEvent TessaryServerStatusInfoEvent;
typedef struct TessaryStorageInfoEvent TessaryStorageInfoEvent;

/* The library never gives RIP_OFFLINE, NO_ACTIVITY, UNKNOWN_EVENT or the last three. STATUS_EVENT marks status messages.
 * NEED_RESYNC says that events were lost: read anew whatever you keep up to date by them. */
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
    int64 uptime;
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
    char *rip_name;     /* either text may be NULL */
    int32 device_index; /* of the device that it serves */
    char *device_pretty_name;
};

/* A chain of status messages, of any length. The first one owns those behind it. The time stamp and the status mean what
 * the server means by them; the text may be NULL. */
struct TessaryServerStatusInfo {
    uint64 timestamp;
    TessaryServerEventPriority priority;
    TessaryServerEventID event_id;
    boolean status;
    char *message;
    TessaryServerStatusInfo *next;
};

struct TessaryServerStatusEvent {
    TessaryServerEventID highest_priority_event;
    TessaryServerEventID most_recent_event;
    TessaryServerEventDisplayType d; /* which of the two to show */
    TessaryServerStatusInfo *info;   /* NULL: there are no messages */
};

/* Events, for as long as the callback runs. What doesn't apply is NULL. */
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

/* Information. A record or text may be NULL although the result is 0, and so may each text in a record. */

/* The older record, which every server has. Release it with SERVER_freeInfo. */
ZORP_REMOTE TessaryResult SERVER_getInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerInfo **info,
    ZORP_TICKET);

/* The same with sizes in bytes; prefer it. Release it with SERVER_freeInfo64. After a failure *info is NULL or as it
 * was, so set it to NULL first. */
ZORP_CLIENT TessaryResult SERVER_getInfo64(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerInfo64 **info,
    ZORP_TICKET);

/* Releases the record with its texts. With a handle whose connection is down it releases nothing; NULL always works. */
ZORP_RELEASE TessaryResult SERVER_freeInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryServerInfo *info,
    ZORP_TICKET);

/* Releases the record with its texts. With a handle whose connection is down it releases nothing; NULL always works. */
ZORP_RELEASE TessaryResult SERVER_freeInfo64(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryServerInfo64 *info,
    ZORP_TICKET);

/* A copy, and the release of a copy or of what SERVER_getInfo gave. These two work without a connection. */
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

/* In bytes; from an older server in whole KiB. Either place may be NULL. */
ZORP_CLIENT TessaryResult SERVER_getDiskInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int64 *disk_free,
    ZORP_OUT int64 *disk_total,
    ZORP_TICKET);

/* The same for each server that this one speaks for. Release the names with freeStringList and the figures with
 * tessary_free; a failure brings nothing. An older server gives one entry, under the host name of the connection, and
 * with it a NULL place is TESSARY_RESULT_BAD_PARAM. */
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

/* Sets the server's own name, its name for file sharing and its host name in one write of settings. The server judges
 * the name, even an empty one; NULL is TESSARY_RESULT_BAD_PARAM. A failure to close the session that this takes is
 * reported although the name has been written. */
ZORP_CLIENT TessaryResult SERVER_setServerName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *new_name,
    ZORP_TICKET);

/* RIPs. Set *info to NULL first: even result 0 may bring no record. */
ZORP_REMOTE TessaryResult SERVER_getNumRips(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *num_rips,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_getRipInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 rip_index,
    ZORP_NEW TessaryRipInfo **info,
    ZORP_TICKET);

/* Releases the record with its texts. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult SERVER_freeRipInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryRipInfo *info,
    ZORP_TICKET);

/* A copy, and the release of a copy or of what SERVER_getRipInfo gave. These two work without a connection. */
ZORP_PLAIN ZORP_COPY TessaryResult SERVER_duplicateTessaryRipInfo(TessaryRipInfo **dest, TessaryRipInfo *source);
ZORP_PLAIN ZORP_RELEASE TessaryResult SERVER_freeTessaryRipInfo(TessaryRipInfo *info);

/* Restart, shut down and reset. Each needs a connection whose user may do so. A request goes out once at most, also on
 * a connection that re-establishes itself, and a cancel doesn't stop it. */

/* A server may go down before it answers these five. So once the request has gone out, a lost connection is 0, and so
 * is no answer within 64 seconds (SERVER_waitAndRestart: 8), whatever the handle's timeout. What SERVER_clear removes,
 * and how the delay is used, is up to the server. */
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_restart(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);
ZORP_CLIENT ZORP_ONCE TessaryResult SERVER_reboot(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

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

/* Rest and work. */

/* What the server last said on this connection. Nothing is sent, so the question doesn't wake it. A NULL isAsleep is
 * TESSARY_RESULT_BAD_PARAM. */
ZORP_LOCAL TessaryResult SERVER_checkSleepState(TessaryServerHandle *server_handle, ZORP_OUT boolean *isAsleep);

/* Asks it to go to sleep. The server decides what the seconds mean. */
ZORP_REMOTE TessaryResult SERVER_sleep(ZORP_INOUT TessaryServerHandle *server_handle, int32 seconds, ZORP_TICKET);

/* 0: idle. TESSARY_RESULT_BUSY: a job is spooling, ripping or printing. Any other result says neither. */
ZORP_CLIENT TessaryResult SERVER_isIdle(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

/* The mode is sent unchecked. */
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

/* The server's configuration as a local file, whose content is the server's business. It travels by file transfer,
 * through a temporary directory that is removed again. On the server's own host a file in the server's tree is used in
 * place: one named "/not-scsi0...", or an existing one whose real path begins with "/scsi0". For the latter a line is
 * written to standard error, on any host. */

/* Progress runs from 50 to 99 during the download. A download that fails or is cancelled may leave a part of the file;
 * before it an earlier file is untouched. A failure to delete the server's copy is reported although the local one is
 * complete. A NULL name is TESSARY_RESULT_BAD_PARAM. */
ZORP_CLIENT TessaryResult SERVER_saveConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

/* Progress runs to 50 during the upload, and on to 99 while the server restores. It is asked to once at most: after
 * TESSARY_RESULT_CONNECTION_FAILED or a late cancel it may have done so. A file that can't be opened, or a NULL name,
 * is TESSARY_RESULT_FILE_NOT_FOUND. */
ZORP_CLIENT TessaryResult SERVER_restoreConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

/* The file on the server that holds its configuration page. Release the name with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getConfigPageFilename(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **filename,
    ZORP_TICKET);

/* What happens to the server itself: changed information, RIPs that come and go, safe erase, sleep. Nothing tells of its
 * state at the start, or that the subscription has begun to listen.
 *
 * It runs until its ticket is cancelled, also over a lost connection, and ends with TESSARY_RESULT_CANCELED; without a
 * ticket it never returns. The callback runs on the connection's event thread and holds up all later events meanwhile. A
 * record is only lent to it; duplicate it to keep it. Each event adds 1 to the ticket's count, also with a NULL callback.
 *
 * The library fetches the information, or the record of a RIP that came online, and drops the event if that fails. It also
 * drops information that differs from the last one delivered in nothing but epoch_time and uptime. A cancel waits for a
 * fetch that is under way: at most for the handle's timeout, or 128 seconds if it has none. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerEvent *),
    ZORP_TICKET);

/* The same with a state for the callback. This one may still be called after the cancel: keep the state until the ticket
 * has ended. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback, until the release below. The copy shares the event's server handle, which must
 * outlive its use. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryServerEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryServerEvent **dest,
    TessaryServerEvent *source);

/* Releases a copy with its server and RIP information. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerEvent *ev);

/* The status messages that stand now, in the server's order. Set *status to NULL first: even result 0 may bring none. */
ZORP_REMOTE TessaryResult SERVER_getCurrentStatusEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryServerStatusEvent **status,
    ZORP_TICKET);

/* Releases the summary with its whole list of messages. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusEvent *status);

/* Copies one message, not those behind it: the copy's next is NULL. Release it with the operation below. After a
 * disconnect, pass a NULL server handle. */
ZORP_COPY ZORP_ONE_NODE TessaryResult SERVER_duplicateTessaryServerStatusInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfo **dest,
    TessaryServerStatusInfo *src);

/* Releases this message and all behind it; one before it still points to it. After a disconnect, pass a NULL server
 * handle. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfo *info);

/* New status messages. These two run and end as SERVER_getEvents and SERVER_getEventsEx do, late calls of the second one's
 * callback included, but fetch nothing. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStatusEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerStatusInfoEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStatusEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryServerStatusInfoEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback, until the release below. The copy shares the event's server handle, which must
 * outlive its use. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryServerStatusInfoEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfoEvent **dest,
    TessaryServerStatusInfoEvent *src);

/* Releases a copy with its message. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryServerStatusInfoEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryServerStatusInfoEvent *info);

/* How much storage the jobs take. The library adds up their "size" by their "status", under these keys and in this order:
 *   "completed"  done printing
 *   "active"     spooling, waiting to rip, ripping, waiting to print, printing
 *   "held"       done spooling, done ripping, printing suspended, freeform master
 *   "archived"   archived
 *   "scanned"    scanning, done scanning
 *   "unknown"    any other status, or none
 *
 * First it lists all jobs: the ticket counts them, and its percentage climbs to 98. At 99 comes the first report, also after
 * a cancel, and also if the listing broke off. Then one follows whenever a job is deleted or changes its size or its
 * category, even if the totals stay the same. What changes while the connection is lost is missed; subscribe anew then. If it
 * is lost before the first report and re-establishes itself, even a cancel waits for that, within the handle's timeout.
 *
 * It runs until its ticket is cancelled; without one it never returns. It ends earlier, with the reason, only when it can't
 * follow the jobs. The callback may be NULL. It runs on threads of the library, never twice at once, and the record is only
 * lent to it. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult SERVER_getStorageInfoEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryStorageInfoEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback, until the release below. The copy shares the event's server handle, which must
 * outlive its use. */
ZORP_COPY TessaryResult SERVER_duplicateTessaryStorageInfoEvent(
    ZORP_INOUT TessaryStorageInfoEvent **dest,
    TessaryStorageInfoEvent *source);

/* Releases a copy with its list. */
ZORP_RELEASE TessaryResult SERVER_freeTessaryStorageInfoEvent(TessaryStorageInfoEvent *evt);

/* Date and time, as the server's clock shows them. What is valid is the server's matter: the numbers pass unchecked. An
 * output may be NULL, and stays as it is if the server leaves it out. */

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

/* With four digits: 2000 is added to a server's year below 70, and 1900 to any other. A reply without a usable year is
 * TESSARY_RESULT_PROTOCOL_ERROR. */
ZORP_CLIENT TessaryResult SERVER_getSystemDate_4DY(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *month,
    ZORP_OUT int32 *day,
    ZORP_OUT int32 *year,
    ZORP_TICKET);

/* TESSARY_RESULT_BAD_PARAM for a year outside 1970 to 2069. */
ZORP_CLIENT TessaryResult SERVER_setSystemDate_4DY(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 month,
    int32 day,
    int32 year,
    ZORP_TICKET);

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

/* Since 1970. A server that lacks this call is asked for its information instead: then the seconds are the low 32 bits of
 * its epoch_time, and the microseconds 0. A cancel doesn't cut either call short. */
ZORP_CLIENT TessaryResult SERVER_getTimeOfDay(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT uint32 *tv_sec,
    ZORP_OUT uint32 *tv_usec,
    ZORP_TICKET);

/* Locale: the print server's own, from variant 2 on also its operating system's, and in variant 4 the regional formats.
 * Texts and values pass unchecked, and a text may be NULL either way. No variant falls back to an older one. Set the outputs
 * to NULL first, and release each text with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getSystemLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **server_locale,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *server_locale,
    ZORP_TICKET);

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

/* The server may restart over this. So it is never sent twice, whatever restart says: after
 * TESSARY_RESULT_CONNECTION_FAILED the locales may have been set or not. */
ZORP_REMOTE ZORP_ONCE TessaryResult SERVER_setSystemLocale3(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *quarn_locale,
    const char *os_locale,
    int32 restart,
    ZORP_TICKET);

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

/* The choices for os_locale. An entry may be NULL. Release the list with freeStringList. */
ZORP_REMOTE TessaryResult SERVER_getOSLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, os_locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

/* Time zones, by the server's names or by those of Java. Names are compared exactly, and those that you get are released
 * with tessary_free. Offsets count minutes west of UTC: 300 is UTC-05:00.
 *
 * The operations marked ZORP_CLIENT read the server's list of zones each time, and write their outputs only on success. Their
 * outputs for numbers and flags may be NULL. They answer
 *   TESSARY_RESULT_BAD_PARAM       a name, or the place for one, is NULL
 *   TESSARY_RESULT_ITEM_NOT_FOUND  the server's list is empty
 *   TESSARY_RESULT_KEY_NOT_FOUND   the name isn't in that list, or is no Java id that the library knows */

/* The current zone and its daylight-saving setting. */
ZORP_REMOTE TessaryResult SERVER_getSystemTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **tag,
    ZORP_OUT int32 *dst,
    ZORP_TICKET);

/* The current zone, if it is listed. uses_dst is the list's option for it, not the server's setting. */
ZORP_CLIENT TessaryResult SERVER_getSystemTimezoneEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **zone_name,
    ZORP_OUT int32 *uses_dst,
    ZORP_TICKET);

/* dst_option is 1 for a zone that has daylight-saving time. A name may be NULL. Release the names with freeStringList, the
 * other two arrays with tessary_free. */
ZORP_REMOTE TessaryResult SERVER_getSystemTimezoneList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, tags, num_zones),
    ZORP_NEW_ARRAY(boolean, dst_option, num_zones),
    ZORP_NEW_ARRAY(int32, offsets, num_zones),
    ZORP_OUT int32 *num_zones,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SERVER_setSystemTimezone(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *tag,
    int32 dst,
    ZORP_TICKET);

/* Sets a listed zone with the daylight-saving setting 0, even one that has daylight-saving time, and with 1 only if that
 * fails. uses_dst is the list's option, whichever was accepted. To choose the setting, use SERVER_setSystemTimezone. */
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

/* The interface's version, the library's and the server's. */
ZORP_VERSION(1, 34) void SERVER_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

/* Reports no failure: without an answer both numbers stay as they were. */
ZORP_REMOTE void SERVER_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
