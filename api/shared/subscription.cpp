/*
 * Brings a connection's events to a subscriber for as long as a ticket isn't cancelled. An
 * EventInterest registers take() with the connection, tells the server of the classes, and undoes
 * both at its end. subscribe() makes one and blocks, while take() runs the subscriber's callback
 * on the event thread. The two threads share the count of early events, which keeps the ticket's
 * first 1 for the report that the subscription listens.
 */
#include "api/shared/subscription.h"

#include <atomic>

#include "api/shared/local_files.h"
#include "api/shared/results.h"
#include "services/connection_state.h"

namespace zorp10 {

// The connection's number is read once, so that callback and interests are later withdrawn from
// the same connection that got them.
EventInterest::EventInterest(TessaryServerHandle *handle, zorpcore_event_callback callback, void *state, TessaryNBTicket *ticket)
    : handle_(handle), connection_(read(handle->uid)), callback_(callback), state_(state), ticket_(ticket)
{
}

EventInterest::EventInterest(TessaryServerHandle *handle, Interests interests, zorpcore_event_callback callback, void *state,
                             TessaryNBTicket *ticket)
    : EventInterest(handle, callback, state, ticket)
{
    attach(); // first, so that no event is missed
    widen(std::move(interests));
}

EventInterest::~EventInterest()
{
    // The callback goes first, so that it no longer uses this object while the interests are
    // withdrawn.
    detach();
    if (interests_.withdrawal == Interests::Withdrawal::reversed) std::ranges::reverse(interests_.classes);
    con_change_interests(connection_, interests_.classes.data(), static_cast<int32>(interests_.classes.size()), false, begun_);
}

void EventInterest::widen(Interests all)
{
    // Only classes that aren't held yet go to the server: with 1 and 2 present, a call with 1, 2
    // and 3 sends just 3.
    std::vector<int32> further = all.classes;
    std::erase_if(further, [this](int32 code) { return std::ranges::count(interests_.classes, code) > 0; });
    const int32 code = con_change_interests(connection_, further.data(), static_cast<int32>(further.size()), true, begun_);
    if (code == ZORPCORE_NO_REPLY) BodyRun::note_vain_wait(connection_);
    interests_ = std::move(all); // only now: without memory none of the others has been counted
    result_ = first_failure(result_, tessary_client_trpc_map_return_codes(code, handle_, "con_change_interests"));
}

void EventInterest::attach() { con_add_callback(connection_, take, this); }
void EventInterest::detach() { con_delete_callback(connection_, take, this); }

void EventInterest::take(zorpcore_event *event, void *interest)
try {
    const auto &of = *static_cast<const EventInterest *>(interest);
    // A connection brings events a moment before it lets the callback's calls through.
    while (event->connection == read(of.handle_->uid) && is_being_set_up(of.handle_) && !of.ticket_.cancelled())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // This and the terms must live until the callback returns, since the calls that it makes run
    // under them.
    const BodyRun of_the_subscription(of.ticket_);
    const CallTerms terms(of.handle_, {.seconds = patience_of(of.handle_)});
    of.callback_(event, of.state_);
} catch (const std::exception &fault) {
    tessary_trace1(__FILE__, __LINE__, "an event of class %d is dropped: %s\n", event->code, fault.what());
}

bool EventCount::add_event() const
{
    // The ticket shows the report before report_listening() goes on, and once an application has seen it there, events count.
    const std::atomic_ref early(early_events_);
    // While early_events_ isn't counts_at_once, the event is added there instead of on the ticket.
    // A failed exchange loads the present value into so_far, so the loop tries again with it, or
    // ends when report_listening() has switched over meanwhile.
    for (int32 so_far = early; so_far != counts_at_once && ticket_.count() == 0;)
        if (early.compare_exchange_weak(so_far, so_far + 1)) return !ticket_.cancelled();
    return ticket_.report(1, 0);
}

void EventCount::report_listening()
{
    ticket_.report(1, 0.1F);
    // Taking the early events and switching over is one atomic step, so an event is counted either
    // here or by add_event(), and not twice. Three early events make the ticket's count go from 1
    // to 4.
    const int32 early = std::atomic_ref(early_events_).exchange(counts_at_once);
    if (early > 0) ticket_.report(early, 0);
}

bool wait_for_cancel(TessaryNBTicket *ticket, const Listening &listening)
{
    if (listening.reported_on) listening.reported_on->report_listening();
    const bool waited = nb_block_until_canceled(ticket) == 0;
    if (!waited && listening.failed_wait) to_standard_error("%s", listening.failed_wait);
    return waited;
}

TessaryResult subscribe(TessaryServerHandle *handle, Interests interests, const Listening &listening,
                        zorpcore_event_callback callback, void *state, TessaryNBTicket *ticket)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    // This sets the early count to 0, and must precede the interest, whose callback may run before
    // its constructor returns.
    if (listening.reported_on) listening.reported_on->expect_listening();
    const EventInterest interest(handle, std::move(interests), callback, state, ticket);
    // The interest lives until the return, so the callback and the classes are withdrawn only once
    // this wait is over.
    wait_for_cancel(ticket, listening);
    return TESSARY_RESULT_OK;
}

} // namespace zorp10
