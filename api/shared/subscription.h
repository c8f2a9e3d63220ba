// Events that a server pushes, on their way to an application. A subscription's body names its classes and calls subscribe(); its
// connection callback makes a record of each event and hands that to the Subscriber.
#pragma once

#include <vector>

#include "services/call_terms.h"

namespace zorp10 {

struct Interests {
    enum class Withdrawal { reversed, as_given };

    std::vector<int32> classes;
    Withdrawal withdrawal = Withdrawal::reversed;
};

// While it lives the server sends the events of the classes, and the callback gets them on the connection's event thread, among
// all others that arrive there. At its end the callback neither runs nor will run.
//
// That end waits for the callback, so the calls that the callback makes over the handle have a time limit in any case, and end
// with the ticket's cancel like a body's own. What the callback throws drops its event.
class EventInterest {
public:
    EventInterest(TessaryServerHandle *handle, Interests interests, zorpcore_event_callback callback, void *state,
                  TessaryNBTicket *ticket);
    // For a subscription with steps of its own in between: without a class yet, and without the callback. Make it before those
    // steps: when one of them has waited in vain for a silent server, the interests don't wait again.
    EventInterest(TessaryServerHandle *handle, zorpcore_event_callback callback, void *state, TessaryNBTicket *ticket);
    ~EventInterest();
    EventInterest(const EventInterest &) = delete;
    EventInterest &operator=(const EventInterest &) = delete;

    // A failure: the server doesn't know of it, and sends nothing before the connection is re-established.
    TessaryResult result() const { return result_; }

    void widen(Interests all); // the present ones are among them; the server is told of the others
    void attach();             // the callback gets what arrives from now on
    void detach();             // ends the callback ahead of the interests

private:
    static void take(zorpcore_event *event, void *interest);

    TessaryServerHandle *const handle_;
    const int32 connection_;
    Interests interests_;
    const zorpcore_event_callback callback_;
    void *const state_;
    const TicketId ticket_;
    // For the core, which waits only once for a silent server.
    const int64 begun_ = std::chrono::steady_clock::now().time_since_epoch().count();
    TessaryResult result_ = TESSARY_RESULT_OK;
};

// The count on a subscription's ticket. Where its first 1 says that the subscription listens, events that come earlier are
// counted after that. They aren't kept waiting for it: that would hold up all events of the connection.
class EventCount {
public:
    explicit EventCount(TessaryNBTicket *ticket) : ticket_(ticket) {}

    const TicketId &ticket() const { return ticket_; }
    bool add_event() const; // false: the ticket is cancelled

    void expect_listening() { early_events_ = 0; } // before any event can come
    void report_listening();                       // as count 1 and 0.1 percent, for which applications wait before they act

private:
    static constexpr int32 counts_at_once = -1;

    TicketId ticket_;
    mutable int32 early_events_ = counts_at_once; // shared with the event thread
};

struct Listening {
    EventCount *reported_on = nullptr; // the subscriber's; NULL: nothing tells when it listens
    const char *failed_wait = nullptr; // the line for standard error when there is no ticket to wait for
};

// For a subscription whose interests stand. False: there was no ticket to wait for.
bool wait_for_cancel(TessaryNBTicket *ticket, const Listening &listening);

// The whole of a subscription that does nothing else. A server that can't be told of it only shows in that no events come.
TessaryResult subscribe(TessaryServerHandle *handle, Interests interests, const Listening &listening,
                        zorpcore_event_callback callback, void *state, TessaryNBTicket *ticket);

// The application's end of a subscription: its callback, with a state or without or none at all, and its ticket.
template <class Event>
class Subscriber {
public:
    Subscriber(void (*callback)(Event *), TessaryNBTicket *ticket) : plain_(callback), count_(ticket) {}
    Subscriber(void (*callback)(Event *, void *), void *state, TessaryNBTicket *ticket)
        : with_state_(callback), state_(state), count_(ticket)
    {
    }

    const TicketId &ticket() const { return count_.ticket(); }
    EventCount &count() { return count_; }

    void deliver(Event &event) const
    {
        const CallTerms::Lifted the_applications_own;
        if (plain_) plain_(&event);
        if (with_state_) with_state_(&event, state_);
    }
    // Adds 1 to the ticket's count first. After the cancel nothing is delivered.
    void count_and_deliver(Event &event) const
    {
        if (count_.add_event()) deliver(event);
    }
    // The same, but a callback with a state also gets what comes between the cancel and the end.
    void count_and_deliver_even_late(Event &event) const
    {
        if (count_.add_event() || with_state_) deliver(event);
    }

private:
    void (*plain_)(Event *) = nullptr;
    void (*with_state_)(Event *, void *) = nullptr;
    void *state_ = nullptr;
    EventCount count_;
};

// The state of a connection callback that needs no more than the subscriber, and the handle or session that it subscribed with.
template <class Event, class Handle = TessaryServerHandle>
struct EventRoute {
    Handle *handle;
    Subscriber<Event> subscriber;
};

} // namespace zorp10
