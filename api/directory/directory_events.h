// What turns a connection's events into changes of the directory.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_AUTH_getEvents(zorpcore_event *event, void *subscription);

ZORP_END
