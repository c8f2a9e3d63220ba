// What two hosts' addresses say of the way between them. Nothing is sent.
#pragma once

#include <sys/socket.h>

namespace zorpcore {

bool same_host(const sockaddr_storage &one, const sockaddr_storage &other);

// Whether this host has the address now. When in doubt, it has.
bool is_own_address(const sockaddr_storage &address, socklen_t size);

// Whether this host has an address from which the other one may be reached. When in doubt, it has none.
bool has_way_to(const sockaddr_storage &address, socklen_t size);

} // namespace zorpcore
