// Tells one thread something, and wakes it. Unlike a condition it needs no lock, so that of many woken threads each can go on
// at once.
#pragma once

#include <atomic>

#include "stream.h"

namespace zorpcore {

class Doorbell {
public:
    using Word = std::atomic<std::uint32_t>;

    // For the one thread that waits: the bits it was given since it last asked.
    std::uint32_t take() { return word_.exchange(0, std::memory_order_acquire); }
    std::uint32_t wait(Clock::time_point until); // sleeps until there are any, or until then

    void ring(std::uint32_t bits); // gives the thread bits below 1 << 31. After that it and its doorbell may be gone

private:
    static constexpr std::uint32_t asleep = 1u << 31;

    Word word_ = 0;
};

} // namespace zorpcore
