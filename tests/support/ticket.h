// Tickets that leave no call running behind them, also when a test ends early.
#pragma once

#include <vector>

#include <zorp10/nb.h>

#include "zorpcore.h"

class Ticket {
public:
    Ticket() { NB_zero(&ticket_); }
    ~Ticket() { end(); }
    Ticket(const Ticket &) = delete;
    operator TessaryNBTicket *() { return &ticket_; }

    // Both wait for the call's end.
    TessaryResult result()
    {
        TessaryResult result = TESSARY_RESULT_UNINITIALIZED;
        NB_blockAndCheck(&ticket_, &result);
        return result;
    }
    TessaryResult cancel()
    {
        NB_cancel(&ticket_);
        return result();
    }

    // Ready for another call.
    void end()
    {
        if (ticket_.ID == -1) return;
        nb_cancel(&ticket_); // the core's, which no dedicated thread refuses
        result();
        NB_destroy(&ticket_);
    }

private:
    TessaryNBTicket ticket_;
};

// A ticket that keeps every percentage its call reports.
class WatchedTicket : public Ticket {
public:
    ~WatchedTicket() { end(); }

    // To be called while the call is held up at its first request.
    void watch() { NB_registerProgressCallback(*this, 0.001F, 0, this, take); }
    std::vector<float32> percents; // the last one is that of the ended call

private:
    static void take(char *state)
    {
        auto *const ticket = reinterpret_cast<WatchedTicket *>(state);
        NB_checkTicket(*ticket, &ticket->percents.emplace_back(), nullptr, nullptr);
    }
};
