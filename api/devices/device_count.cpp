// How many devices a server drives.
#include "api/shared/outcome.h"
#include "layers.h"

using namespace zorp10;

TessaryResult trpc_blocking_DEV_getNumDevices(TessaryServerHandle *server_handle, int32 *num_devices, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!num_devices) return TESSARY_RESULT_BAD_PARAM;
    *num_devices = trpc_physical_DEV_getNumDevices(server_handle, nullptr);

    // Callers look for the server's own codes in the count, and its system error is one of them.
    const auto code = static_cast<TessaryResult>(*num_devices);
    return code == TESSARY_RESULT_SYSTEM_ERROR ? TESSARY_RESULT_OK : failure_if_unknown(code);
}
