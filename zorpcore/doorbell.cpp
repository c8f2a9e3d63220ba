#include "doorbell.h"

#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace zorpcore {

static_assert(sizeof(Doorbell::Word) == sizeof(std::uint32_t) && Doorbell::Word::is_always_lock_free);

std::uint32_t Doorbell::wait(Clock::time_point until)
{
    // What is awaited is mostly near, and nearer than a thread can be put to sleep and woken.
    for (int turn = 0; turn < 40; ++turn) {
        if (word_.load(std::memory_order_relaxed)) return take();
        sched_yield();
    }

    using namespace std::chrono;
    const auto time = until.time_since_epoch();
    const timespec end{.tv_sec = duration_cast<seconds>(time).count(), .tv_nsec = (time % seconds(1)).count()};
    if (word_.fetch_or(asleep, std::memory_order_acquire) == 0)
        syscall(SYS_futex, &word_, FUTEX_WAIT_BITSET_PRIVATE, asleep, until == never ? nullptr : &end, nullptr,
                FUTEX_BITSET_MATCH_ANY);
    return take() & ~asleep;
}

void Doorbell::ring(std::uint32_t bits)
{
    Word *const word = &word_;
    // Between these two lines the doorbell may go. Then no thread sleeps at its address, or only one that looks again when it
    // is woken.
    if (word->fetch_or(bits, std::memory_order_release) & asleep)
        syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

} // namespace zorpcore
