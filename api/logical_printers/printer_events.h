// What turns a connection's events into changes of logical printers.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_LP_getEvents(zorpcore_event *event, void *subscription);

ZORP_END
