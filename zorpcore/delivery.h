// How the bytes of a TCP connection get on. A server can't answer what hasn't reached it yet.
#pragma once

#include <chrono>
#include <cstdint>

namespace zorpcore {

struct Delivery {
    std::uint64_t arrived = 0;          // grows with all that the other host gets
    bool complete = true;               // no byte is on its way, or still waits to go
    std::uint64_t received = 0;         // all that has come from the other host, read or not
    std::chrono::milliseconds quiet{0}; // since it was last heard
    bool unanswered = false;            // it should have acknowledged something since
};

Delivery delivery_of(int socket); // where the system doesn't tell, all has arrived

} // namespace zorpcore
