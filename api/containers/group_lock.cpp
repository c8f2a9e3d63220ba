// Claiming jobs for a container against other clients.
#include "api/containers/steps.h"
#include "api/shared/results.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::containers;

namespace {

constexpr char group_flag[] = "container";

// A job that is in another container is taken, although it has no flag.
TessaryResult check_free(TessarySessionHandle *session, const char *job, const char *own_container)
{
    Text container;
    const TessaryResult read = JOBM_getJobAttribute(session, job, child_key, container.out(), nullptr);
    if (!is_conclusive(read)) return read;
    const bool is_free = is_blank(container.get()) || are_equal(container.get(), own_container);
    return is_free ? TESSARY_RESULT_OK : TESSARY_RESULT_BUSY;
}

// Another attempt can't help a missing job, so that is told before all else.
TessaryResult weightier(TessaryResult earlier, TessaryResult later)
{
    for (const TessaryResult weighty : {TESSARY_RESULT_ITEM_NOT_FOUND, TESSARY_RESULT_BUSY})
        if (earlier == weighty || later == weighty) return weighty;
    return first_failure(earlier, later);
}

void release(TessarySessionHandle *session, std::span<char *const> jobs)
{
    for (const char *const job : jobs) JOBM_clearLockFlag(session, job, group_flag, nullptr);
}

} // namespace

TessaryResult trpc_blocking_JOBM_lockContainerGroup(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                    const char *existing_container, TessaryNBTicket *)
{
    if (!all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;
    forbid_repetition(); // it would meet its own flags
    const std::span group = elements(child_job_ids, n_jobs);

    std::vector<char *> flagged; // by this call: the flags of the others aren't ours to clear
    flagged.reserve(group.size());
    TessaryResult result = TESSARY_RESULT_OK;
    for (char *const job : group) {
        const TessaryResult set = JOBM_testAndSetLockFlag(session, job, group_flag, nullptr);
        if (!failed(set)) flagged.push_back(job);
        result = weightier(result, failed(set) ? set : check_free(session, job, existing_container));
    }
    if (failed(result)) release(session, flagged);
    return result;
}

TessaryResult trpc_blocking_JOBM_unlockContainerGroup(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                      TessaryNBTicket *)
{
    if (!all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;
    release(session, elements(child_job_ids, n_jobs));
    return TESSARY_RESULT_OK;
}
