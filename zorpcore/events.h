// The events that a server pushes to one handle: which classes are wanted, who is called back, and the thread that does it.
// All this outlives a broken connection, so that it goes on when the handle gets another.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "frames.h"

namespace zorpcore {

class EventChannel : public std::enable_shared_from_this<EventChannel> {
public:
    struct Pushed {
        std::int32_t connection;
        protocol::Event event;
        HeapBlock body; // that the event's data lie in
        std::size_t size;
        std::uint64_t number = 0; // in the order of their arrival
    };
    struct Callback {
        zorpcore_event_callback function;
        void *state;
        std::uint64_t first = 0; // event that it gets
        bool operator==(const Callback &other) const { return function == other.function && state == other.state; }
    };

    // Any connection that the handle has had finds its channel.
    static std::shared_ptr<EventChannel> find(std::int32_t connection);
    static void deliver(Pushed event);

    void answer_to(std::int32_t connection); // is found by it from now on
    void adopt(std::int32_t connection);     // that too, and tells its server of the sealing
    void renew_interests();                  // tells the server of those that it doesn't know
    void end();                              // no callback runs any more, except one that is calling this

    std::int32_t connection() const { return connection_; } // the latest
    std::int32_t seal(bool sealed);
    std::int32_t change_interests(std::span<const std::int32_t> codes, bool wanted, std::int64_t begun);
    void add(Callback callback);
    void remove(Callback callback);

private:
    bool count_interest(std::int32_t code, bool wanted); // true: the server has to be told
    void work();
    void call_back(const Callback &callback, const Pushed &pushed);
    bool on_event_thread() const { return std::this_thread::get_id() == thread_; }

    std::atomic<std::int32_t> connection_ = 0;

    struct Interest {
        int count = 0;
        bool known = false; // to the server
    };

    // Held while the server is told, so that it hears of changes in their order.
    std::mutex interests_lock_;
    bool sealed_ = false;
    std::map<std::int32_t, Interest> interests_;

    std::mutex lock_; // for everything below
    std::vector<Callback> callbacks_;
    std::deque<Pushed> events_;
    std::uint64_t arrived_ = 0;
    std::condition_variable came_;
    std::thread::id thread_; // none until the first event
    bool ended_ = false;
    std::optional<Callback> running_;
    std::condition_variable returned_;
};

} // namespace zorpcore
