// IPv4 addresses as dotted texts, and the addresses of this machine.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include <netinet/in.h>

#include <zorp10/common.h>

ZORP_BEGIN

// Lists hold pointers to addresses of 4 bytes in network byte order, and a NULL at their end.
char **getIPs(void); // of the interfaces that can broadcast. Valid until the next call, so calls may not overlap
char **getIPs_new(void);
char **getIPs_old(void); // what the resolver knows of this machine's name, or NULL. Valid until this thread's next call
void free_addr_list(char **list);
int32 numAddresses(char **list);
int32 isLocalIp(const char *address, char **list);

int32 is_host_local(const char *host, int32 *flag); // sets the flag when host names this machine; always 0
int32 is_valid_ip(const char *text);
int32 inIpRange(const char *address, const char *ip_lo, const char *ip_hi); // both ends included
// 1: an address with a prefix length or a mask, whose broadcast address it gives; 0: a plain address; -1: neither.
int32 isDirectedBroadcast(const char *text, uint32 *broadcast);

ZORP_END

namespace zorp10 {

struct FreeAddresses {
    void operator()(char **list) const { free_addr_list(list); }
};
using Addresses = std::unique_ptr<char *, FreeAddresses>;

// What getIPs gives, as a list of the caller's own. Searches may overlap, so each has one.
Addresses broadcast_addresses();

std::vector<in_addr> resolve_own_name(); // what getIPs_old gives

std::string text_of(in_addr address);
uint32 number_of(const char *valid_ip); // its first number highest

} // namespace zorp10
