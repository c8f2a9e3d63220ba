/* Accounting: the server's log of the jobs that it has handled. Open a session, then read the log, search it, trim it or
 * follow it as it grows, and close the session.
 *
 * An entry is an attribute list whose "ID" names its job; a job may have several entries, and later ones stand further
 * back. An offset or skip counts entries from the first one that is still there, from 0, so it moves when old entries
 * go; an index is an entry's own number, which it keeps. Positions, counts and limits go to the server unchecked. */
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

/* The log has changed. The record and all in it are only lent to the callback; duplicate it to keep it. A new entry comes
 * as new_record, with its offset (not its index) as record_idx; for the other types these are NULL and 0. */
struct TessaryAccountingEvent {
    enum TessaryAccountingEventType event_type;
    TessaryAttributes *new_record;
    int32 record_idx;
    TessaryServerHandle *server_handle;
};

/* The same with the offset as record_offset. record_index is the index that the server sent with a new entry or with
 * rolling over, and 0 when it sent none. */
struct TessaryExtendedAccountingEvent {
    enum TessaryAccountingEventType event_type;
    TessaryAttributes *new_record;
    int32 record_offset;
    uint64 record_index;
    TessaryServerHandle *server_handle;
};

/* Logs in with the server handle's user name and password. A cancel doesn't stop it: after TESSARY_RESULT_CANCELED the
 * handle may hold an open session. Closing leaves the handle's fields as they are. */
ZORP_CLIENT TessaryResult ACCT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Reading the log. Release each entry with freeTessaryAttributes, then the array with tessary_free; without a place for
 * the count you get the array all the same, and can't tell its length. The outputs are written only by the server's
 * reply, but then whatever its result: set them to NULL and 0 first, and release what they hold after a failure too.
 *
 * This one brings the whole log in one reply, however long it is. A cancel waits for that reply, so the entries are yours
 * also after TESSARY_RESULT_CANCELED. */
ZORP_CLIENT TessaryResult ACCT_getJobLog(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_getJobLogLength(TessarySessionHandle *handle, ZORP_OUT int32 *length, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_getFirstIndex(TessarySessionHandle *handle, ZORP_OUT uint64 *index, ZORP_TICKET);

/* At most max_jobs entries from an offset, or with Ex from an index; fewer at the log's end. An offset outside the log
 * gives TESSARY_RESULT_OFFSET_OUT_OF_RANGE, and so may offset 0 of an empty one. */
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

/* A portion whose entries the server reduces to the keys of selected_attributes. That list stays yours, and may be NULL. */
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

/* All entries whose first "ID" is exactly this text, in the order of the log; release them like those of a read. It reads
 * the whole log, 1000 entries at a time, and doesn't notice entries that come or go meanwhile. After a lost connection it
 * starts again. A cancel doesn't stop it, and what it has found is yours also after TESSARY_RESULT_CANCELED.
 *   TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL   the text or an output is NULL; the outputs stay as they are
 *   TESSARY_RESULT_ITEM_NOT_FOUND              there is no such entry
 *   TESSARY_RESULT_PROTOCOL_ERROR              a portion didn't come, although the server reported no failure
 *   TESSARY_RESULT_OFFSET_OUT_OF_RANGE         the log is longer than an offset can count
 * A search that fails on its way leaves NULL and 0. */
ZORP_CLIENT TessaryResult ACCT_searchLogByJobID(
    TessarySessionHandle *handle,
    const char *JobID,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLogEntries, num_entries),
    ZORP_OUT int32 *num_entries,
    ZORP_TICKET);

/* The last entry that this search finds, at the same cost and with the same results. Release it with
 * freeTessaryAttributes. */
ZORP_CLIENT TessaryResult ACCT_getLatestLogEntryWithSelectedID(
    TessarySessionHandle *handle,
    const char *JobID,
    ZORP_NEW TessaryAttributes **foundEntry,
    ZORP_TICKET);

/* Which counters a device has is up to the server. Release the list with freeTessaryAttributes. */
ZORP_REMOTE TessaryResult ACCT_getGlobalPageCounters(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_NEW TessaryAttributes **counter_data,
    ZORP_TICKET);

/* How long the log may get. A negative limit gives TESSARY_RESULT_BAD_LIMIT. Applying it has the server trim the log now. */
ZORP_REMOTE TessaryResult ACCT_getLimit(TessarySessionHandle *handle, ZORP_OUT int32 *limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_setLimit(TessarySessionHandle *handle, int32 limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_applyLimit(TessarySessionHandle *handle, ZORP_TICKET);

/* These two are never sent twice, since that would delete more. After TESSARY_RESULT_CONNECTION_FAILED or
 * TESSARY_RESULT_CANCELED the server may have done it or not: look at the log before you try again. */
ZORP_REMOTE ZORP_ONCE TessaryResult ACCT_deleteLastJobs(TessarySessionHandle *handle, int32 num_jobs, ZORP_TICKET);
ZORP_REMOTE ZORP_ONCE TessaryResult ACCT_clearJobLog(TessarySessionHandle *handle, ZORP_TICKET);

/* Follows the log until the ticket is cancelled, which ends it with TESSARY_RESULT_CANCELED; without a ticket it is
 * TESSARY_RESULT_BAD_PARAM. The ticket's count becomes 1 once it listens, and grows by 1 with each event, also when the
 * callback is NULL. The callback runs on the connection's event thread.
 *
 * Each new entry is read over this session before it is delivered, so keep the session open and its handle in place. An
 * entry that can't be read is passed over without a word, and a server that refuses the subscription only shows in that
 * no events come. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAccountingEvent *),
    ZORP_REQUIRED ZORP_TICKET);

/* The same, with a state for the callback. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAccountingEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* The same, with indexes, and with new entries reduced to the keys of attrs. Only NULL brings them whole: an empty list is
 * a selection too. The list has been copied once the subscription listens. */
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
