// What the layers share: how they find a call's connection, and what they tell one another on the way.
#pragma once

#include <algorithm>
#include <memory>

#include "services/frame.h"

namespace zorp10 {

// Any thread may read or write the plain C fields of a handle and its record while calls run on them.
template <class T>
T read(T &field)
{
    return std::atomic_ref<T>(field).load(std::memory_order_relaxed);
}
template <class T>
void write(T &field, std::type_identity_t<T> value)
{
    std::atomic_ref<T>(field).store(value, std::memory_order_relaxed);
}

struct CoreFree {
    void operator()(void *block) const { tessary_core_free(block); }
};
using CoreBlock = std::unique_ptr<char, CoreFree>;

// A text of a connection's record that may be replaced while calls read it. One that isn't there costs a reader nothing.
CoreBlock copy_text(char *&text);
void replace_text(char *&text, const char *with);

inline TessaryServerHandle *handle_behind(const Item &item, const Slot &argument)
{
    if (item.kind == Kind::server_handle) return argument.as<TessaryServerHandle *>();
    const auto *session = argument.as<TessarySessionHandle *>();
    return session ? session->server_handle : nullptr;
}

inline TessaryServerHandle *connection_of(const Operation &operation, const Slot *arguments)
{
    return operation.carrier < 0 ? nullptr : handle_behind(operation.parameters[operation.carrier], arguments[operation.carrier]);
}

inline const Slot &argument_of(const Operation &operation, const Item &parameter, const Slot *arguments)
{
    return arguments[&parameter - operation.parameters.data()];
}

inline TessaryNBTicket *ticket_of(const Operation &operation, const Slot *arguments)
{
    return arguments[operation.parameters.size() - 1].as<TessaryNBTicket *>();
}

// TESSARY_RESULT_OK when this thread can make calls on the connection.
TessaryResult state_of(TessaryServerHandle *handle);

// Whether a count that the caller supplies for one of its arrays is negative, or missing where the call needs room, or counts
// elements of a required array that isn't there.
bool has_bad_count(const Operation &operation, const Slot *arguments);

// A call on a connection to this very process needs no wire, unless a ticket wants it in the background.
bool served_in_process(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle);
Slot run_in_process(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle);

// What a body throws ends here, since an application may be written in C. A lack of memory is a system error.
Slot run_body(const Operation &operation, const Slot *arguments);

// Whether this thread's latest remote call brought outputs that may be read.
extern thread_local bool outputs_arrived;

} // namespace zorp10
