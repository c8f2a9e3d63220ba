#include "api/service_call.h"

#include "core/tag.h"

namespace zorp10 {

int32 call_service(TessaryServerHandle *handle, const char *name, int32 timeout_seconds, TessaryNBTicket *ticket,
                   const char *request, CoreBlock *reply)
{
    const int32 length = request ? static_cast<int32>(std::strlen(request)) + 1 : 0;
    char *answer = nullptr;
    const int32 code = trpc_call(read(handle->uid), name, request, length, nullptr, &answer, read(handle->trpc_version), 0, 0,
                                 timeout_seconds, 0, 0, nullptr, ticket, core_tag);
    CoreBlock unread;
    (reply ? *reply : unread).reset(answer);
    return code;
}

} // namespace zorp10
