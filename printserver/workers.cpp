/*
 * Runs tasks on threads that wait for more when done; run queues a task and adds a thread if too
 * few are idle, and join lets the queue empty before the threads end.
 */
#include "workers.h"

#include <system_error>

namespace printserver {

void Workers::join()
{
    {
        const std::lock_guard lock(mutex_);
        ending_ = true;
    }
    wake_.notify_all();
    for (std::thread &thread : threads_)
        if (thread.joinable()) thread.join();
}

void Workers::run(std::function<void()> task)
{
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
    wake_.notify_one();
    // With two tasks queued and one thread idle, another is started.
    if (tasks_.size() <= idle_ || ending_) return;
    try {
        threads_.emplace_back([this] { work(); });
    } catch (const std::system_error &) {
        // The machine has no thread left: the task waits until one of ours is free.
    }
}

void Workers::work()
{
    std::unique_lock lock(mutex_);
    for (;;) {
        ++idle_;
        wake_.wait(lock, [this] { return ending_ || !tasks_.empty(); });
        --idle_;
        // Only an empty queue ends a thread, so tasks left at join still run.
        if (tasks_.empty()) return;
        const std::function<void()> task = std::move(tasks_.front());
        tasks_.pop_front();
        lock.unlock();
        task();
        lock.lock();
    }
}

} // namespace printserver
