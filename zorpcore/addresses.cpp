/*
 * Compares the addresses of hosts and asks the kernel about them through short-lived datagram
 * sockets. Binding such a socket shows whether an address belongs to this host, and connecting one
 * shows which local address the kernel would send from, without a packet leaving. Addresses that
 * aren't AF_INET are read as IPv6, so callers must pass one of these two families.
 */
#include "addresses.h"

#include <cerrno>
#include <cstring>

#include <netinet/in.h>

#include "stream.h"

namespace zorpcore {

namespace {

bool is_link_local(const sockaddr_storage &address)
{
    if (address.ss_family == AF_INET)
        return ntohl(reinterpret_cast<const sockaddr_in &>(address).sin_addr.s_addr) >> 16 == 0xa9fe; // 169.254
    return IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6 &>(address).sin6_addr);
}

} // namespace

bool same_host(const sockaddr_storage &one, const sockaddr_storage &other)
{
    // Ports and scopes don't count. An IPv4 address and the same one mapped into IPv6 differ in
    // family and so are taken for different hosts.
    if (one.ss_family != other.ss_family) return false;
    if (one.ss_family == AF_INET) {
        const auto &a = reinterpret_cast<const sockaddr_in &>(one).sin_addr;
        const auto &b = reinterpret_cast<const sockaddr_in &>(other).sin_addr;
        return std::memcmp(&a, &b, sizeof a) == 0;
    }
    const auto &a = reinterpret_cast<const sockaddr_in6 &>(one).sin6_addr;
    const auto &b = reinterpret_cast<const sockaddr_in6 &>(other).sin6_addr;
    return std::memcmp(&a, &b, sizeof a) == 0;
}

bool is_own_address(const sockaddr_storage &address, socklen_t size)
{
    const Descriptor probe(::socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // Only EADDRNOTAVAIL is a clear no. A port already in use, for instance, makes bind fail too,
    // though the address is this host's.
    return ::bind(probe.number(), reinterpret_cast<const sockaddr *>(&address), size) == 0 || errno != EADDRNOTAVAIL;
}

// A host whose network is just coming up may have only a link-local address, from which nothing gets beyond the link.
bool has_way_to(const sockaddr_storage &address, socklen_t size)
{
    const Descriptor probe(::socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_storage from{};
    socklen_t from_size = sizeof from;
    // connect makes the kernel choose a route and a source address, which getsockname then reads.
    // A link-local source is good enough only for a link-local target.
    return ::connect(probe.number(), reinterpret_cast<const sockaddr *>(&address), size) == 0 &&
           getsockname(probe.number(), reinterpret_cast<sockaddr *>(&from), &from_size) == 0 &&
           (is_link_local(address) || !is_link_local(from));
}

} // namespace zorpcore
