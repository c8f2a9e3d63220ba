// Calls that every server answers, whatever services it offers: about the connection and the server itself.
#pragma once

#include "services/tag.h"
#include "services/call.h"

namespace zorp10 {

// The request is a plain text or none. The answer is the core's return code; below 0 it may be the server's own.
inline int32 service_call(TessaryServerHandle *handle, const char *name, const char *text, int32 timeout_seconds,
                          TessaryNBTicket *ticket, CoreBlock *reply = nullptr, int32 idle_seconds = 0)
{
    char *answer = nullptr;
    const int32 length = text ? static_cast<int32>(std::strlen(text) + 1) : 0;
    const int32 code = trpc_call(read(handle->uid), name, text, length, nullptr, &answer, read(handle->trpc_version), 0, 0,
                                 timeout_seconds, idle_seconds, 0, nullptr, ticket, core_tag);
    CoreBlock received(answer);
    if (reply) *reply = std::move(received);
    return code;
}

} // namespace zorp10
