// Finds the entries of one job. The server can't do that, so the whole log passes through here, a portion at a time.
#include <vector>

#include "api/accounting/log_entries.h"
#include "api/shared/attributes.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr int32 portion_size = 1000;
constexpr int32 last_offset = std::numeric_limits<int32>::max() - portion_size; // that another can follow

// Not repeated by itself: after a lost connection the offsets may have moved, and the whole search starts again.
TessaryResult read_portion(TessarySessionHandle *session, int32 offset, LogEntries &portion)
{
    const TessaryResult result =
        ask(trpc_blocking_ACCT_getJobLogPortion, session, portion.out(), portion.count_out(), offset, portion_size);
    return with_output(result, portion.is_whole());
}

// Equal lists have equal digests, and others hardly ever.
void digest(const TessaryAttributes *list, std::size_t &sum)
{
    for (const Attribute entry : Entries(list)) {
        for (const char *const text : {entry.key, entry.value}) sum = sum * 31 + std::hash<std::string_view>()(text ? text : "");
        digest(entry.nested, sum);
    }
}

// A server that ignores the offset gives the same full portion for hours, and no cancel stops a search.
class Repetitions {
public:
    void note(const LogEntries &portion)
    {
        std::size_t sum = 0;
        for (const TessaryAttributes *const entry : portion) digest(entry, sum);
        in_a_row_ = std::exchange(last_, sum) == sum ? in_a_row_ + 1 : 1;
    }
    bool raise_doubt() const { return in_a_row_ == 100; }

private:
    std::size_t last_ = 0;
    int32 in_a_row_ = 0;
};

// A log of equal entries looks the same, but has an end. Its length is no help, since a server may count something else there.
TessaryResult check_log_has_an_end(TessarySessionHandle *session)
{
    LogEntries portion;
    const TessaryResult result = read_portion(session, last_offset, portion);
    if (failed(result)) return failure_if_unknown(result);
    return portion.count() == portion_size ? TESSARY_RESULT_PROTOCOL_ERROR : TESSARY_RESULT_OK;
}

TessaryResult collect_matches(TessarySessionHandle *session, const char *job, std::vector<LogEntry> &matches)
{
    Repetitions repetitions;
    for (int32 offset = 0;; offset += portion_size) {
        if (repetitions.raise_doubt())
            if (const TessaryResult result = check_log_has_an_end(session); failed(result)) return result;

        LogEntries portion;
        const TessaryResult result = read_portion(session, offset, portion);
        repetitions.note(portion);
        for (TessaryAttributes *&entry : portion)
            if (are_equal(value_of(entry, "ID"), job)) matches.push_back(take_entry(entry));

        if (result == TESSARY_RESULT_OFFSET_OUT_OF_RANGE) // the log is empty, or has ended with the last portion
            return offset == 0 ? TESSARY_RESULT_ITEM_NOT_FOUND : TESSARY_RESULT_OK;
        if (failed(result) || portion.count() != portion_size) return result;
        if (offset > last_offset) return TESSARY_RESULT_OFFSET_OUT_OF_RANGE;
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
