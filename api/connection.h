// Opening and closing connections: what the connect and disconnect operations share.
#pragma once

#include "zorpcore.h"

namespace zorp10 {

// Closes the connection of the handle that *place holds and releases everything behind the handle, not the handle itself.
// An automatic connection is closed by the connect call that keeps it; *place is NULL then, since that call may own the
// handle. TESSARY_RESULT_BUSY, with nothing changed: other calls run on the handle.
TessaryResult init_disconnect_ex(TessaryServerHandle **place, TessaryNBTicket *ticket);

// Closes the connection and keeps the handle and its record for the next one. The record may be NULL. With killpack the
// handle's events end too.
void init_do_the_core_disconnect(TessaryServerHandle *handle, tshx *record, int32 killpack);

} // namespace zorp10
