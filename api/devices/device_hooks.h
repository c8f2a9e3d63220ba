// What the device family exports beside its operations.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

// The place where a server's text would be translated for the client, in its own bytes. It changes nothing.
void TranslateBufServerToClient(int32 code, char *text, uint64 length);

// Sets both flags, and at most one of them to 1.
void classify_event(int32 id, int32 *active, int32 *error);

void trpc_callback_DEV_getEvents(zorpcore_event *event, void *subscription);

ZORP_END

namespace zorp10 {

// Passes a text through the hook above, unless it is NULL.
void translate_for_client(char *text);

} // namespace zorp10
