#pragma once

#include "services/call.h"

namespace zorp10 {

// What a record's field fubar says. Calls are let through only while it is connected. One that is given up stays so.
enum ConnectionState : int32 { connected = 0, given_up = 1, not_ready = 2222, disconnected = 3333 };

// A lost connection of this handle is being re-established, or will be.
inline bool is_kept_alive(TessaryServerHandle *handle)
{
    tshx *const record = tessary_get_tshx(handle);
    return record && read(record->reconnect_ticket) && read(record->fubar) != given_up;
}

// Who waited here for that connection might wait for ever: its connect call is in a progress callback, which may be waiting for
// what this thread does.
inline bool holds_up_reconnection(TessaryServerHandle *handle)
{
    tshx *const record = tessary_get_tshx(handle);
    return record && nb_holds_up(record->reconnect_id);
}

} // namespace zorp10
