// The steps of the subscriptions to a server's own events and to its status messages, as the library exports them.
#pragma once

#include <zorp10/server.h>

#include "zorpcore.h"

ZORP_BEGIN

// Each runs a whole subscription. With the flag the callback takes the event and the state, without it the event alone.
TessaryResult server_get_events(TessaryServerHandle *server, void (*callback)(), void *local_state, int32 is_ex,
                                TessaryNBTicket *ticket);
TessaryResult server_get_status_events(TessaryServerHandle *server, void (*callback)(), void *local_state, int32 is_ex,
                                       TessaryNBTicket *ticket);

void trpc_callback_SERVER_getEvents(zorpcore_event *message, void *subscription);
void trpc_callback_SERVER_getStatusEvents(zorpcore_event *message, void *subscription);

// 1: but for its times, the information is what the subscription has delivered last. Otherwise 0, and it is remembered.
int32 is_dup_event(void *subscription, TessaryServerInfo *info);

// Like strcmp. NULL equals itself and comes after every text.
int32 m_strcmp(const char *left, const char *right);

ZORP_END

namespace zorp10 {

inline constexpr char server_trace_source[] = "api/virtual_server"; // under which the debug trace knows these subscriptions

} // namespace zorp10
