// Claiming jobs for a container against other clients.
#include "api/containers/steps.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "api/shared/two_waits.h"
#include "services/call_terms.h"

using namespace zorp10;
using namespace zorp10::containers;

namespace {

constexpr char group_flag[] = "container";

// A job that is in another container is taken, although it has no flag.
TessaryResult check_free(TessarySessionHandle *session, const char *job, const char *own_container)
{
    const auto [read, container] = job_value(session, job, child_key);
    if (failed(read)) return failure_unless_none(read);
    const bool is_free = is_blank(container.get()) || are_equal(container.get(), own_container);
    return is_free ? TESSARY_RESULT_OK : TESSARY_RESULT_BUSY;
}

// Another attempt can't help a missing job, so that is told before all other refusals.
TessaryResult weightier(TessaryResult earlier, TessaryResult later)
{
    for (const TessaryResult weighty : {TESSARY_RESULT_ITEM_NOT_FOUND, TESSARY_RESULT_BUSY})
        if (earlier == weighty || later == weighty) return weighty;
    return first_failure(earlier, later);
}

// A refusal doesn't count, since the job may have been deleted.
TessaryResult clear_flag(TessarySessionHandle *session, const char *job)
{
    return failure_if_unknown(JOBM_clearLockFlag(session, job, group_flag, nullptr));
}

// The frame repeats no clear that may have reached the server. This one is made again, since no other call would clear the flag.
// TESSARY_RESULT_INVALID_HANDLE: the second reply was lost, too, and perhaps the session.
TessaryResult clear_own_flag(TessarySessionHandle *session, const char *job)
{
    for (int attempt = 0; attempt < 2; ++attempt) {
        const BodyRun run{TicketId()}; // learns whether this very clear goes out
        const TessaryResult cleared = clear_flag(session, job);
        // A clear that didn't go out has waited for the connection in vain.
        if (cleared != TESSARY_RESULT_CONNECTION_FAILED || !run.went_out()) return cleared;
    }
    return TESSARY_RESULT_INVALID_HANDLE;
}

// Clears the flags of a claim that has failed, or the next one would meet them. A failure: some may be left.
TessaryResult take_back(TessarySessionHandle *session, std::span<char *const> flagged, TessaryResult cause)
{
    // A call may begin before the connection is known to be lost, and would then wait without an end where the handle has none.
    const CallTerms limited(session->server_handle, {.seconds = patience_of(session->server_handle)});
    TessaryResult result = TESSARY_RESULT_OK;
    const TessaryResult ended = roll_back(session, JOBM_openSession, JOBM_closeSession, [&](TessarySessionHandle *open) {
        TwoWaits waits(open->server_handle);
        waits.note(cause); // the claim may have waited already
        for (; !flagged.empty(); flagged = flagged.subspan(1)) {
            const TessaryResult cleared = waits.note(clear_own_flag(open, flagged.front()));
            if (cleared == TESSARY_RESULT_INVALID_HANDLE || cleared == TESSARY_RESULT_CONNECTION_FAILED) return cleared;
            result = first_failure(result, cleared);
        }
        return result;
    });
    // Another session may have been refused, which says nothing of the jobs.
    return failed(ended) && !is_unknown(ended) ? TESSARY_RESULT_INVALID_HANDLE : ended;
}

} // namespace

TessaryResult trpc_blocking_JOBM_lockContainerGroup(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                    const char *existing_container, TessaryNBTicket *)
{
    if (!all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;
    forbid_repetition(); // it would meet its own flags
    const std::span group = elements(child_job_ids, n_jobs);

    std::vector<char *> flagged; // surely by this call: any other flag may be another client's
    flagged.reserve(group.size());
    TessaryResult result = TESSARY_RESULT_OK;
    for (char *const job : group) {
        const TessaryResult set = JOBM_testAndSetLockFlag(session, job, group_flag, nullptr);
        if (!failed(set)) flagged.push_back(job);
        const TessaryResult claimed = failed(set) ? set : check_free(session, job, existing_container);
        // A refusal would tell the caller that no flag of this call is left.
        result = is_unknown(claimed) ? claimed : weightier(result, claimed);
        if (is_unknown(result)) break;
    }
    if (!failed(result)) return result;
    const TessaryResult taken_back = take_back(session, flagged, result);
    return is_unknown(result) ? result : first_failure(taken_back, result);
}

TessaryResult trpc_blocking_JOBM_unlockContainerGroup(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                      TessaryNBTicket *)
{
    if (!all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;
    forbid_repetition(); // it would clear the flags that another client has set meanwhile
    TwoWaits waits(session->server_handle);
    TessaryResult result = TESSARY_RESULT_OK;
    for (const char *const job : elements(child_job_ids, n_jobs))
        result = first_failure(result, waits.note(clear_flag(session, job)));
    return result;
}
