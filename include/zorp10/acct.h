/* Accounting: the server's log of the jobs that it has handled. An offset or skip counts entries from the first one
 * that is still there; an index is an entry's own number, which it keeps. */
#ifndef ZORP10_ACCT_H
#define ZORP10_ACCT_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryAccountingEvent TessaryAccountingEvent;
typedef struct TessaryExtendedAccountingEvent TessaryExtendedAccountingEvent;

enum TessaryAccountingEventType ZORP_INT32_ENUM {
    TESSARY_ACCTEVENTTYPE_NEW_ENTRY = 0,
    TESSARY_ACCTEVENTTYPE_JOBLOG_CLEARED = 1,
    TESSARY_ACCTEVENTTYPE_JOBLOG_ROLLED = 2
};
ZORP_LOOKUPS(TessaryAccountingEventType);

/* The log has changed. The record is only lent to the callback; duplicate it to keep it. */
struct TessaryAccountingEvent {
    enum TessaryAccountingEventType event_type;
    TessaryAttributes *new_record;
    int32 record_idx;
    TessaryServerHandle *server_handle;
};

struct TessaryExtendedAccountingEvent {
    enum TessaryAccountingEventType event_type;
    TessaryAttributes *new_record;
    int32 record_offset;
    uint64 record_index;
    TessaryServerHandle *server_handle;
};

/* Sessions. */
ZORP_CLIENT TessaryResult ACCT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Read the log. Release each entry with freeTessaryAttributes, then the array with tessary_free. */
ZORP_CLIENT TessaryResult ACCT_getJobLog(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getJobLogLength(TessarySessionHandle *handle, ZORP_OUT int32 *length, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_getFirstIndex(TessarySessionHandle *handle, ZORP_OUT uint64 *index, ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getJobLogPortion(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
    ZORP_OUT int32 *num_jobs,
    int32 offset,
    int32 max_jobs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getJobLogPortionEx(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
    ZORP_OUT int32 *num_jobs,
    uint64 index,
    int32 max_jobs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getJobLogWithSelectedAttributes(
    TessarySessionHandle *handle,
    int32 skip,
    int32 max,
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

/* offset is an index here. */
ZORP_REMOTE TessaryResult ACCT_getJobLogWithSelectedAttributesEx(
    TessarySessionHandle *handle,
    uint64 offset,
    int32 max,
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult ACCT_searchLogByJobID(
    TessarySessionHandle *handle,
    const char *JobID,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLogEntries, num_entries),
    ZORP_OUT int32 *num_entries,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult ACCT_getLatestLogEntryWithSelectedID(
    TessarySessionHandle *handle,
    const char *JobID,
    ZORP_NEW TessaryAttributes **foundEntry,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getGlobalPageCounters(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_NEW TessaryAttributes **counter_data,
    ZORP_TICKET);

/* How long the log may get. */
ZORP_REMOTE TessaryResult ACCT_getLimit(TessarySessionHandle *handle, ZORP_OUT int32 *limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_setLimit(TessarySessionHandle *handle, int32 limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_applyLimit(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_deleteLastJobs(TessarySessionHandle *handle, int32 num_jobs, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_clearJobLog(TessarySessionHandle *handle, ZORP_TICKET);

/* Events, until the ticket is cancelled. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAccountingEvent *),
    ZORP_REQUIRED ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAccountingEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEventsWithSelectedAttributes(
    TessarySessionHandle *handle,
    void (*callback)(TessaryExtendedAccountingEvent *, void *),
    void * local_state,
    TessaryAttributes *attrs,
    ZORP_REQUIRED ZORP_TICKET);

/* Keeps an event beyond its callback, until the release below. The copy owns a copy of the server handle, good for
 * calls as long as the connection lasts. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult ACCT_duplicateTessaryAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryAccountingEvent **dest,
    TessaryAccountingEvent *source);

/* Releases a copy with its entry and its own server handle. Takes a server handle in any state, or NULL. */
ZORP_RELEASE ZORP_UNCHECKED TessaryResult ACCT_freeTessaryAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAccountingEvent *ev);

/* Keeps an event beyond its callback, until the release below. The copy owns a copy of the server handle, good for
 * calls as long as the connection lasts. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult ACCT_duplicateTessaryExtendedAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryExtendedAccountingEvent **dest,
    TessaryExtendedAccountingEvent *source);

/* Releases a copy with its entry and its own server handle. Takes a server handle in any state, or NULL. */
ZORP_RELEASE ZORP_UNCHECKED TessaryResult ACCT_freeTessaryExtendedAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryExtendedAccountingEvent *ev);

/* The interface's version, the library's and the server's. */
ZORP_VERSION(1, 6) void ACCT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void ACCT_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
