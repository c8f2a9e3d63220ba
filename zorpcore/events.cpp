/*
 * Counts which event codes each handle wants, tells the server of changes, and passes pushed
 * events to the application's callbacks. deliver finds the channel by connection number, queues
 * the event and starts a detached thread with the first one; work then takes events in order of
 * arrival and calls back without holding lock_. Interests and sealing have a lock of their own,
 * held across the calls to the server, so a slow server doesn't hold up events. After a reconnect
 * adopt has to run before renew_interests, since it marks the interests as unknown to the new
 * server. The C functions at the end look up the channel and forward to it.
 */
#include "events.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <unordered_map>

#include "connection.h"

namespace zorpcore {

static_assert(sizeof(zorpcore_report) == 56 && offsetof(zorpcore_report, code) == 4 && offsetof(zorpcore_report, index) == 16 &&
              offsetof(zorpcore_report, data) == 40 && offsetof(zorpcore_report, data_length) == 48);
// Callbacks get this struct by pointer, so a moved field would be misread by applications that are
// already built. The 8 bytes between data and data_length are the pointer's.
static_assert(offsetof(zorpcore_event, code) == 8 && offsetof(zorpcore_event, index) == 20 &&
              offsetof(zorpcore_event, data) == 48 && offsetof(zorpcore_event, data_length) == 56);

namespace {

// Never destroyed: event threads run on while the process exits.
struct Channels {
    std::mutex lock;
    // Several numbers can lead to one channel, because a new connection adds an entry and the old
    // ones stay until end.
    std::unordered_map<std::int32_t, std::shared_ptr<EventChannel>> by_connection;
};
Channels &all()
{
    static Channels *const all = new Channels;
    return *all;
}

// A callback works with what belongs to the application, which goes away when the process exits.
std::atomic<bool> exiting = false;

// The name goes on without its length, so the view has to end at a zero byte.
std::int32_t own_call(std::int32_t connection, std::string_view name, std::string_view request, int32 bulk)
{
    return trpc_call(connection, name.data(), request.data(), static_cast<int32>(request.size()), nullptr, nullptr, 0, 0, 0,
                     own_call_seconds, longest_silence, bulk, nullptr, nullptr, "");
}

std::int32_t tell_server(std::int32_t connection, std::int32_t code, bool wanted, int32 bulk)
{
    // Code 1000 gives "1000 1" when wanted and "1000 0" when withdrawn.
    const std::string request = std::to_string(code) + (wanted ? " 1" : " 0");
    return own_call(connection, protocol::interest_call, request, bulk);
}

// Events in clear are taken for as long as the server may still send them, or again.
std::int32_t agree_on_sealing(std::int32_t number, bool sealed)
{
    const auto connection = Connection::find(number);
    if (!connection) return ZORPCORE_NO_CONNECTION;
    if (connection->expects_sealed_events() == sealed) return 0;
    connection->expect_sealed_events(false);
    const std::int32_t result = own_call(number, protocol::sealing_call, sealed ? "1" : "0", ZORPCORE_AWAITED);
    // Set only after the server has agreed. If the call fails, or sealing was switched off, events
    // in clear stay acceptable.
    connection->expect_sealed_events(sealed && result >= 0);
    return result;
}

// For an interest that belongs to no subscription.
int32 change_interest(int32 uid, int32 code, int32 wanted)
{
    return con_change_interests(uid, &code, 1, wanted, Clock::now().time_since_epoch().count());
}

} // namespace

std::shared_ptr<EventChannel> EventChannel::find(std::int32_t connection)
{
    const std::lock_guard lock(all().lock);
    const auto found = all().by_connection.find(connection);
    return found == all().by_connection.end() ? nullptr : found->second;
}

void EventChannel::answer_to(std::int32_t connection)
{
    const std::lock_guard lock(all().lock);
    // emplace leaves an entry that already exists for this number as it is.
    all().by_connection.emplace(connection, shared_from_this());
}

void EventChannel::adopt(std::int32_t connection)
{
    answer_to(connection);
    const std::lock_guard lock(interests_lock_);
    connection_ = connection;
    // Before the first interest, so that not one event comes in clear. Better no connection than that.
    if (agree_on_sealing(connection, sealed_) < 0) Connection::close(connection);
    // The counts stay, so renew_interests can tell the new server without the subscriptions doing
    // anything. A code that change_interests announces in between is known by then and isn't sent
    // twice.
    for (auto &[code, interest] : interests_) interest.known = false;
}

void EventChannel::renew_interests()
{
    const std::lock_guard lock(interests_lock_);
    for (auto &[code, interest] : interests_)
        if (!interest.known) interest.known = tell_server(connection_, code, true, ZORPCORE_UNLESS_SILENT) >= 0;
}

std::int32_t EventChannel::seal(bool sealed)
{
    const std::lock_guard lock(interests_lock_);
    const std::int32_t result = agree_on_sealing(connection_, sealed);
    if (sealed && result < 0) return result;
    // Kept for the next connection, where adopt asks for the same. A failed request to seal
    // returns before this and leaves the old setting.
    sealed_ = sealed;
    return 0; // a server that goes on sealing does no harm
}

void EventChannel::end()
{
    {
        std::unique_lock lock(lock_);
        ended_ = true;
        callbacks_.clear();
        events_.clear();
        came_.notify_all();
        // A callback that calls end would wait here for its own return, so the event thread
        // doesn't wait.
        returned_.wait(lock, [this] { return !running_ || on_event_thread(); });
    }
    // Until now a thread that removes a callback has to find the channel, and wait for that callback too.
    const std::lock_guard lock(all().lock);
    std::erase_if(all().by_connection, [this](const auto &entry) { return entry.second.get() == this; });
}

std::int32_t EventChannel::change_interests(std::span<const std::int32_t> codes, bool wanted, std::int64_t begun)
{
    // All memory first. To withdraw an interest that was never counted would take it from another subscription.
    std::map<std::int32_t, Interest> fresh;
    if (wanted)
        for (const std::int32_t code : codes) fresh.try_emplace(code);
    const std::lock_guard lock(interests_lock_);
    // merge moves the nodes without allocating, and codes that are already there keep their
    // counts. The entries then exist before the first one is counted.
    interests_.merge(fresh);

    std::int32_t failure = 0;
    for (const std::int32_t code : codes) {
        if (!count_interest(code, wanted)) continue;
        // A server that has kept silent once is told of the rest, but isn't waited for.
        const bool is_silent = failure == ZORPCORE_NO_REPLY || trpc_keeps_silent(connection_, begun);
        const int32 bulk = is_silent ? ZORPCORE_PUSHED : wanted ? ZORPCORE_AWAITED : ZORPCORE_UNLESS_SILENT;
        std::int32_t result = tell_server(connection_, code, wanted, bulk);
        if (result == ZORPCORE_ONE_WAY) result = ZORPCORE_NO_REPLY; // it may take this as little as what was awaited
        // Only when wanted: a withdrawn interest has just been erased, and the index operator
        // would create it again.
        if (wanted) interests_[code].known = result >= 0;
        // The first failure stays, except that a missing reply replaces it. Results of 3, -5 and
        // -7 give -5, if none of them stands for a missing reply.
        if (failure >= 0 || result == ZORPCORE_NO_REPLY) failure = std::min(result, 0);
    }
    return failure;
}

// The caller holds interests_lock_. Two subscriptions to one code bring the count to 2, and the
// server is told once if it accepted. The first withdrawal leaves 1 and gives false, the second
// erases the entry and gives true. A wanted code that the server hasn't accepted gives true again,
// whatever its count.
bool EventChannel::count_interest(std::int32_t code, bool wanted)
{
    if (wanted) {
        Interest &interest = interests_[code];
        ++interest.count;
        return !interest.known;
    }
    const auto interest = interests_.find(code);
    if (interest == interests_.end() || --interest->second.count > 0) return false;
    interests_.erase(interest);
    return true;
}

void EventChannel::add(Callback callback)
{
    const std::lock_guard lock(lock_);
    if (ended_ || std::ranges::find(callbacks_, callback) != callbacks_.end()) return;
    // arrived_ is the number of the next event: after events 0 to 6 the callback starts with 7.
    callback.first = arrived_; // what still waits was for others
    callbacks_.push_back(callback);
}

void EventChannel::remove(Callback callback)
{
    std::unique_lock lock(lock_);
    std::erase(callbacks_, callback);
    // On return the callback isn't running, so its state may be released, unless the callback is
    // removing itself. The caller mustn't hold a lock that the callback needs, or both wait
    // forever.
    returned_.wait(lock, [&] { return running_ != callback || on_event_thread(); });
}

void EventChannel::deliver(Pushed event)
{
    const auto channel = find(event.connection);
    if (!channel) return; // nobody asked for it
    const std::lock_guard lock(channel->lock_);
    if (channel->ended_) return;
    event.number = channel->arrived_++;
    channel->events_.push_back(std::move(event));
    channel->came_.notify_one();
    if (channel->thread_ != std::thread::id()) return;
    static const int at_exit = std::atexit([] { exiting = true; });
    static_cast<void>(at_exit);
    // The thread's copy of the pointer keeps the channel alive until work returns, even when end
    // has taken it out of the map.
    std::thread thread([channel] { channel->work(); });
    // Still under lock_, which work needs first, so on_event_thread is right before any callback
    // runs.
    channel->thread_ = thread.get_id();
    thread.detach();
}

void EventChannel::work()
{
    std::unique_lock lock(lock_);
    for (;;) {
        came_.wait(lock, [this] { return ended_ || !events_.empty(); });
        if (ended_) return;
        const Pushed pushed = std::move(events_.front());
        events_.pop_front();
        // A copy, since callbacks may be added or removed while the lock is released below.
        const std::vector<Callback> callbacks = callbacks_;
        for (const Callback &callback : callbacks) {
            // An earlier one may have removed it.
            const auto added = std::ranges::find(callbacks_, callback);
            // A callback that was removed and added again during event 6 has 7 as its first, and
            // so doesn't get event 6 after all.
            if (exiting || added == callbacks_.end() || pushed.number < added->first) continue;
            running_ = callback;
            // Released so that the callback can itself add, remove or end, and deliver can go on
            // queueing.
            lock.unlock();
            call_back(callback, pushed);
            lock.lock();
            running_.reset();
            returned_.notify_all();
        }
        lock.unlock();
        // The size is reported after the callbacks are through, to the connection that the event
        // came by, which needn't be the latest and may be gone.
        if (const auto connection = Connection::find(pushed.connection)) connection->events_taken(pushed.size);
        lock.lock();
    }
}

void EventChannel::call_back(const Callback &callback, const Pushed &pushed)
{
    const protocol::Event &from = pushed.event;
    zorpcore_event event{};
    event.connection = pushed.connection;
    event.code = from.code;
    event.sub_state = from.sub_state;
    event.value = from.value;
    event.index = from.index;
    if (from.has_data) {
        // Points into the pushed event, which work drops after the last callback; an application
        // that needs the data longer has to copy them.
        event.data = const_cast<char *>(from.data.data());
        event.data_length = static_cast<int32>(from.data.size());
    }
    callback.function(&event, callback.state);
}

} // namespace zorpcore

using namespace zorpcore;

int32 trpc_get_con_handle(int32 uid)
{
    const auto channel = EventChannel::find(uid);
    // An older number of the handle leads to its latest connection; a number without a channel is
    // looked up as it is.
    const auto connection = Connection::find(channel ? channel->connection() : uid);
    return connection ? connection->event_channel() : ZORPCORE_NO_CONNECTION;
}

int32 con_seal_events(int32 uid, int32 sealed)
{
    const auto channel = EventChannel::find(uid);
    return channel ? channel->seal(sealed != 0) : ZORPCORE_NO_CONNECTION;
}

int32 con_change_interests(int32 uid, const int32 *codes, int32 count, int32 wanted, int64 begun)
{
    const auto channel = EventChannel::find(uid);
    // The count becomes unsigned here, so it mustn't be negative, and codes must hold that many
    // values.
    return channel ? channel->change_interests({codes, static_cast<std::size_t>(count)}, wanted, begun) : ZORPCORE_NO_CONNECTION;
}

int32 con_set_interest(TessaryServerHandle *, int32 uid, int32 code, int32, int32, int32)
{
    // Counts like a subscription's interest, so each call needs its own con_unset_interest before
    // the server is told to stop.
    return change_interest(uid, code, 1);
}

int32 con_unset_interest(TessaryServerHandle *, int32 uid, int32 code, int32, int32, int32)
{
    return change_interest(uid, code, 0);
}

int32 con_add_callback(int32 uid, zorpcore_event_callback callback, void *state)
{
    const auto channel = EventChannel::find(uid);
    if (!channel || !callback) return ZORPCORE_NO_CONNECTION;
    channel->add({callback, state});
    // Also 0 when the same function and state were there already; they are still called once per
    // event.
    return 0;
}

int32 con_delete_callback(int32 uid, zorpcore_event_callback callback, void *state)
{
    const auto channel = EventChannel::find(uid);
    if (!channel) return ZORPCORE_NO_CONNECTION;
    channel->remove({callback, state});
    return 0;
}
