// What a device does in the name of the connection's user: printing the server's own pages, and diagnostics.
#include "api/shared/credentials.h"
#include "api/shared/fallback.h"
#include "layers.h"

using namespace zorp10;

namespace {

// The older call is the newer one without the user.
template <class... Arguments>
TessaryResult print(auto newer, auto older, TessaryServerHandle *handle, Arguments... arguments)
{
    return with_fallback([&] { return call_as_user(newer, handle, arguments...); },
                         [&] { return older(handle, arguments..., nullptr); });
}

} // namespace

TessaryResult trpc_blocking_DEV_printPage(TessaryServerHandle *server_handle, int32 device_index, TessaryPage page,
                                          TessaryNBTicket *)
{
    return print(trpc_physical_DEV_printPage2, trpc_physical_DEV_printPage, server_handle, device_index, page);
}

TessaryResult trpc_blocking_DEV_printAlignmentPage(TessaryServerHandle *server_handle, int32 device_index, const char *tray_name,
                                                   int32 duplex, const char *pageSize, TessaryNBTicket *)
{
    return print(trpc_physical_DEV_printAlignmentPage2, trpc_physical_DEV_printAlignmentPage, server_handle, device_index,
                 tray_name, duplex, pageSize);
}

TessaryResult trpc_blocking_DEV_printAlignmentConfirmationPage(TessaryServerHandle *server_handle, int32 device_index,
                                                               const char *tray_name, int32 duplex, const char *pageSize,
                                                               TessaryNBTicket *)
{
    return print(trpc_physical_DEV_printAlignmentConfirmationPage2, trpc_physical_DEV_printAlignmentConfirmationPage,
                 server_handle, device_index, tray_name, duplex, pageSize);
}

TessaryResult trpc_blocking_DEV_diagnostic(TessaryServerHandle *server_handle, int32 device_index,
                                           TessaryDeviceDiagnostic diagnostic_type, int32 time, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_DEV_diagnostic, server_handle, device_index, diagnostic_type, time);
}
