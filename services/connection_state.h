#pragma once

#include "zorpcore.h"

namespace zorp10 {

// What a record's field fubar says. Calls are let through only while it is connected. One that is given up stays so.
enum ConnectionState : int32 { connected = 0, given_up = 1, not_ready = 2222, disconnected = 3333 };

} // namespace zorp10
