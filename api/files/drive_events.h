// What turns a connection's events into drive events.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_FT_getDriveEvents(zorpcore_event *event, void *subscription);

ZORP_END
