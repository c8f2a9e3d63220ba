// Whether the server is asleep, and whether it is at work.
#include "api/jobs/single_job.h"
#include "api/shared/attributes.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "services/call.h"

using namespace zorp10;

namespace {

constexpr int32 most_jobs = 4; // of one query; a single one would tell

// Sets found when a job answers the question with yes.
TessaryResult look_for_jobs(TessarySessionHandle *jobs, const char *question, bool &found)
{
    const AttributeList selection = ListBuilder().add(question, "yes").finish({.locked = false, .nested = true});
    char buffers[most_jobs][job_id_size];
    char *ids[most_jobs];
    std::ranges::copy(buffers, ids);

    int32 count = most_jobs;
    OwnedArray<TessaryAttributes *, freeTessaryAttributes> lists(&count);
    const TessaryResult result =
        JOBM_getJobListWithSelectedAttributes(jobs, 0, 0, ids, selection.get(), lists.out(), &count, nullptr);
    if (!failed(result) && count > 0) found = true;
    return result;
}

} // namespace

TessaryResult trpc_blocking_SERVER_checkSleepState(TessaryServerHandle *server_handle, boolean *isAsleep)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!isAsleep) return TESSARY_RESULT_BAD_PARAM;
    *isAsleep = check_monitor_host_status(read(server_handle->uid)) != 0;
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_SERVER_isIdle(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    Session jobs(server_handle, JOBM_openSession, JOBM_closeSession);
    if (failed(jobs.result())) return jobs.result();

    bool busy = false;
    for (const char *const question : {"is spooling?", "is ripping?", "is printing?"})
        if (const TessaryResult result = look_for_jobs(jobs, question, busy); failed(result)) return result;
    return first_failure(jobs.close(), busy ? TESSARY_RESULT_BUSY : TESSARY_RESULT_OK);
}
