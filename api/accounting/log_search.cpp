// Finds the entries of one job. The server can't do that, so the whole log passes through here, a portion at a time.
#include <vector>

#include "api/accounting/log_entries.h"
#include "api/shared/attributes.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr int32 portion_size = 1000;

// Not repeated by itself: after a lost connection the offsets may have moved, and the whole search starts again.
TessaryResult read_portion(TessarySessionHandle *session, int32 offset, LogEntries &portion)
{
    *portion.count_out() = -1; // so that silence can't pass for the end of the log
    const TessaryResult result =
        trpc_blocking_ACCT_getJobLogPortion(session, portion.out(), portion.count_out(), offset, portion_size, nullptr);
    return with_output(result, portion.is_whole());
}

// A server that ignores the offset gives full portions for hours, and no cancel stops a search. So a long one looks at the log's
// length now and then.
bool is_beyond_the_log(TessarySessionHandle *session, int32 offset)
{
    if (offset == 0 || offset % (100 * portion_size) != 0) return false;
    int32 length = offset;
    return !failed(trpc_blocking_ACCT_getJobLogLength(session, &length, nullptr)) && length < offset;
}

TessaryResult collect_matches(TessarySessionHandle *session, const char *job, std::vector<LogEntry> &matches)
{
    for (int32 offset = 0;; offset += portion_size) {
        const bool should_end = is_beyond_the_log(session, offset);
        LogEntries portion;
        const TessaryResult result = read_portion(session, offset, portion);
        for (TessaryAttributes *&entry : portion)
            if (are_equal(value_of(entry, "ID"), job)) matches.push_back(take_entry(entry));

        if (result == TESSARY_RESULT_OFFSET_OUT_OF_RANGE) // the log is empty, or has ended with the last portion
            return offset == 0 ? TESSARY_RESULT_ITEM_NOT_FOUND : TESSARY_RESULT_OK;
        if (failed(result) || portion.count() != portion_size) return result;
        if (should_end) return TESSARY_RESULT_PROTOCOL_ERROR;
        if (offset > std::numeric_limits<int32>::max() - portion_size) return TESSARY_RESULT_OFFSET_OUT_OF_RANGE;
    }
}

// A success has at least one match.
TessaryResult search(TessarySessionHandle *session, const char *job, std::vector<LogEntry> &matches)
{
    if (!job) return TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const TessaryResult result = collect_matches(session, job, matches);
    return failed(result) || !matches.empty() ? result : TESSARY_RESULT_ITEM_NOT_FOUND;
}

} // namespace

TessaryResult trpc_blocking_ACCT_searchLogByJobID(TessarySessionHandle *handle, const char *JobID,
                                                  TessaryAttributes ***jobLogEntries, int32 *num_entries, TessaryNBTicket *)
{
    if (!JobID || !jobLogEntries || !num_entries) return TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    clear(jobLogEntries, num_entries);

    std::vector<LogEntry> matches;
    if (const TessaryResult result = search(handle, JobID, matches); failed(result)) return result;

    LogEntries::of(matches).hand_to(jobLogEntries, num_entries);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_ACCT_getLatestLogEntryWithSelectedID(TessarySessionHandle *handle, const char *JobID,
                                                                 TessaryAttributes **foundEntry, TessaryNBTicket *)
{
    if (!foundEntry) return TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    clear(foundEntry);

    std::vector<LogEntry> matches;
    const TessaryResult result = search(handle, JobID, matches);
    if (!failed(result)) matches.back().hand_to(foundEntry);
    return result;
}
