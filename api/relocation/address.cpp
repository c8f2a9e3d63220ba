#include "api/relocation/address.h"

#include "api/discovery/addresses.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

namespace zorp10::relocation {
namespace {

Text setting(Session &settings, const std::string &key)
{
    Text value;
    if (failed(ATTR_getDefault(settings, 0, key.c_str(), value.out(), nullptr))) value.reset();
    return value;
}

// NULL: it doesn't say.
Text address_in_settings(TessaryServerHandle *server)
{
    Session settings(server, ATTR_openSession, ATTR_closeSession);
    if (failed(settings.result())) return nullptr;
    for (const std::string interface : {"eth0", "tr0"}) {
        const Text enabled = setting(settings, interface + "_enabled");
        if (!are_equal(enabled.get(), "yes")) continue;
        if (Text address = setting(settings, interface + "_ip_address")) return address;
    }
    return nullptr;
}

} // namespace

std::string address_for_others(const char *destination, TessaryServerHandle *connection)
{
    const std::vector<in_addr> own = resolve_own_name();
    const bool is_here = std::string_view(destination).starts_with("127.0") || std::ranges::count(own, destination, text_of) > 0;
    if (own.empty() || !is_here) return destination;
    const Text address = address_in_settings(connection);
    return address && *address != ' ' ? address.get() : text_of(own.back());
}

} // namespace zorp10::relocation
