#pragma once

#include "zorpcore.h"

namespace zorp10 {

// Names a body's ticket for any thread. The caller's record won't do there: it may be abandoned and carry another call.
// Made on the body's own thread. One made of NULL reports to nobody and is never cancelled.
class TicketId {
public:
    TicketId() = default;
    explicit TicketId(const TessaryNBTicket *own) : id_(own ? nb_ticket_id(own) : none) {}

    explicit operator bool() const { return id_ != none; }
    TessaryNBTicket record() const { return {.ID = id_, .server_handle = nullptr}; } // for the core's operations

    bool cancelled() const
    {
        TessaryNBTicket ticket = record();
        return *this && nb_is_canceled(&ticket);
    }
    int32 count() const
    {
        TessaryNBTicket ticket = record();
        int32 so_far = 0;
        nb_check_progress(&ticket, nullptr, &so_far, nullptr);
        return so_far;
    }
    // False: refused, since the ticket is cancelled. The application's progress callback may run in here.
    bool report(int32 count_increment, float32 percent) const;

private:
    static constexpr int64 none = -1;
    int64 id_ = none;
};

} // namespace zorp10
