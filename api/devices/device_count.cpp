// How many devices a server drives.
#include "layers.h"

TessaryResult trpc_blocking_DEV_getNumDevices(TessaryServerHandle *server_handle, int32 *num_devices, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!num_devices) return TESSARY_RESULT_BAD_PARAM;
    *num_devices = trpc_physical_DEV_getNumDevices(server_handle, nullptr);

    // Only these say that no answer came. Callers look for any other code in the count.
    switch (*num_devices) {
    case TESSARY_RESULT_CONNECTION_FAILED:
    case TESSARY_RESULT_PROTOCOL_ERROR:
    case TESSARY_RESULT_INVALID_HANDLE:
    case TESSARY_RESULT_TIMEOUT: return static_cast<TessaryResult>(*num_devices);
    default: return TESSARY_RESULT_OK;
    }
}
