// Taking a job back from the press and ripping it again, for which servers have no call.
#include <thread>

#include "api/job_actions/list_of_one.h"
#include "api/shared/attributes.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"
#include "services/call_terms.h"

using namespace zorp10;

namespace {

constexpr int64 polls_a_second = 10;
constexpr auto between_polls = std::chrono::milliseconds(1000 / polls_a_second);

AttributeList release_settings(bool queued)
{
    ListBuilder settings;
    settings.add("job release state", "production").add("queued for printing?", queued ? "yes" : "no");
    return ListBuilder().add("post rip settings", nullptr, false, settings.finish()).finish();
}

// The job may not be at the press, or have no raster, so a refusal doesn't count.
TessaryResult recall(TessarySessionHandle *session, const char *job_id)
{
    for (const TessaryJobAction action : {TESSARY_JOBACTION_PRESS_RECALL, TESSARY_JOBACTION_REMOVE_RASTER}) {
        const TessaryResult result = trpc_blocking_JOBM_performActionForSingleJob(session, action, job_id, nullptr);
        if (is_unknown(result)) return result;
    }
    return TESSARY_RESULT_OK;
}

// The limit counts polls, so a slow server gets more time. One that has stopped answering doesn't get it for every poll, and one
// that has lost the session will never tell.
TessaryResult wait_until_spooled(TessarySessionHandle *session, const char *job_id, int32 seconds, TessaryNBTicket *caller)
{
    for (int64 poll = 0; poll / polls_a_second <= seconds; ++poll) {
        Text status;
        const TessaryResult read = trpc_blocking_JOBM_getJobAttribute(session, job_id, "status", status.out(), nullptr);
        if (nb_is_canceled(caller)) return TESSARY_RESULT_CANCELED;
        if (read == TESSARY_RESULT_TIMEOUT || read == TESSARY_RESULT_INVALID_HANDLE) return read;
        if (are_equal(status.get(), "done spooling")) return TESSARY_RESULT_OK;
        std::this_thread::sleep_for(between_polls);
    }
    return TESSARY_RESULT_TIMEOUT;
}

} // namespace

TessaryResult trpc_blocking_JOBM_recallAndRerip(TessarySessionHandle *session, const char *job_id, boolean release,
                                                boolean queued, TessaryNBTicket *nbticket)
{
    if (!session || !session->server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const int32 seconds = patience_of(session->server_handle);
    const AttributeList settings = release ? release_settings(queued) : nullptr;

    if (const TessaryResult result = recall(session, job_id); failed(result)) return result;
    if (const TessaryResult result = wait_until_spooled(session, job_id, seconds, nbticket); failed(result)) return result;

    const TessaryResult released =
        settings ? trpc_blocking_JOBM_setJobAttributes(session, job_id, settings.get(), nullptr) : TESSARY_RESULT_OK;
    if (is_unknown(released)) return released;
    const TessaryResult ripped = trpc_blocking_JOBM_performAction(session, ListOfOne(job_id), 1, TESSARY_JOBACTION_RIP, nullptr);
    return first_failure(ripped, released);
}
