// Restarting, shutting down, resetting and renaming the server.
#include "api/shared/attributes.h"
#include "api/shared/credentials.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "services/call_terms.h"

using namespace zorp10;

namespace {

constexpr int32 seconds_to_go_down = 64;
constexpr int32 seconds_to_schedule = 8;

// A server that does as it is told may be gone before it answers. So losing it is a success, but only after the request.
template <class Call, class... Inputs>
TessaryResult take_down(int32 seconds, Call *call, TessaryServerHandle *server, Inputs... inputs)
{
    const CallTerms terms(server, {.seconds = seconds});
    const TessaryResult result = call_as_user(call, server, inputs...);
    const bool unanswered = is_out_of_reach(result) || result == TESSARY_RESULT_CANCELED;
    return unanswered && request_went_out() ? TESSARY_RESULT_OK : result;
}

} // namespace

TessaryResult trpc_blocking_SERVER_restart(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return take_down(seconds_to_go_down, trpc_physical_SERVER_restart, server_handle);
}

TessaryResult trpc_blocking_SERVER_reboot(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return take_down(seconds_to_go_down, trpc_physical_SERVER_reboot, server_handle);
}

TessaryResult trpc_blocking_SERVER_waitAndRestart(TessaryServerHandle *server_handle, boolean do_reboot, int32 delay_seconds,
                                                  TessaryNBTicket *)
{
    return take_down(seconds_to_schedule, trpc_physical_SERVER_waitAndRestart, server_handle, do_reboot, delay_seconds);
}

TessaryResult trpc_blocking_SERVER_shutdown(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return take_down(seconds_to_go_down, trpc_physical_SERVER_shutdown, server_handle);
}

TessaryResult trpc_blocking_SERVER_clear(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return take_down(seconds_to_go_down, trpc_physical_SERVER_clear, server_handle);
}

TessaryResult trpc_blocking_SERVER_restoreDefaults(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_SERVER_restoreDefaults, server_handle);
}

TessaryResult trpc_blocking_SERVER_restoreNetworkFactoryDefaults(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_SERVER_restoreNetworkFactoryDefaults, server_handle);
}

TessaryResult trpc_blocking_SERVER_clearVideoMailboxJobs(TessaryServerHandle *server_handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_SERVER_clearVideoMailboxJobs, server_handle);
}

TessaryResult trpc_blocking_SERVER_setServerName(TessaryServerHandle *server_handle, const char *new_name, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!new_name) return TESSARY_RESULT_BAD_PARAM;
    ListBuilder builder;
    for (const char *const key : {"XJ7_SERVER", "smb_server_name", "dnsresolver_dns_hostname"}) builder.add(key, new_name);
    const AttributeList names = builder.finish();

    Session settings(server_handle, ATTR_openSession, ATTR_closeSession);
    if (failed(settings.result())) return settings.result();
    const TessaryResult written = ATTR_setMultipleDefaults(settings, 0, names.get(), nullptr);
    return first_failure(written, settings.close());
}
