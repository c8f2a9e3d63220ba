// Waiting for a connection's first event.
#pragma once

#include "zorpcore.h"

namespace zorp10 {

// To be called before the record is released, while the handle still has its connection number.
void end_event_channel(TessaryServerHandle *handle, tshx *record);

} // namespace zorp10
