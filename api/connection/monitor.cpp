// Watches a server over a second connection, so that its checks neither wait for other calls nor delay them.
#include <algorithm>

#include <netinet/in.h>

#include "api/connection/service_call.h"
#include "api/shared/results.h"
#include "layers.h"
#include "services/call_terms.h"
#include "services/waiting.h"

using namespace zorp10;

namespace {

constexpr int32 default_poll = 24; // seconds
constexpr int32 default_timeout = 96;
constexpr int32 shortest_connect = 32;
constexpr int32 longest_connect = 256;

// Where the watched connection really leads: its record may hold a port that was only asked for.
int32 port_of(TessaryServerHandle *handle)
{
    sockaddr *peer = nullptr;
    socklen_t length = 0;
    if (tessary_get_connection_address(read(handle->uid), &peer, &length) < 0) return -1;
    return ntohs(peer->sa_family == AF_INET6 ? reinterpret_cast<sockaddr_in6 *>(peer)->sin6_port
                                             : reinterpret_cast<sockaddr_in *>(peer)->sin_port);
}

// TESSARY_RESULT_OK while the server answers.
TessaryResult check(TessaryServerHandle *watched, TessaryServerHandle *second, int32 timeout_seconds, TessaryNBTicket *ticket)
{
    // The oldest protocol has no ping.
    if (second->trpc_version < 2) {
        int32 classes = 0;
        const CallTerms terms(second, {.seconds = timeout_seconds});
        return failed(AUTH_getNumClasses(second, &classes, nullptr)) ? TESSARY_RESULT_HOST_UNREACHABLE : TESSARY_RESULT_OK;
    }
    // A ping would wake it.
    if (read(watched->trpc_version) > 14 && check_monitor_host_status(second->uid)) return TESSARY_RESULT_OK;

    const int32 code = service_call(second, "trpc_ping", nullptr, timeout_seconds, ticket);
    if (code >= 0) return TESSARY_RESULT_OK;
    tessary_trace1(__FILE__, __LINE__, "INIT_monitorServer: trpc_call returns error %d\n", code);
    if (code == ZORPCORE_CANCELLED) return TESSARY_RESULT_CANCELED;
    // The core learns of the failure for either connection.
    tessary_client_trpc_map_return_codes(code, second, "INIT_monitorServer");
    return tessary_client_trpc_map_return_codes(code, watched, "INIT_monitorServer");
}

} // namespace

// Gives the reason for which the watch ended.
TessaryResult trpc_blocking_INIT_monitorServer(TessaryServerHandle *handle, int32 poll_seconds, int32 timeout_seconds,
                                               TessaryNBTicket *nbticket)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    forbid_repetition(); // a lost connection is what the application wants to hear of
    if (poll_seconds < 1) poll_seconds = default_poll;
    if (timeout_seconds < 1) timeout_seconds = default_timeout;

    const char *const protocol = tessary_is_tls(handle) ? "trpc/ssl" : "trpc";
    TessaryServerHandle second{};
    const int32 connect_timeout = std::clamp(timeout_seconds, shortest_connect, longest_connect);
    if (failed(INIT_connectToNonStandardServer(read(handle->hostname), nullptr, nullptr, protocol, port_of(handle), -1,
                                               connect_timeout, &second, nullptr)))
        return TESSARY_RESULT_HOST_UNREACHABLE;

    TessaryResult result = TESSARY_RESULT_OK;
    while (!failed(result)) {
        pause(poll_seconds, nbticket);
        result = nb_is_canceled(nbticket) ? TESSARY_RESULT_CANCELED : check(handle, &second, timeout_seconds, nbticket);
    }
    INIT_disconnectFromServer(&second, nullptr);
    return result;
}
