/*
 * Runs a call on a ticket of its own while the body holds the caller's. run_step() lets the given
 * function start the call, hooks up progress if a window is set, and blocks in await() until the
 * call has ended. Progress comes back through relay(), which scales the inner percentage into the
 * caller's window. The ticket's destructor ends and releases the call on each way out.
 */
#include "api/shared/step.h"

#include <cmath>

#include "api/shared/local_files.h"
#include "api/shared/results.h"
#include "services/frame.h"

namespace zorp10 {
namespace {

void note_refusal(Window::Refusals where)
{
    constexpr char line[] = "cancel nbticket\n";
    if (where == Window::Refusals::to_trace) tessary_trace1(__FILE__, __LINE__, line);
    if (where == Window::Refusals::to_standard_error) to_standard_error("%s", line);
}

} // namespace

InnerTicket::~InnerTicket()
{
    if (ticket_.record.ID == -1) return;
    cancel();
    nb_destroy(*this);
}

void InnerTicket::relay_progress(TessaryNBTicket *caller, const Window &window)
{
    // Both fields are set before the registration, because relay() reads them as soon as it is
    // called.
    caller_ = TicketId(caller);
    window_ = window;
    nb_register_progress_callback(*this, relay, this, 0, window.every);
}

void InnerTicket::relay(char *inner_ticket)
{
    auto &inner = *reinterpret_cast<InnerTicket *>(inner_ticket);
    float32 percent = 0;
    nb_check_progress(inner, &percent, nullptr, nullptr);
    const Window &window = inner.window_;
    // With full_at 50, from 10 and to 30, an inner 25 percent gives 0.5 and reports 20; beyond 50
    // the report stays at 30.
    const double part = std::min(percent, window.full_at) / static_cast<double>(window.full_at);
    const bool taken = inner.caller_.report(0, static_cast<float32>(std::lerp(window.from, window.to, part)));
    if (!taken) note_refusal(window.refusals);
}

void InnerTicket::cancel() { nb_cancel(*this); }

TessaryResult InnerTicket::await(TessaryNBTicket *caller, int32 seconds)
{
    const bool timed_out = nb_wait_on_nbt_or_cancel_or_timeout(*this, caller, seconds) == TESSARY_RESULT_TIMEOUT;
    cancel(); // changes nothing for a call that has ended
    TessaryResult result = TESSARY_RESULT_GENERAL_FAILURE;
    // After a timeout the cancelled call may still be finishing, so its result is read only after
    // this wait.
    nb_wait(*this);
    nb_check_progress(*this, nullptr, nullptr, &result);
    return timed_out ? TESSARY_RESULT_TIMEOUT : result;
}

TessaryResult run_step(TessaryNBTicket *caller, const Step &step, const std::function<TessaryResult(TessaryNBTicket *)> &start)
{
    // Without heeds_cancel the null ticket goes to the check below and to await(), so the caller's
    // cancel reaches neither.
    TessaryNBTicket *const heeded = step.heeds_cancel ? caller : nullptr;
    if (nb_is_canceled(heeded)) return TESSARY_RESULT_CANCELED;
    InnerTicket inner;
    if (const TessaryResult started = start(inner); failed(started)) return started;
    // Only after a successful start: a call that failed to start leaves the body free to be
    // repeated.
    if (step.once) forbid_repetition();
    if (step.window) inner.relay_progress(caller, *step.window);
    return inner.await(heeded, step.seconds);
}

} // namespace zorp10
