#include "api/relocation/address.h"

#include <memory>
#include <vector>

#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

namespace zorp10::relocation {
namespace {

std::vector<std::string> addresses_of_this_machine()
{
    char name[1024] = "";
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo *first = nullptr;
    if (gethostname(name, sizeof name - 1) != 0 || getaddrinfo(name, nullptr, &wanted, &first) != 0) return {};
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> answer(first, freeaddrinfo);

    std::vector<std::string> addresses;
    for (const addrinfo *found = first; found; found = found->ai_next) {
        char text[INET_ADDRSTRLEN];
        if (inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in *>(found->ai_addr)->sin_addr, text, sizeof text))
            addresses.push_back(text);
    }
    return addresses;
}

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
    const std::vector<std::string> own = addresses_of_this_machine();
    const bool is_here = std::string_view(destination).starts_with("127.0") || std::ranges::count(own, destination) > 0;
    if (own.empty() || !is_here) return destination;
    const Text address = address_in_settings(connection);
    return address && *address != ' ' ? address.get() : own.back();
}

} // namespace zorp10::relocation
