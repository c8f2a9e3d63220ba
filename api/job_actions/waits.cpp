// Actions whose outcome only the job events tell: which job an action has created, and when a RIP has ended.
#include <cstring>
#include <string>

#include "api/jobs/job_events.h"
#include "api/jobs/single_job.h"
#include "api/shared/attributes.h"
#include "api/shared/event_wait.h"
#include "api/shared/numbers.h"
#include "api/shared/outcome.h"
#include "services/frame.h"

using namespace zorp10;

namespace {

// A wait that shows every job event to examine(), until that ends it.
class JobWait : public EventWait {
public:
    JobWait(TessarySessionHandle *session, std::function<void(const TessaryJobEvent &, EventWait &)> examine)
        : EventWait(session->server_handle), session_(session), listener_{.needs_events = true}
    {
        listener_.take = [this, examine = std::move(examine)](const TessaryJobEvent &event) {
            if (event.JobID && !has_ended()) examine(event, *this);
        };
    }

    TessaryResult listen(TessaryNBTicket *caller)
    {
        const TessaryResult started = JOBM_getEventsEx(session_, false, JobListener::callback, &listener_, subscription_);
        return failed(started) ? started : until_listening(subscription_, caller);
    }

private:
    TessarySessionHandle *const session_;
    JobListener listener_;
    InnerTicket subscription_;
};

bool fits(const char *job_id) { return job_id && std::strlen(job_id) < job_id_size; }

// The job that is acted on, and what is known of the one that comes of it.
struct Jobs {
    TessarySessionHandle *session;
    const std::string given; // a copy, since the caller may pass one buffer for both
    std::string created{};

    // Not where the body may run again: it would look for the given ID in that buffer.
    TessaryResult finish(TessaryResult result, char *new_job_id) const
    {
        const bool may_run_again = result == TESSARY_RESULT_CONNECTION_FAILED && !request_went_out();
        if (new_job_id && !may_run_again) std::strcpy(new_job_id, created.c_str());
        return result;
    }
};

bool creates_job(TessaryServerHandle *server, TessaryJobAction action)
{
    if (action != TESSARY_JOBACTION_RIP && action != TESSARY_JOBACTION_PRINT_AND_HOLD)
        return action == TESSARY_JOBACTION_DUPLICATE;
    tshx *const record = tessary_get_tshx(server);
    return !record || read(record->rip_hold_new_job);
}

// On the event thread, where all other events of the connection wait meanwhile.
bool has_no_pages(const Jobs &jobs, EventWait &wait)
{
    TessaryServerHandle *const server = jobs.session->server_handle;
    const CallTerms limited(server, {.seconds = patience_of(server)});
    const CallTerms held = wait.hold_calls();
    const JobValue pages = job_value(jobs.session, jobs.given.c_str(), "num pages");
    if (is_unknown(pages.result)) wait.end_after(patience_of(server), pages.result); // if it has none, no new job will come
    return leading_number<int32>(pages.text.get()) == 0;
}

// The new job's ID, if the event tells it. Empty: it tells that there will be none.
std::optional<const char *> new_job_in(const TessaryJobEvent &event, const Jobs &jobs, EventWait &wait)
{
    for (const Attribute entry : Entries(event.attributes)) {
        if (!entry.key || !entry.value) continue;
        const std::string_view key = entry.key;
        const std::string_view value = entry.value;
        if (event.JobID == jobs.given) {
            if ((key == "pdl error" && !value.empty()) || (key == "has been canceled?" && value == "yes")) return "";
            const bool is_done = key == "status" && (value == "done ripping" || value == "done printing");
            if (is_done && has_no_pages(jobs, wait)) return event.JobID;
        }
        if ((key == "original job ID" || key == "parent job ID") && value == jobs.given) return event.JobID;
    }
    return std::nullopt;
}

void look_for_new_job(Jobs &jobs, const TessaryJobEvent &event, EventWait &wait)
{
    // A job may go before the one that takes its place is announced.
    if (event.event_type == TESSARY_JOBEVENTTYPE_DELETED && event.JobID == jobs.given)
        wait.end_after(patience_of(jobs.session->server_handle), TESSARY_RESULT_JOB_NOT_FOUND);
    if (event.event_type != TESSARY_JOBEVENTTYPE_NEW_JOB && event.event_type != TESSARY_JOBEVENTTYPE_CHANGED) return;

    const auto id = new_job_in(event, jobs, wait);
    if (!id) return;
    if (fits(*id)) jobs.created = *id;
    wait.end(fits(*id) ? TESSARY_RESULT_OK : TESSARY_RESULT_PROTOCOL_ERROR);
}

void look_for_end_of_rip(const Jobs &jobs, const TessaryJobEvent &event, EventWait &wait)
{
    if (event.JobID != jobs.given) return;
    const char *const status = value_of(event.attributes, "status");
    if (status && status != std::string_view("waiting to rip") && status != std::string_view("ripping"))
        wait.end(TESSARY_RESULT_OK);
    else if (event.event_type == TESSARY_JOBEVENTTYPE_DELETED)
        wait.end(TESSARY_RESULT_JOB_NOT_FOUND);
}

TessaryResult act_and_find_new_job(Jobs &jobs, TessaryJobAction action, TessaryNBTicket *caller)
{
    const auto act = [&] {
        return trpc_blocking_JOBM_performActionForSingleJob(jobs.session, action, jobs.given.c_str(), nullptr);
    };
    if (!creates_job(jobs.session->server_handle, action)) {
        jobs.created = jobs.given;
        return act();
    }
    JobWait new_job(jobs.session, std::bind_front(look_for_new_job, std::ref(jobs)));
    if (const TessaryResult result = new_job.listen(caller); failed(result)) return result;
    const CallTerms held = new_job.hold_calls();
    if (const TessaryResult result = act(); failed(result)) return result;
    return new_job.await(caller);
}

} // namespace

TessaryResult trpc_blocking_JOBM_performActionAndWaitForNewJobID(TessarySessionHandle *session, TessaryJobAction action,
                                                                 const char *job_id, char *new_job_id, TessaryNBTicket *nbticket)
{
    if (!session || !session->server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!fits(job_id)) return TESSARY_RESULT_BAD_PARAM;
    Jobs jobs{session, job_id};
    return jobs.finish(act_and_find_new_job(jobs, action, nbticket), new_job_id);
}

TessaryResult trpc_blocking_JOBM_ripJob(TessarySessionHandle *session, const char *job_id, char *new_job_id,
                                        TessaryNBTicket *nbticket)
{
    if (!session || !session->server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!fits(job_id)) return TESSARY_RESULT_BAD_PARAM;
    Jobs jobs{session, job_id};
    JobWait end_of_rip(session, std::bind_front(look_for_end_of_rip, std::cref(jobs)));
    if (const TessaryResult result = end_of_rip.listen(nbticket); failed(result)) return result;

    const CallTerms held = end_of_rip.hold_calls();
    TessaryResult result = act_and_find_new_job(jobs, TESSARY_JOBACTION_RIP, nbticket);
    const bool is_another_job = !jobs.created.empty() && jobs.created != jobs.given;
    if (!failed(result) && !is_another_job) result = end_of_rip.await(nbticket);
    return jobs.finish(result, new_job_id);
}
