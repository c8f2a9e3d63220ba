// What turns a connection's events into backchannel events.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_DL_readResultBuffer(zorpcore_event *event, void *subscription);

ZORP_END
