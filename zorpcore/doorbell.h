// Wakes one thread and tells it why. Unlike a condition it needs no lock, so that a thread woken among many can go at once.
#pragma once

#include <atomic>

#include "stream.h"

namespace zorpcore {

class Doorbell {
public:
    using Word = std::atomic<std::uint32_t>;

    // For the one thread that waits: what was given since it last asked, 0 when that is nothing.
    std::uint32_t take() { return word_.exchange(0, std::memory_order_acquire); }
    std::uint32_t wait(Clock::time_point until); // for something, or until then

    // Gives the thread bits below 1 << 31. It may be gone once it has them, so that it has to be woken by the word's address:
    // NULL when it isn't asleep.
    [[nodiscard]] const Word *ring(std::uint32_t bits)
    {
        return word_.fetch_or(bits, std::memory_order_release) & asleep ? &word_ : nullptr;
    }
    static void wake(const Word *word);

private:
    static constexpr std::uint32_t asleep = 1u << 31;
    Word word_ = 0;
};

} // namespace zorpcore
