/* Accounting: the server's log of the jobs that it has handled. The usual course:
 *
 *     ACCT_openSession             on a connected handle
 *     ACCT_getJobLogPortion ...    from offset 0 until a portion comes short or out of range; or search, trim or follow
 *     ACCT_closeSession
 *
 * An entry is an attribute list whose "ID" names its job. A job may have several entries, and new ones go to the log's end.
 * An offset or skip counts entries from the first one that is still there, from 0, so it moves when old entries go; an
 * index is an entry's own number, which it keeps. Positions, counts and limits go to the server unchecked.
 *
 * Sections: sessions, reading the log, the entries of one job, page counters, trimming the log, events, versions. */
#ifndef ZORP10_ACCT_H
#define ZORP10_ACCT_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryAccountingEvent TessaryAccountingEvent;
typedef struct TessaryExtendedAccountingEvent TessaryExtendedAccountingEvent;

/* What has happened to the log. ROLLED: it has rolled over, so offsets that you have kept may no longer hold. */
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

/* --- Sessions. */

/* Logs in as the connection's user. While the connection stands a cancel doesn't stop it: after -103 the session may be open. */
ZORP_CLIENT TessaryResult ACCT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ACCT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Reading the log. Release each entry with freeTessaryAttributes, then the array with tessary_free. Always give a place
 * for the count: without one you get the array all the same, and can't tell its length. */

/* The whole log in one reply, however long it is. While the connection stands a cancel waits for that reply, so the entries are
 * yours also after -103. */
ZORP_CLIENT TessaryResult ACCT_getJobLog(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

/* How many entries the log holds, and the index of the oldest. */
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

/* The same from an index, although the parameter is called offset. */
ZORP_REMOTE TessaryResult ACCT_getJobLogWithSelectedAttributesEx(
    TessarySessionHandle *handle,
    uint64 offset,
    int32 max,
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

/* --- The entries of one job. */

/* All entries whose first "ID" is exactly this text, in the order of the log; release them like those of a read. It reads
 * the whole log, 1000 entries at a time, and doesn't notice entries that come or go meanwhile. After a lost connection it
 * starts again. A cancel doesn't stop it, and what it has found is yours also after -103.
 *
 *     TESSARY_RESULT_ITEM_NOT_FOUND              there is no such entry
 *     TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL   the text or an output is NULL; the outputs stay as they are
 *     TESSARY_RESULT_PROTOCOL_ERROR              a portion didn't come, although the server reported no failure, or the
 *                                                server gives the same portion for every offset
 *     TESSARY_RESULT_OFFSET_OUT_OF_RANGE         the log is longer than an offset can count
 *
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

/* --- Page counters. */

/* Which counters a device has is up to the server. Release the list with freeTessaryAttributes. */
ZORP_REMOTE TessaryResult ACCT_getGlobalPageCounters(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_NEW TessaryAttributes **counter_data,
    ZORP_TICKET);

/* --- Trimming the log. */

/* How long the log may get, in the server's unit. A negative limit gives TESSARY_RESULT_BAD_LIMIT. Applying it has the
 * server trim the log now. */
ZORP_REMOTE TessaryResult ACCT_getLimit(TessarySessionHandle *handle, ZORP_OUT int32 *limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_setLimit(TessarySessionHandle *handle, int32 limit, ZORP_TICKET);
ZORP_REMOTE TessaryResult ACCT_applyLimit(TessarySessionHandle *handle, ZORP_TICKET);

/* These two are never sent twice, since that would delete more. After -9 or -103 the server may have done it or not: look
 * at the log before you try again. */
ZORP_REMOTE ZORP_ONCE TessaryResult ACCT_deleteLastJobs(TessarySessionHandle *handle, int32 num_jobs, ZORP_TICKET);
ZORP_REMOTE ZORP_ONCE TessaryResult ACCT_clearJobLog(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Events. */

/* Follows the log until the ticket is cancelled, which ends it with -103. Without a ticket it is -1. The ticket's count is
 * 1 once it listens, and grows by 1 with each event, also when the callback is NULL. An event that comes earlier is
 * delivered at once and counted then.
 *
 * Each new entry is read in the session before it is delivered, so keep the session open, and its handle in place, until
 * the ticket has ended. An entry that can't be read is passed over without a word, and a subscription that the server has
 * refused only shows in that no events come. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ACCT_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAccountingEvent *),
    ZORP_REQUIRED ZORP_TICKET);

/* The same, and hands local_state to the callback. */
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

/* A duplicate keeps an event beyond its callback, until the matching release. It owns its entry and a server handle, which
 * is good for calls until then; see "Kept events" in common.h. Better pass NULL as the first argument: a duplicate refuses a
 * handle whose connection is down. The releases take one in any state. */
ZORP_COPY TessaryResult ACCT_duplicateTessaryAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryAccountingEvent **dest,
    TessaryAccountingEvent *source);

ZORP_RELEASE ZORP_UNCHECKED TessaryResult ACCT_freeTessaryAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAccountingEvent *ev);

ZORP_COPY TessaryResult ACCT_duplicateTessaryExtendedAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryExtendedAccountingEvent **dest,
    TessaryExtendedAccountingEvent *source);

ZORP_RELEASE ZORP_UNCHECKED TessaryResult ACCT_freeTessaryExtendedAccountingEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryExtendedAccountingEvent *ev);

/* --- Versions: the library's and the server's. */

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
