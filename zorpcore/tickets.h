// What the rest of the core needs of the tickets behind the nb_ operations.
#pragma once

#include <functional>
#include <memory>

#include "zorpcore.h"

namespace zorpcore {

struct Ticket;

// Wakes a thread that waits for something of its own, a reply say, when the call it works for is cancelled or ends:
//
//     TicketWatch watch(ticket, [&] { waiting.wake(); });
//     while (!watch.cancelled() && !waiting.done()) waiting.sleep();
//
// A watch costs one uncontended lock at either end; asking it costs a load.
class TicketWatch {
public:
    // The ticket may be NULL: that call is never cancelled. Any thread may run wake, more often than needed, and under the
    // ticket's lock: it must call no nb_ operation, and take no lock that is held while a watch begins or ends.
    // It doesn't run for what happened before: ask first, then sleep.
    TicketWatch(const TessaryNBTicket *ticket, std::function<void()> wake);
    TicketWatch(std::shared_ptr<Ticket> ticket, std::function<void()> wake);
    ~TicketWatch(); // wake neither runs nor will run when this returns
    TicketWatch(const TicketWatch &) = delete;
    TicketWatch &operator=(const TicketWatch &) = delete;

    bool cancelled() const;
    bool ended() const;
    void report(float32 percent) const; // the ticket's progress callback may run in here

private:
    friend Ticket;
    const std::shared_ptr<Ticket> ticket_;
    const std::function<void()> wake_;
    TicketWatch *next_ = nullptr;
};

} // namespace zorpcore
