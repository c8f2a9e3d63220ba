// The operations that list print servers.
#include "api/discovery/search.h"
#include "api/discovery/addresses.h"
#include "api/shared/results.h"
#include "services/records.h"

using namespace zorp10;

namespace {

constexpr int32 usual_rate = 5000; // datagrams a second

// The short form of a server. Its texts are the full record's own.
TessaryDiscoveredQuarn shortened(const TessaryDiscoveredQuarnEx &server)
{
    const bool has_device = server.num_devices > 0 && server.device_pretty_names;
    return {server.ip_address, server.server_name, has_device ? server.device_pretty_names[0] : nullptr};
}

TessaryDiscoveredQuarn **new_short_list(const std::vector<Server> &servers)
{
    if (servers.empty()) return nullptr;
    const auto short_copy = [](const Server &server) {
        const TessaryDiscoveredQuarn record = shortened(*server);
        return copy_of(&record);
    };
    return OwnedArray<TessaryDiscoveredQuarn *>::of(servers, short_copy).release();
}

// Searches and hands on what was found.
template <class HandOn>
TessaryResult run(const Search &wanted, HandOn hand_on)
try {
    Found found = search(wanted);
    hand_on(found);
    return found.result;
} catch (const std::exception &) { // no memory, no socket or no thread left
    return TESSARY_RESULT_SYSTEM_ERROR;
}

} // namespace

TessaryResult trpc_blocking_DISCOV_getQuarnList(int32 timeout_seconds, int32 packets_per_second, const char *ip_lo,
                                                const char *ip_hi, TessaryAttributes *,
                                                void (*callback)(TessaryDiscoveredQuarnEx *, void *), void *local_state,
                                                TessaryDiscoveredQuarnEx ***quarns, int32 *num_quarns, TessaryNBTicket *nbticket)
{
    if (quarns) clear(quarns, num_quarns);
    const int32 rate = packets_per_second == -1 ? usual_rate : packets_per_second;
    Search wanted{timeout_seconds, rate, ip_lo, ip_hi, {}, nbticket};
    if (callback) wanted.report = [=](TessaryDiscoveredQuarnEx *server) { callback(server, local_state); };
    return run(wanted, [=](Found &found) {
        if (quarns && !found.servers.empty())
            OwnedArray<TessaryDiscoveredQuarnEx *>::of(found.servers).hand_to(quarns, num_quarns);
    });
}

TessaryResult trpc_blocking_DISCOV_getQuarnListEx(int32 timeout_seconds, TessaryDiscoveredQuarn ***quarns, int32 *num_quarns,
                                                  const char *ip_lo, const char *ip_hi, TessaryNBTicket *nbticket)
{
    if (!quarns || !num_quarns) return TESSARY_RESULT_BAD_PARAM;
    *num_quarns = 0;
    return run({timeout_seconds, usual_rate, ip_lo, ip_hi, {}, nbticket}, [=](const Found &found) {
        *num_quarns = static_cast<int32>(found.servers.size());
        if (failed(found.result)) return;
        *quarns = new_short_list(found.servers);
    });
}

TessaryResult trpc_blocking_DISCOV_getQuarnListExCallback(int32 timeout_seconds, const char *ip_lo, const char *ip_hi,
                                                          void (*callback)(TessaryDiscoveredQuarn *, void *), void *local_state,
                                                          TessaryNBTicket *)
{
    Search wanted{timeout_seconds, usual_rate, ip_lo, ip_hi, {}, nullptr};
    if (callback)
        wanted.report = [=](const TessaryDiscoveredQuarnEx *found) {
            TessaryDiscoveredQuarn server = shortened(*found);
            callback(&server, local_state);
        };
    return run(wanted, [](const Found &) {});
}

TessaryResult trpc_blocking_DISCOV_isHostLocal(const char *host, int32 *flag, TessaryNBTicket *)
{
    if (!host || !flag) return TESSARY_RESULT_BAD_PARAM;
    *flag = 0;
    is_host_local(host, flag);
    return TESSARY_RESULT_OK;
}
