// Pauses of calls that run for long.
#pragma once

#include <chrono>
#include <thread>

#include "zorpcore.h"

namespace zorp10 {

// Ends early when the ticket is cancelled.
inline void pause(int32 seconds, TessaryNBTicket *ticket)
{
    if (ticket)
        nb_wait_on_nbt_or_cancel_or_timeout(ticket, ticket, seconds);
    else
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
}

} // namespace zorp10
