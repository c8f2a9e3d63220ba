// What turns a connection's events into accounting events.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

void trpc_callback_ACCT_getEvents(zorpcore_event *event, void *subscription); // of ACCT_getEventsEx too
void trpc_callback_ACCT_getEventsWithSelectedAttributes(zorpcore_event *event, void *subscription);

ZORP_END
