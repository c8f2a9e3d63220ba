// The server's side of one connection: frames in, frames out.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <set>

#include "cipher.h"
#include "sockets.h"

namespace printserver {

namespace protocol = zorpcore::protocol;
using zorpcore::Bytes;
using zorpcore::View;

class Client {
public:
    struct Frame {
        protocol::Kind kind;
        std::uint32_t call;
        View payload; // valid until the next frame is asked for
    };

    Client(int number, Socket socket, SSL_CTX *tls) : number(number), stream_(std::move(socket), tls), in_(512 << 10) {}

    const int number; // also names its event channel
    zorpcore::CipherPair cipher;

    // For the one thread that reads.
    bool open() { return stream_.open(); }
    std::optional<Frame> next(); // sends what is ready before it waits. Nothing: the connection is over.

    // For every thread. What is said goes out with the next flush.
    void welcome(const protocol::Welcome &welcome);
    void bring_up_event_channel(bool asleep);
    void tell_of_sleep(bool asleep); // once the event channel is up
    void reply(std::uint32_t call, std::int32_t code, View body);
    void flush();
    void cut();
    bool over() const { return over_; }

    // A call that takes a while: until its reply it gives signs of life.
    void begin_work(std::uint32_t call, std::optional<float> percent);
    void give_signs_of_life();

    void seal_events(bool sealed); // those that wait for the window too
    void set_interest(std::int32_t code, bool on);
    std::set<std::int32_t> interests()
    {
        const std::lock_guard lock(mutex_);
        return interests_;
    }
    bool push(const protocol::Event &event); // false: not interested
    void events_taken(std::uint32_t bytes);

private:
    View unread() const { return View(in_).subspan(begin_, end_ - begin_); }
    void make_room(std::size_t frame);
    void say(protocol::Kind kind, std::uint32_t call, View first, View second = {});
    void say_status(bool asleep);
    void say_waiting_events();

    Stream stream_;
    std::atomic<bool> over_ = false;

    Bytes in_; // received and not yet read: from begin_ to end_
    std::size_t begin_ = 0;
    std::size_t end_ = 0;

    std::mutex sending_; // held while bytes go out, so that they keep their order
    Bytes on_its_way_;

    std::mutex mutex_; // for everything below
    Bytes out_;
    bool event_channel_up_ = false;
    bool events_sealed_ = false;
    std::map<std::uint32_t, Bytes> work_; // each call with what its sign of life says
    std::set<std::int32_t> interests_;
    std::deque<Bytes> events_; // that wait for the window to open
    std::size_t waiting_ = 0;  // their bytes
    std::size_t untaken_ = 0;  // bytes of events sent and not yet taken
};

} // namespace printserver
