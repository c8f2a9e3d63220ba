// Signals between threads, and threads.
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

#include "zorpcore.h"

// Takes and gives pass a flag under a lock, so one thread may give what another took, and gives
// don't add up: two in a row let one take through. The flag starts out free, so the first take
// doesn't block. Threads are separate from this: a spawned one stays joinable until a single wait
// joins and frees it.
struct osa_mutex {
    std::mutex lock;
    std::condition_variable given;
    bool free = true;

    int32 take_within(std::chrono::microseconds time)
    {
        std::unique_lock held(lock);
        if (!given.wait_for(held, time, [this] { return free; })) return -1;
        free = false;
        return 0;
    }
};

osa_mutex *osa_mutex_create(int32) { return new osa_mutex; }

int32 osa_mutex_take(osa_mutex *mutex)
{
    std::unique_lock held(mutex->lock);
    mutex->given.wait(held, [mutex] { return mutex->free; });
    mutex->free = false;
    return 0;
}

// The flag is tested before the time is, so a wait of zero still takes a free mutex and otherwise
// returns -1 at once.
int32 osa_mutex_trytake(osa_mutex *mutex) { return mutex->take_within({}); }

int32 osa_mutex_take_timed(osa_mutex *mutex, int32 seconds, int32 microseconds)
{
    return mutex->take_within(std::chrono::seconds(seconds) + std::chrono::microseconds(microseconds));
}

int32 osa_mutex_give(osa_mutex *mutex)
{
    const std::lock_guard held(mutex->lock);
    mutex->free = true;
    mutex->given.notify_one(); // under the lock: the thread that takes it may destroy it at once
    return 0;
}

void osa_mutex_destroy(osa_mutex *mutex) { delete mutex; }

struct nb_thread {
    std::thread thread;
};

// What the function returns is dropped by std::thread. When no thread can be started, the caller
// gets a null handle and -1.
int32 nb_spawn_thread2(nb_thread **thread, int32 (*function)(void *argument), void *argument)
try {
    *thread = new nb_thread{std::thread(function, argument)};
    return 0;
} catch (const std::system_error &) {
    *thread = nullptr;
    return -1;
}

int32 nb_wait_thread(nb_thread *thread)
{
    // A thread can't join itself, and a null handle is what a failed spawn leaves. Neither frees
    // anything.
    if (!thread || thread->thread.get_id() == std::this_thread::get_id()) return -1;
    thread->thread.join();
    delete thread;
    return 0;
}
