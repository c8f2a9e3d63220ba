// What a subscription delivers, kept for the test's thread. Declare it before the subscription's ticket, so that it goes last.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

// An event lives only during its callback, so a function says what to keep of it:
//     Collector<TessaryFTDriveEvent, std::string> drives{[](auto &event) { return event.drivename; }};
//     FT_getDriveEvents(&session, drives.take, &drives, ticket);
template <class Event, class Kept = Event>
class Collector {
public:
    Collector() : keep_(std::identity()) {}
    explicit Collector(std::function<Kept(Event &)> keep) : keep_(std::move(keep)) {}

    static void take(Event *event, void *collector)
    {
        auto &self = *static_cast<Collector *>(collector);
        self.add(self.keep_(*event));
    }
    // For callbacks of another shape.
    void add(Kept kept)
    {
        const std::lock_guard lock(mutex_);
        kept_.push_back(std::move(kept));
        came_.notify_all();
    }

    // The condition is asked about all that has come. False: it didn't come true.
    template <class Condition>
    bool wait_until(Condition condition)
    {
        std::unique_lock lock(mutex_);
        return came_.wait_for(lock, std::chrono::seconds(20), [&] { return condition(kept_); });
    }
    // All that has come, once it is at least so much or waiting was in vain.
    std::vector<Kept> wait_for(std::size_t count)
    {
        wait_until([count](const std::vector<Kept> &kept) { return kept.size() >= count; });
        return all();
    }
    std::vector<Kept> all()
    {
        const std::lock_guard lock(mutex_);
        return kept_;
    }

private:
    const std::function<Kept(Event &)> keep_;
    std::mutex mutex_;
    std::condition_variable came_;
    std::vector<Kept> kept_;
};
