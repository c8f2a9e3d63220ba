// Claiming jobs for a container against other clients.
#include "api/containers/steps.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "services/call.h"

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

// Tries every job, unless the connection stays lost: a roll-back would wait for it with each. A refusal doesn't count, since the
// job may have been deleted.
TessaryResult release(TessarySessionHandle *session, std::span<char *const> jobs)
{
    TessaryResult result = TESSARY_RESULT_OK;
    for (const char *const job : jobs) {
        const TessaryResult cleared = failure_if_unknown(JOBM_clearLockFlag(session, job, group_flag, nullptr));
        result = first_failure(result, cleared);
        if (failed(cleared) && state_of(session->server_handle) == TESSARY_RESULT_CONNECTION_FAILED) break;
    }
    return result;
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
    if (failed(result)) // or the next claim would meet them
        roll_back(session, JOBM_openSession, JOBM_closeSession,
                  [&](TessarySessionHandle *open) { return release(open, flagged); });
    return result;
}

TessaryResult trpc_blocking_JOBM_unlockContainerGroup(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                      TessaryNBTicket *)
{
    if (!all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;
    forbid_repetition(); // it would clear the flags that another client has set meanwhile
    return release(session, elements(child_job_ids, n_jobs));
}
