#include "api/relocation/address.h"

#include <zorp10/init.h>

#include "api/discovery/addresses.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

namespace zorp10::relocation {
namespace {

// One that the server refuses to tell has no value.
TessaryResult read_setting(Session &settings, const std::string &key, Text &value)
{
    const TessaryResult read = ask(ATTR_getDefault, settings, 0, key.c_str(), value.out());
    if (failed(read)) value.reset();
    return failure_if_unknown(read);
}

// The address stays NULL if it doesn't say.
TessaryResult read_address(TessaryServerHandle *server, Text &address)
{
    Session settings(server, ATTR_openSession, ATTR_closeSession);
    if (failed(settings.result())) return failure_if_unknown(settings.result());
    for (const std::string interface : {"eth0", "tr0"}) {
        Text enabled;
        TessaryResult read = read_setting(settings, interface + "_enabled", enabled);
        if (are_equal(enabled.get(), "yes")) read = read_setting(settings, interface + "_ip_address", address);
        if (failed(read) || address) return read;
    }
    return TESSARY_RESULT_OK;
}

// Whatever name the application has used.
bool is_reached_over_loopback(TessaryServerHandle *server)
{
    Text text;
    INIT_getConnectedAddress(server, text.out());
    const std::string_view address = text ? text.get() : "";
    return address == "::1" || address.starts_with("127.") || address.starts_with("::ffff:127.");
}

// Only such an address means the same on every machine.
bool leads_elsewhere(const char *address) { return is_valid_ip(address) && number_of(address) >> 24 != IN_LOOPBACKNET; }

} // namespace

Address address_for_source(const Route &route, TessaryServerHandle *destination)
{
    const std::vector<in_addr> own = resolve_own_name();
    const bool is_here = is_reached_over_loopback(destination) || std::ranges::count(own, route.destination, text_of) > 0;
    if (!is_here) return {TESSARY_RESULT_OK, route.destination};
    TessaryResult read = TESSARY_RESULT_OK;
    std::string address = route.destination;
    if (!own.empty()) {
        Text told;
        read = read_address(destination, told);
        address = told && *told != ' ' ? told.get() : text_of(own.back());
    }
    if (!leads_elsewhere(address.c_str()) && !is_reached_over_loopback(route.source->server_handle)) return {read, std::nullopt};
    return {read, address};
}

} // namespace zorp10::relocation
