#include "api/relocation/address.h"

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

} // namespace

Address address_for_others(const char *destination, TessaryServerHandle *connection)
{
    const std::vector<in_addr> own = resolve_own_name();
    const bool is_here = std::string_view(destination).starts_with("127.0") || std::ranges::count(own, destination, text_of) > 0;
    if (own.empty() || !is_here) return {TESSARY_RESULT_OK, destination};
    Text address;
    const TessaryResult read = read_address(connection, address);
    return {read, address && *address != ' ' ? address.get() : text_of(own.back())};
}

} // namespace zorp10::relocation
