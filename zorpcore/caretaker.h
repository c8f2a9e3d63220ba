// The core's own thread: it reads the connections that no call is reading, and so notices events, status and a broken
// connection. A connection that is called all the time is left alone, since waking one thread more costs as much as a call. Now
// and then it looks among all of them for those whose hosts can't reach each other any more.
#pragma once

#include <cstdint>

#include "stream.h"

namespace zorpcore {

class Caretaker {
public:
    static Caretaker &get(); // throws a Refusal when the system can't provide one

    void adopt(std::int32_t connection, int socket) const;
    void watch(std::int32_t connection, int socket, bool input, bool output) const; // until it is ready once

private:
    Caretaker();
    void work() const;

    Descriptor epoll_;
};

} // namespace zorpcore
