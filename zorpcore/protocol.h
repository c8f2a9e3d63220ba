// What client and server say to each other on one TCP (or TLS) connection.
//
// Everything travels in frames: the payload's length, the kind, the number of the call, the payload. The client says hello,
// the server answers, and from then on calls, replies and events pass one another freely: a reply names its call.
#pragma once

#include <array>
#include <cstdint>

#include "bytes.h"

namespace zorpcore::protocol {

inline constexpr std::int32_t newest_version = 20;
inline constexpr std::uint32_t max_payload = 256u << 20; // a frame that announces more ends the connection
inline constexpr std::uint32_t event_window = 4u << 20;  // see Kind::window

enum class Kind : std::uint8_t {
    hello = 1,   // client: Hello
    welcome,     // server: Welcome; a negative code refuses the connection, and the server closes it
    call,        // client: Call and the request
    reply,       // server: int32 code, then the reply, if there is one
    alive,       // server: still working on the call; the client's idle timeout starts again. It may hold a float32,
                 // at least 0 and below 100: the percentage done, for the call's ticket.
    event,       // server: Event
    report,      // client, sealed: int32 event channel and an Event, to be pushed to whoever is interested
    window,      // client: uint32 bytes of events that its callbacks have taken. A server pushes no event while
                 // event_window bytes or more are on their way, so a slow callback holds the server back, not the memory.
    status,      // server: int32, non-zero while it sleeps. The first one tells the client that the event channel is up.
    sealed_event // server, sealed: Event. See sealing_call.
};
constexpr bool is_known(Kind kind) { return kind >= Kind::hello && kind <= Kind::sealed_event; }

struct Header {
    static constexpr std::size_t size = 9;
    std::uint32_t length = 0; // of the payload
    Kind kind{};
    std::uint32_t call = 0; // 0 where no call is meant

    void write(char *to) const
    {
        store(to, length);
        to[4] = static_cast<char>(kind);
        store(to + 5, call);
    }
    static Header read(const char *from)
    {
        return {load<std::uint32_t>(from), static_cast<Kind>(from[4]), load<std::uint32_t>(from + 5)};
    }
};

inline constexpr std::array<char, 4> magic{'t', 'r', 'p', 'c'};
using PublicKey = std::array<char, 32>; // X25519

struct Hello {
    std::int32_t version = 0; // asked for; 0 or less leaves the choice to the server
    std::int32_t newest = newest_version;
    PublicKey key{};

    void write(Writer &to) const;
    static std::optional<Hello> read(View from);
};

struct Welcome {
    std::int32_t code = 0; // 0, or why not: the codes of tessary_trpc_io_initialize
    std::int32_t version = 0;
    std::int32_t con_handle = 0; // the server's number for the connection's event channel
    PublicKey key{};

    void write(Writer &to) const;
    static std::optional<Welcome> read(View from);
};

struct Call {
    std::string_view name;
    std::string_view fingerprint; // empty: a service call of the core itself
    std::int32_t version = 0;     // of the protocol, as the caller's handle has it
    std::int32_t major = 0;       // of the family
    std::int32_t minor = 0;
    bool one_way = false;
    View request; // a call format's bytes; for a service call a text, sealed by the connection's cipher

    void write(Writer &to) const; // without the request, which follows as it stands
    static std::optional<Call> read(View from);
};

struct Event {
    std::int32_t code = 0;
    std::int32_t sub_state = 0;
    std::int32_t value = 0;
    std::int32_t index = 0;
    bool has_data = false;
    View data;

    void write(Writer &to) const;
    static std::optional<Event> read(View from);
};

// The service call by which a client says which event classes it wants: "<code> <0 or 1>". Being a call, it is in force
// when it returns.
inline constexpr std::string_view interest_call = "trpc_set_interest";

// The service call by which a client says whether its events are to be sealed: "0" or "1". It holds for every event behind its
// reply, whenever the interest was set. A connection begins without.
inline constexpr std::string_view sealing_call = "trpc_seal_events";

} // namespace zorpcore::protocol
