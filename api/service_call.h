// The services that a server's core offers beside the operations. It answers most of them in the return code alone.
#pragma once

#include "services/call.h"

namespace zorp10 {

// Gives the core's code. 0 or less seconds: no limit.
int32 call_service(TessaryServerHandle *handle, const char *name, int32 timeout_seconds, TessaryNBTicket *ticket,
                   const char *request = nullptr, CoreBlock *reply = nullptr);

} // namespace zorp10
