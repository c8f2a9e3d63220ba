// The call frame: every operation of every family runs through the layers declared here. The build writes a table and a
// few one-line entry points for each operation from its declaration; what the layers do stands once, in this folder.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstring>
#include <memory>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>

#include "services/kinds.h"
#include "zorpcore.h"

namespace zorp10 {

inline constexpr std::size_t max_parameters = 24; // of any operation

// One argument or result of any type, as the layers hand them on.
class Slot {
public:
    Slot() = default;
    template <class T>
    explicit Slot(T value)
    {
        static_assert(sizeof value <= sizeof bytes_ && std::is_trivially_copyable_v<T>);
        std::memcpy(bytes_, &value, sizeof value);
    }

    template <class T>
    T as() const
    {
        T value;
        std::memcpy(&value, bytes_, sizeof value);
        return value;
    }
    void *where() { return bytes_; }
    const void *where() const { return bytes_; }

private:
    alignas(8) char bytes_[8]{};
};

// The count behind an IN,OUT pointer, 0 without one.
inline int32 count_behind(const Slot &pointer) { return pointer.as<int32 *>() ? *pointer.as<int32 *>() : 0; }

struct EnumType {
    struct Value {
        int32 value;
        const char *name;
        const char *description;
    };
    std::span<const Value> values;
};
const EnumType::Value *find(const EnumType &type, int32 value); // NULL: not in the table
// As the lookups of the public interface answer.
inline char *name_of(const EnumType &type, int32 value)
{
    const EnumType::Value *const found = find(type, value);
    return found ? const_cast<char *>(found->name) : nullptr;
}
inline char *description_of(const EnumType &type, int32 value)
{
    const EnumType::Value *const found = find(type, value);
    return found ? const_cast<char *>(found->description) : nullptr;
}

struct RecordType;

// A parameter of an operation or a field of a record.
struct Item {
    const char *name;
    const char *declaration; // as the trace prints it
    Kind kind;
    Shape shape = Shape::value;
    Way way = Way::in;
    const EnumType *enumeration = nullptr;
    const RecordType *record = nullptr;
    int32 offset = 0;           // of a field in its record
    int8 count = -1;            // an array's count, as an index among its sisters
    int8 bound = -1;            // what bounds the traced part of a text, or of a list behind a plain pointer, likewise
    int32 size = 0;             // of the caller's text buffer, or of each one in an array of them
    bool record_values = false; // the array holds records, not pointers to them
    bool required = false;      // must not be missing
    bool whole = false;         // its text is never cut
    bool wide = false;          // its bytes are 32-bit characters, which may end before its count does
    bool masked = false;        // never shown in the trace
    bool original = false;      // never copied: the body gets the caller's own record, a record's copy shares the field
};

inline bool is_output(const Item &item) { return item.way == Way::out || item.way == Way::out_new; }

// Of one value of a kind, in bytes.
constexpr int32 width(Kind kind)
{
    switch (kind) {
    case Kind::int8_:
    case Kind::uint8_:
    case Kind::byte:
    case Kind::boolean_: return 1;
    case Kind::int32_:
    case Kind::uint32_:
    case Kind::enumeration:
    case Kind::float32_: return 4;
    default: return 8;
    }
}

struct RecordType {
    const char *name;
    int32 size;
    std::span<const Item> fields;
};

struct Family {
    int32 major;
    int32 minor;
    char *(*result_name)(TessaryResult); // the family's own lookup, for its trace
};

// What a remote call needs of its connection, read once at its start.
struct Wire {
    int32 uid;
    int32 version;
    int32 encrypted;
    zorpcore_cipher *out;
    zorpcore_cipher *in;
};
// A private copy of the inputs is a request that stays here.
inline constexpr Wire private_copy{.uid = -1, .version = 15, .encrypted = 0, .out = nullptr, .in = nullptr};

// What a remote call does to the print job that it names; see pushed_jobs.h.
enum class JobStep : uint8 { none, opens, pushes, adds, checks, submits, discards };

struct Operation {
    enum class Body : uint8 { remote, client, version, local };
    enum class Returns : uint8 { nothing, result, number, pointer, text };

    const char *name;
    const Family *family;
    std::span<const Item> parameters; // the ticket last
    Body body;
    Returns returns = Returns::result;
    // The marks, in alphabetical order, as the build tool writes them.
    bool once = false;         // not repeated once its request went out
    bool push = false;         // one way
    bool room = false;         // refused without the count of the caller's arrays; no answer is a failure
    bool subscription = false; // runs until it is cancelled, and not on the server
    bool unchecked = false;    // takes a server handle in any state
    bool verdict = false;      // no answer is a failure, never a yes
    bool worker = false;       // never runs on the thread that waits for it
    int8 carrier = -1;         // the handle whose connection carries the call, as an index; -1: none
    int8 other_session = -1;   // a second session, which must be open too
    JobStep job = JobStep::none;

    // The layers beneath.
    TessaryResult (*nonblocking)(void *block) = nullptr;
    Slot (*retry)(const Slot *) = nullptr;
    Slot (*blocking)(const Slot *) = nullptr;

    // Of a remote call.
    const char *call_fingerprint = "";
    const char *interface_fingerprint = "";
    mutable std::atomic<int32> fingerprint = -1; // the core's last answer for this call, -1 before the first
    Slot (*in_process)(trpc_lpc_function, const Slot *) = nullptr;

    // The expressions that hold its formats, whose arguments differ from operation to operation.
    int32 (*encode)(const Wire &, char **request, const Slot *) = nullptr;
    int32 (*decode)(const Wire &, const char *reply, int32 *result, const Slot *) = nullptr;
    int32 (*rebuild_inputs)(void **allocations, const char *copy, Slot *) = nullptr; // NULL: they need no private copy
};

// The layers. Each takes the operation's arguments in declared order.
Slot public_layer(const Operation &, const Slot *arguments);
Slot local_layer(const Operation &, const Slot *arguments); // for operations without a ticket
TessaryResult nonblocking_layer(const Operation &, void *block);
Slot retry_layer(const Operation &, const Slot *arguments);
Slot remote_call(const Operation &, const Slot *arguments);
Slot client_version(const Operation &, const Slot *arguments);
Slot clocked(const Operation &, const Slot *arguments); // the retry layer of an operation without a ticket

// What a body written by hand can say to the retry layer that runs it. They speak of this thread's innermost such body.
bool request_went_out();      // since the body started, a call marked as not to be repeated reached the wire
void forbid_repetition();     // whatever the result, this body isn't run again for this call
void forbid_any_repetition(); // nor is any that it works for, up to the application's call
// It lives until the application's call ends, or something else is kept for that.
void keep_for_repetition(std::shared_ptr<void> thing);
// For a body that waits for something other than its server: true when its calls would now give up their wait for the connection.
bool is_given_up(TessaryServerHandle *handle);

// From typed C functions to slots and back.
template <class Result, class... Arguments>
Result enter(Slot (*layer)(const Operation &, const Slot *), const Operation &operation, Arguments... arguments)
{
    static_assert(sizeof...(Arguments) <= max_parameters);
    const Slot slots[] = {Slot(arguments)..., Slot()};
    if constexpr (std::is_void_v<Result>)
        layer(operation, slots);
    else
        return layer(operation, slots).template as<Result>();
}

template <auto Function>
struct Call;
template <class Result, class... Arguments, Result (*Function)(Arguments...)>
struct Call<Function> {
    static Slot with(const Slot *slots) { return with(slots, std::index_sequence_for<Arguments...>()); }

    // The same call served in this process: without the server handle and the ticket, a session by its id, and a NULL last.
    static Slot in_process(trpc_lpc_function function, const Slot *slots)
    {
        return in_process(function, slots, std::make_index_sequence<sizeof...(Arguments) - 2>());
    }

private:
    template <std::size_t... I>
    static Slot with(const Slot *slots, std::index_sequence<I...>)
    {
        if constexpr (std::is_void_v<Result>) {
            Function(slots[I].template as<Arguments>()...);
            return {};
        } else {
            return Slot(Function(slots[I].template as<Arguments>()...));
        }
    }

    template <std::size_t... I>
    static Slot in_process(trpc_lpc_function function, const Slot *slots, std::index_sequence<I...>)
    {
        using All = std::tuple<Arguments...>;
        using First = std::tuple_element_t<0, All>;
        if constexpr (std::is_same_v<First, TessarySessionHandle *>) {
            using Served = Result (*)(int32, std::tuple_element_t<I + 1, All>..., void *);
            return result(reinterpret_cast<Served>(function), slots[0].template as<First>()->session_id,
                          slots[I + 1].template as<std::tuple_element_t<I + 1, All>>()..., nullptr);
        } else {
            using Served = Result (*)(std::tuple_element_t<I + 1, All>..., void *);
            return result(reinterpret_cast<Served>(function), slots[I + 1].template as<std::tuple_element_t<I + 1, All>>()...,
                          nullptr);
        }
    }

    template <class Served, class... Given>
    static Slot result(Served function, Given... given)
    {
        if constexpr (std::is_void_v<Result>) {
            function(given...);
            return {};
        } else {
            return Slot(function(given...));
        }
    }
};

} // namespace zorp10
