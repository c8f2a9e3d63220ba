#include "api/previews/hidden_duplicate.h"

#include <thread>

#include "api/previews/preview_events.h"
#include "api/shared/event_wait.h"
#include "services/connection_state.h"

using namespace std::chrono_literals;

namespace zorp10::previews {
namespace {

// How long the caller is kept waiting for what only tidies up.
int32 seconds_to_tidy_up(TessaryServerHandle *server) { return std::min(patience_of(server), 10); }

struct AwaitedRip {
    std::string_view job_id;
    EventWait wait;
};

void jobm_invis_rip_cbk(TessaryInvisibleRipEvent *event, void *state)
{
    auto &rip = *static_cast<AwaitedRip *>(state);
    if (event->JobID && rip.job_id == event->JobID) rip.wait.end(static_cast<TessaryResult>(event->result));
}

TessaryResult request_rip(TessarySessionHandle *session, const char *job_id, const EventWait &wait)
{
    const CallTerms held = wait.hold_calls();
    return JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_RIP, job_id, nullptr);
}

// For tidying up, which mustn't keep the caller waiting for a lost connection as long as other calls do.
TessaryResult request_now(TessarySessionHandle *session, TessaryJobAction action, const char *job_id)
{
    const CallTerms terms(session->server_handle, {.waits = false});
    return JOBM_performActionForSingleJob(session, action, job_id, nullptr);
}

// It has an interest of its own, since the public subscription doesn't tell when it listens.
TessaryResult jobm_rip_wait_invis_cancelable(TessarySessionHandle *session, const char *job_id, TessaryNBTicket *caller)
{
    TessaryServerHandle *const server = session->server_handle;
    AwaitedRip rip{job_id, EventWait(server)};
    EventRoute<TessaryInvisibleRipEvent> route{server, {jobm_invis_rip_cbk, &rip, caller}};
    const EventInterest interest(server, {{invisible_rip_ended}}, trpc_callback_JOBM_getInvisibleRipEvents, &route, caller);
    if (failed(interest.result())) return interest.result();
    if (nb_is_canceled(caller)) return TESSARY_RESULT_CANCELED;
    if (const TessaryResult result = request_rip(session, job_id, rip.wait); failed(result)) return result;

    const TessaryResult result = rip.wait.await(caller);
    if (!rip.wait.has_ended()) {
        request_now(session, TESSARY_JOBACTION_CANCEL_PROCESSING, job_id);
        rip.wait.end_after(result == TESSARY_RESULT_CANCELED ? seconds_to_tidy_up(server) : 0, result);
    }
    return rip.wait.await(nullptr);
}

} // namespace

HiddenDuplicate::HiddenDuplicate(TessarySessionHandle *session, const char *original_id)
    : session_(session), result_(JOBM_duplicateInvisible(session, original_id, id_.data(), nullptr)),
      deletion_waits_(std::chrono::seconds(seconds_to_tidy_up(session->server_handle)))
{
    result_ = with_duplicate(result_, id(), original_id);
}

// The frame repeats no action, and makes none while the connection is down. This one can do no harm twice. Its time is its
// own, and a cancel doesn't shorten it.
HiddenDuplicate::~HiddenDuplicate()
{
    if (failed(result_)) return;
    const auto end = std::chrono::steady_clock::now() + deletion_waits_;
    while (request_now(session_, TESSARY_JOBACTION_DELETE, id()) == TESSARY_RESULT_CONNECTION_FAILED &&
           is_kept_alive(session_->server_handle) && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(50ms);
}

TessaryResult HiddenDuplicate::rip(TessaryNBTicket *caller)
{
    const TessaryResult result = jobm_rip_wait_invis_cancelable(session_, id(), caller);
    // A caller who waits for the RIP is to hear of a lost connection within two seconds.
    if (result == TESSARY_RESULT_CONNECTION_FAILED && !nb_is_canceled(caller)) deletion_waits_ = 1500ms;
    return result;
}

} // namespace zorp10::previews
