#include "doorbell.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace zorpcore {

static_assert(sizeof(Doorbell::Word) == sizeof(std::uint32_t) && Doorbell::Word::is_always_lock_free);

std::uint32_t Doorbell::wait(Clock::time_point until)
{
    using namespace std::chrono;
    const auto time = until.time_since_epoch();
    const timespec end{.tv_sec = duration_cast<seconds>(time).count(), .tv_nsec = (time % seconds(1)).count()};
    if (word_.fetch_or(asleep, std::memory_order_acquire) == 0)
        syscall(SYS_futex, &word_, FUTEX_WAIT_BITSET_PRIVATE, asleep, until == never ? nullptr : &end, nullptr,
                FUTEX_BITSET_MATCH_ANY);
    return take() & ~asleep;
}

// The word may be gone by now. Then nobody sleeps there, or somebody who looks again.
void Doorbell::wake(const Word *word)
{
    if (word) syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

} // namespace zorpcore
