// How many users and user classes the server has.
#include "layers.h"

namespace {

// The server answers the number itself, or a result below 0, which the caller gets in both places.
template <class Handle>
TessaryResult count(int32 physical(Handle *, TessaryNBTicket *), Handle *handle, int32 *number)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!number) return TESSARY_RESULT_BAD_PARAM;
    *number = physical(handle, nullptr);
    return *number < 0 ? static_cast<TessaryResult>(*number) : TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_AUTH_getNumClasses(TessaryServerHandle *server_handle, int32 *num_classes, TessaryNBTicket *)
{
    return count(trpc_physical_AUTH_getNumClasses, server_handle, num_classes);
}

TessaryResult trpc_blocking_AUTH_getNumUsers(TessarySessionHandle *handle, int32 *num_users, TessaryNBTicket *)
{
    return count(trpc_physical_AUTH_getNumUsers, handle, num_users);
}
