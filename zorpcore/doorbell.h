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

    // Gives bits below 1 << 31 to the thread. If it sleeps, it has to be woken, too, by the word: the thread and its doorbell
    // may be gone by then.
    void ring(std::uint32_t bits) { word_.fetch_or(bits, std::memory_order_release); }
    const Word *word() const { return &word_; }
    static void wake(const Word *word);

private:
    Word word_ = 0;
};

} // namespace zorpcore
