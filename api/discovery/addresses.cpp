#include "api/discovery/addresses.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include "zorpcore.h"

namespace {

using Octets = std::array<long, 4>;

// Reads decimal numbers with the given characters between them, and says how many there are.
std::size_t read_numbers(const char *text, std::string_view separators, std::span<long> numbers)
{
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        if (i > 0 && *text++ != separators[i - 1]) return i;
        char *end = nullptr;
        numbers[i] = std::strtol(text, &end, 10);
        if (end == text) return i;
        text = end;
    }
    return numbers.size();
}

bool read_octets(const char *text, Octets &octets) { return read_numbers(text, "...", octets) == octets.size(); }

bool are_valid(std::span<const long> octets)
{
    return std::ranges::all_of(octets, [](long octet) { return octet >= 0 && octet <= 255; }) &&
           std::ranges::any_of(octets, [](long octet) { return octet != 0; });
}

uint32 join(std::span<const long> octets)
{
    uint32 number = 0;
    for (const long octet : octets) number = number << 8 | static_cast<uint32>(octet);
    return number;
}

bool is_everywhere(const char *address) { return std::strcmp(address, "255.255.255.255") == 0; }

std::vector<in_addr> read_interfaces()
{
    ifaddrs *interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return {{htonl(INADDR_LOOPBACK)}};
    std::vector<in_addr> found;
    for (const ifaddrs *one = interfaces; one; one = one->ifa_next)
        if (one->ifa_flags & IFF_BROADCAST && one->ifa_addr && one->ifa_addr->sa_family == AF_INET)
            found.push_back(reinterpret_cast<const sockaddr_in *>(one->ifa_addr)->sin_addr);
    freeifaddrs(interfaces);
    return found;
}

zorp10::Addresses list_of(const std::vector<in_addr> &found)
{
    zorp10::Addresses list(static_cast<char **>(tessary_core_calloc(static_cast<int32>(found.size() + 1), sizeof(char *))));
    for (std::size_t i = 0; list && i < found.size(); ++i) {
        char *const copy = list.get()[i] = static_cast<char *>(tessary_core_malloc(sizeof found[i]));
        if (!copy) break;
        std::memcpy(copy, &found[i], sizeof found[i]);
    }
    return list;
}

} // namespace

namespace zorp10 {

std::vector<in_addr> resolve_own_name()
{
    char name[1024] = "";
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM; // else each address comes once for every kind of socket
    addrinfo *first = nullptr;
    if (gethostname(name, sizeof name - 1) != 0 || getaddrinfo(name, nullptr, &wanted, &first) != 0) return {};
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> answers(first, freeaddrinfo);

    std::vector<in_addr> found;
    for (const addrinfo *one = first; one; one = one->ai_next)
        found.push_back(reinterpret_cast<const sockaddr_in *>(one->ai_addr)->sin_addr);
    return found;
}

std::string text_of(in_addr address)
{
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &address, text, sizeof text);
    return text;
}

Addresses broadcast_addresses() { return list_of(read_interfaces()); }

uint32 number_of(const char *valid_ip)
{
    Octets octets{};
    read_octets(valid_ip, octets);
    return join(octets);
}

} // namespace zorp10

char **getIPs() { return getIPs_new(); }

char **getIPs_new()
{
    static zorp10::Addresses host_addrs;
    host_addrs = zorp10::broadcast_addresses();
    return host_addrs.get();
}

char **getIPs_old()
{
    thread_local zorp10::Addresses host_addrs;
    const std::vector<in_addr> found = zorp10::resolve_own_name();
    host_addrs = found.empty() ? nullptr : list_of(found);
    return host_addrs.get();
}

void free_addr_list(char **list)
{
    for (char **address = list; address && *address; ++address) tessary_core_free(*address);
    tessary_core_free(list);
}

int32 numAddresses(char **list)
{
    int32 count = 0;
    while (list && list[count]) ++count;
    return count;
}

int32 isLocalIp(const char *address, char **list)
{
    for (; list && *list; ++list) {
        char text[INET_ADDRSTRLEN];
        if (inet_ntop(AF_INET, *list, text, sizeof text) && std::strcmp(text, address) == 0) return 1;
    }
    return 0;
}

int32 is_host_local(const char *host, int32 *flag)
{
    char name[1024];
    if (std::strcmp(host, "127.0.0.1") == 0)
        *flag = 1;
    else if (gethostname(name, sizeof name) == 0 &&
             (std::strcmp(host, name) == 0 || isLocalIp(host, zorp10::broadcast_addresses().get())))
        *flag = 1;
    return 0;
}

int32 is_valid_ip(const char *text)
{
    Octets octets;
    return read_octets(text, octets) && are_valid(octets);
}

int32 inIpRange(const char *address, const char *ip_lo, const char *ip_hi)
{
    if (is_everywhere(ip_lo) || is_everywhere(ip_hi)) return 1;
    Octets wanted, first, last;
    return read_octets(address, wanted) && read_octets(ip_lo, first) && read_octets(ip_hi, last) && first <= wanted &&
           wanted <= last;
}

int32 isDirectedBroadcast(const char *text, uint32 *broadcast)
{
    std::array<long, 8> numbers{};
    const std::size_t count = read_numbers(text, ".../...", numbers);
    if (count == 4) return 0;
    const std::span address = std::span(numbers).first(4);
    const std::span mask = std::span(numbers).last(4);
    if (!are_valid(address)) return -1;

    uint32 hosts = 0;
    if (const long prefix = numbers[4]; count == 5 && prefix >= 0 && prefix <= 32)
        hosts = static_cast<uint32>(0xffffffffULL >> prefix);
    else if (count == 8 && are_valid(mask))
        hosts = ~join(mask);
    else
        return -1;
    *broadcast = htonl(join(address) | hosts);
    return 1;
}
