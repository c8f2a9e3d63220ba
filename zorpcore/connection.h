// A connection to a server, over which any number of threads call at once.
//
// No call needs a second thread. The calling thread writes the request and then reads the connection until the reply is there,
// handing on whatever else arrives. While one reads the others sleep; when it leaves, it wakes one of them to go on. In the
// same way a thread that writes takes along the small requests that others left meanwhile. While no call is waiting, the
// caretaker reads.
//
// Of the core's locks a thread holds at most one of each line at a time, and takes them in this order:
//     EventChannel::interests_lock_, which is held during calls to the server
//     that of a ticket, of all handles (handles.cpp), or of all connections
//     a connection's lock_
//     any other
// No callback of a ticket or an event runs under any of them.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <unordered_map>

#include <sys/socket.h>

#include "cipher_state.h"
#include "frames.h"
#include "stream.h"
#include "tickets.h"

namespace zorpcore {

// How long a thread waits for the server: in all, while the server is silent, and until its call is cancelled. It looks from time
// to time, and last when the time is up.
struct Patience {
    Clock::time_point until = never;
    std::int32_t idle_seconds = 0; // below 1: any time
    const TicketWatch *watch = nullptr;
    Clock::time_point since = Clock::now(); // the server isn't to blame for any silence before
    bool asked = false;                     // what it has to answer has reached its host
    bool extended = false;                  // by as much as the thread came late to its last look
    Clock::time_point next_look = std::min(until, idle_seconds < 1 ? never : since + between_looks());

    // Soon enough to tell the arrival of a request from what its host answers to the system's first probe (see keep_alive).
    Clock::duration between_looks() const
    {
        return std::min<Clock::duration>(Clock::duration(std::chrono::seconds(idle_seconds)) / 8, std::chrono::seconds(5));
    }
    bool due() const { return next_look <= Clock::now() || (watch && watch->cancelled()); }
    // Takes note of when the server was last heard, and sets the next look. 0, or the code for giving up.
    std::int32_t look(Clock::time_point heard);
    // For how long the server has been silent. What lies behind a look that was due doesn't count: a thread that comes late to it
    // stood still, perhaps with the whole process, and can't tell what came then.
    Clock::duration silence(Clock::time_point now) const { return std::min(now, next_look) - since; }
};

// In seconds. A server that is at a call gives signs of life, so what only has to tell it something waits no longer for them.
inline constexpr std::int32_t longest_silence = 8;
// After so much of it a call has waited in vain, and others needn't find out for themselves.
inline constexpr std::int32_t telling_silence = 3;

class Connection {
public:
    // What is known of the server. It stays valid for a thread that works with it, though another ends the connection.
    struct Peer {
        CipherState out;
        CipherState in;
        sockaddr_storage address{};
        socklen_t address_size = 0;
        bool tls = false;
        bool on_this_host = false;
        std::mutex lock;
        std::unordered_map<std::string, std::string> fingerprints; // each call's and, with it, its interface's
    };

    // Throws a Refusal. The agreed version is written back.
    static std::shared_ptr<Connection> open(const std::string &host, std::int32_t port, bool tls, std::int32_t &version,
                                            Clock::time_point until);
    static std::shared_ptr<Connection> find(std::int32_t number); // NULL: none, or none any more
    static void close(std::int32_t number);

    Connection(const std::string &host, std::int32_t port, bool tls, std::int32_t &version, Clock::time_point until);

    std::int32_t number() const { return number_; }
    std::int32_t event_channel() const { return event_channel_; } // the server's number for it; negative: none
    const std::shared_ptr<Peer> &peer() const { return peer_; }
    bool lost() const;

    // All give 0 or more, or a failure code of the core.
    struct Limits {
        std::int32_t total_seconds = 0; // below 1: none
        std::int32_t idle_seconds = 0;
        const TessaryNBTicket *ticket = nullptr;
        bool notice = false; // the server only has to be told: better late than never, and no call waits until it takes it
    };
    std::int32_t call(const protocol::Call &call, const Limits &limits, HeapBlock &reply);
    std::int32_t push(const protocol::Call &call, const Limits &limits); // one way
    std::int32_t report(std::int32_t channel, const protocol::Event &event, Clock::time_point until);

    // While this is set, an event in clear can't be the server's, and ends the connection.
    void expect_sealed_events(bool sealed) { events_sealed_ = sealed; }
    bool expects_sealed_events() const { return events_sealed_; }

    // Since then a call has waited in vain, and nothing has been heard after that.
    bool keeps_silent(Clock::time_point since = {}) const { return given_up_.load() > std::max(since, heard_.load()); }

    void events_taken(std::size_t bytes); // their callbacks are done with them
    std::optional<std::int32_t> wait_for_status(Clock::time_point until);
    std::int32_t status() const; // non-zero: the server sleeps

    // For the caretaker. The first two leave the connection watched, unless a call is reading it.
    bool tend(); // false: come back later, a call is reading
    void watch_again();
    static void end_those_cut_off(); // whose hosts can't reach each other any more

private:
    using Lock = std::unique_lock<std::mutex>;
    struct Caller;
    struct Message;

    Frame shake_hands(const protocol::Hello &hello, Clock::time_point until);

    Lock enter() const;

    // With the lock held, which they release while they work; the last one for good.
    std::int32_t send(Lock &lock, Message &message, Patience &patience, bool may_leave);
    std::int32_t flush(Lock &lock, Message *message, Patience &patience);
    void write_what_was_left(Lock &lock);
    std::int32_t wait_for_reply(Lock lock, Caller &caller, Patience &patience);

    // With the lock held.
    bool leave(Message &message);
    void stop_writing();
    bool backed_up() const;
    bool behind() const;
    bool take_back(std::uint32_t call);
    std::int32_t give_up(const Caller &caller, bool begun, std::int32_t code);
    void take_reply(Frame &frame);
    void take_sign_of_life(const Frame &frame);
    void take_event(Frame &frame);
    View open_event(Frame &frame) const;
    void pass_on_reading();
    void watch();

    // Without it.
    std::int32_t write(std::span<View> parts, Patience &patience);
    bool receive(bool wait_a_moment = false);
    void take_frames();
    template <class Work>
    std::uint32_t stand_aside(Caller &caller, Work work);
    void follow_delivery(Patience &patience);
    void catch_up();
    std::int32_t look(Patience &patience);
    std::int32_t look_twice(Patience &patience);
    void cancel(Caller *caller);
    void lose(const char *reason);
    bool is_cut_off();
    bool this_host_has_left();

    std::int32_t number_ = 0;
    std::int32_t event_channel_ = -1;
    std::shared_ptr<Peer> peer_;
    Stream stream_;
    std::atomic<bool> closed_ = false;
    std::atomic<bool> events_sealed_ = false;
    std::atomic<Clock::time_point> heard_ = Clock::now(); // the server's last sign of life
    std::atomic<Clock::time_point> given_up_{};           // when a call last did so after a telling silence
    std::atomic<std::uint64_t> taken_up_to_ = 0;          // of the bytes that the system has received

    // The reading thread's.
    FrameReader frames_;
    const Alarm reader_alarm_;

    // The caretaker's.
    Clock::time_point absent_since_ = never; // the host has answered nothing since, though it should have
    Clock::time_point left_since_ = never;   // this host has been in another network since
    bool own_address_seen_ = false;          // among this host's

    // The writing thread's.
    Bytes unsent_; // given up in the middle: has to go out before anything else
    Bytes along_;  // what others left, taken along
    const Alarm writer_alarm_;

    mutable std::mutex lock_; // for everything below
    bool lost_ = false;
    std::uint32_t last_call_ = 0;
    std::unordered_map<std::uint32_t, Caller *> callers_; // NULL: gave up, and its reply will be dropped
    bool reading_ = false;
    bool caretaker_waits_ = false; // until no call is reading
    bool writing_ = false;
    std::condition_variable turn_to_write_;
    Bytes out_;                   // left to the next thread that writes
    std::uint64_t delivered_ = 0; // what was seen to arrive at the server's host, in Delivery's count
    Clock::time_point got_on_{};  // when the latest of it did

    std::size_t untaken_ = 0; // bytes of events that the server believes to be on their way
    std::size_t taken_ = 0;   // those of them that it has yet to hear of
    std::optional<std::int32_t> status_;
    std::condition_variable status_came_;
};

} // namespace zorpcore
