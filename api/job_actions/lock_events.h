// What turns a connection's events into those of lock flags and of the system lock.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_JOBM_getGlobalLockEvents(zorpcore_event *event, void *subscription);
void trpc_callback_JOBM_getSystemLockEvents(zorpcore_event *event, void *subscription);

ZORP_END
