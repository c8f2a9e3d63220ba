#pragma once

#include "services/call.h"

namespace zorp10 {

// What a record's field fubar says. Calls are let through only while it is connected, and before that those that set it up. One
// that is given up stays so.
enum ConnectionState : int32 { connected = 0, given_up = 1, not_ready = 2222, disconnected = 3333 };

inline bool is_being_set_up(TessaryServerHandle *handle)
{
    tshx *const record = tessary_get_tshx(handle);
    return record && read(record->fubar) == not_ready;
}

// A lost connection of this handle is being re-established, or will be.
inline bool is_kept_alive(TessaryServerHandle *handle)
{
    tshx *const record = tessary_get_tshx(handle);
    return record && read(record->reconnect_ticket) && !read(record->reconnect_ended) && read(record->fubar) != given_up;
}

} // namespace zorp10
