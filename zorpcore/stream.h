// The bytes to and from a server, over TCP or TLS.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "bytes.h"

namespace zorpcore {

using Clock = std::chrono::steady_clock;
inline constexpr Clock::time_point never = Clock::time_point::max();
Clock::time_point in_seconds(std::int32_t seconds);   // below 1: never
inline constexpr std::int32_t own_call_seconds = 128; // for what the core asks of a server by itself

// Why a connection can't be had: a code of tessary_trpc_io_initialize.
struct Refusal {
    std::int32_t code;
};

class Descriptor {
public:
    explicit Descriptor(int number = -1) : number_(number) {}
    Descriptor(Descriptor &&other) noexcept : number_(std::exchange(other.number_, -1)) {}
    ~Descriptor();

    int number() const { return number_; }

private:
    int number_;
};

// Interrupts a thread that waits for the network.
class Alarm {
public:
    Alarm(); // throws a Refusal when the process has no descriptor left
    void ring() const;
    void reset() const;
    int descriptor() const { return event_.number(); }

private:
    Descriptor event_;
};

// One thread may read while another writes. Most of the time the other side is quick, and then it is cheapest to wait a moment
// for it inside the read or write itself. Nothing can interrupt that, so a thread that has to wait longer calls wait().
class Stream {
public:
    // Connects, with TLS checks the server's certificate and name, and throws a Refusal when it can't by then.
    Stream(const std::string &host, std::int32_t port, bool tls, Clock::time_point until);
    ~Stream();

    // How many bytes there were, perhaps none yet. Nothing: the connection has ended.
    std::optional<std::size_t> read(std::span<char> into, bool wait_a_moment = false);
    bool holds_more() const;                             // the next read finds bytes that no wait tells of
    std::uint64_t received() const { return received_; } // what all reads took off the socket, as it came

    // How many bytes it took off the front. Nothing: the connection has ended.
    std::optional<std::size_t> write(std::span<const View> parts, bool wait_a_moment = false);
    bool unsent() const; // some of what it took still waits: write on, with nothing more if need be

    // Until the socket is ready for reading (POLLIN) or writing (POLLOUT), or the alarm rings. False: the time is up.
    bool wait(short events, Clock::time_point until, const Alarm *alarm = nullptr) const;

    void cut(); // from any thread; wakes the threads that wait
    int socket() const { return socket_.number(); }

private:
    struct Tls;

    void shake_hands(const std::string &host, Clock::time_point until);
    std::optional<std::size_t> receive(std::span<char> into, bool wait_a_moment);
    std::optional<std::size_t> send(std::span<const View> parts, bool wait_a_moment);
    bool receive_sealed(bool wait_a_moment);
    bool send_sealed(bool wait_a_moment);

    Descriptor socket_;
    std::unique_ptr<Tls> tls_;
    std::uint64_t received_ = 0;
};

} // namespace zorpcore
