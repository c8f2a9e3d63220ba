// What turns a connection's events into changes of defaults and of scopes.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_ATTR_getEvents(zorpcore_event *event, void *subscription);
void trpc_callback_ATTR_getScopeEvents(zorpcore_event *event, void *subscription);

ZORP_END
