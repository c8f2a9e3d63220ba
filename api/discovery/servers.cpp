#include "api/discovery/servers.h"

#include <algorithm>
#include <bit>
#include <new>

namespace zorp10 {

Server new_server(std::string_view name)
{
    Server server = new_record<TessaryDiscoveredQuarnEx>();
    server->server_name = new_text(name).release();
    return server;
}

void set_address(TessaryDiscoveredQuarnEx &server, std::string_view address)
{
    tessary_core_free(std::exchange(server.ip_address, new_text(address).release()));
}

void add_device(TessaryDiscoveredQuarnEx &server, std::string_view name)
{
    Text copy = new_text(name);
    // The array doubles whenever it is full, so that a long list isn't copied for each name.
    const auto count = static_cast<uint32>(server.num_devices);
    if (count == 0 || std::has_single_bit(count)) {
        const auto size = static_cast<int32>(std::max(1u, 2 * count) * sizeof(char *));
        void *const names = tessary_core_realloc(server.device_pretty_names, size);
        if (!names) throw std::bad_alloc();
        server.device_pretty_names = static_cast<char **>(names);
    }
    server.device_pretty_names[count] = copy.release();
    ++server.num_devices;
}

} // namespace zorp10
