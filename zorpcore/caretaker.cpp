/*
 * Runs one detached thread that waits on an epoll instance for all adopted sockets and has their
 * connections tend to themselves. Sockets are armed for one event at a time, so after each event
 * somebody must arm them again through watch. A connection that can't be tended now rests briefly
 * in a queue before it is watched again. Between events the thread makes regular rounds to end
 * connections that are cut off.
 */
#include "caretaker.h"

#include <algorithm>
#include <deque>
#include <thread>

#include <sys/epoll.h>

#include "connection.h"

namespace zorpcore {

namespace {

constexpr auto rest = std::chrono::milliseconds(5);      // for a connection that a call was reading
constexpr auto between_rounds = std::chrono::seconds(4); // in search of broken connections

epoll_event interest(std::int32_t connection, bool input, bool output)
{
    epoll_event event{};
    // With EPOLLONESHOT the socket falls silent after one event, so input that a call is about to
    // read doesn't wake this thread again and again. Errors and hang-ups are reported even if
    // neither input nor output is asked for.
    event.events = EPOLLONESHOT | (input ? EPOLLIN : 0u) | (output ? EPOLLOUT : 0u);
    event.data.u64 = static_cast<std::uint64_t>(connection);
    return event;
}

} // namespace

// It is never destroyed: connections may be open while the process exits.
Caretaker &Caretaker::get()
{
    static Caretaker *const caretaker = new Caretaker;
    return *caretaker;
}

Caretaker::Caretaker() : epoll_(epoll_create1(EPOLL_CLOEXEC))
{
    if (epoll_.number() < 0) throw Refusal{ZORPCORE_SYSTEM_ERROR};
    // The thread uses this object for as long as the process runs, which works only because get()
    // never destroys it. epoll_ is ready before the thread starts.
    std::thread([this] { work(); }).detach();
}

void Caretaker::adopt(std::int32_t connection, int socket) const
{
    epoll_event event = interest(connection, true, false);
    // Adding must come first and once for each socket, since watch only modifies an entry that
    // exists.
    if (epoll_ctl(epoll_.number(), EPOLL_CTL_ADD, socket, &event) != 0) throw Refusal{ZORPCORE_SYSTEM_ERROR};
}

void Caretaker::watch(std::int32_t connection, int socket, bool input, bool output) const
{
    epoll_event event = interest(connection, input, output);
    epoll_ctl(epoll_.number(), EPOLL_CTL_MOD, socket, &event);
}

void Caretaker::work() const
{
    struct Resting {
        Clock::time_point until;
        std::int32_t connection;
    };
    // All rest equally long, so new entries go to the back and the front one is due first.
    std::deque<Resting> resting;
    for (auto next_round = Clock::now() + between_rounds;;) {
        using std::chrono::milliseconds;
        const auto next = resting.empty() ? next_round : std::min(next_round, resting.front().until);
        // Rounded up, because 0.4 ms cut to 0 would make the loop spin until the time has come. A
        // negative value would make epoll_wait wait without end, hence the lower bound of 0.
        const auto left = std::max(milliseconds(0), std::chrono::ceil<milliseconds>(next - Clock::now()));
        epoll_event events[16];
        const int count = epoll_wait(epoll_.number(), events, std::size(events), static_cast<int>(left.count()));
        // If the wait is interrupted, count is -1 and the loop is skipped.
        for (int i = 0; i < count; ++i) {
            const auto number = static_cast<std::int32_t>(events[i].data.u64);
            // Events carry a number instead of a pointer, so a connection closed in the meantime
            // is simply not found.
            const auto connection = Connection::find(number);
            if (connection && !connection->tend()) resting.push_back({Clock::now() + rest, number});
        }
        for (; !resting.empty() && resting.front().until <= Clock::now(); resting.pop_front())
            if (const auto connection = Connection::find(resting.front().connection)) connection->watch_again();
        if (next_round > Clock::now()) continue;
        Connection::end_those_cut_off();
        // Counted from the end of the round, so a slow round doesn't bring the next one closer.
        next_round = Clock::now() + between_rounds;
    }
}

} // namespace zorpcore
