// Asks every address of a range for its server, at a bounded rate.
#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include <netinet/in.h>

#include <zorp10/common.h>

namespace zorp10 {

struct Range {
    uint32 first; // as numbers, so that they can be compared
    uint32 last;
    bool broadcast; // one broadcast address, not hosts
};
// Without a range, standard error says which text is at fault.
std::optional<Range> read_range(const char *ip_lo, const char *ip_hi);

struct Questions {
    Range range;
    int32 seconds;            // no address is asked later
    int32 packets_per_second; // 0: no limit
    std::string snmp_query;
};
void ask(std::stop_token stop, const Questions &questions, int probe_socket, int snmp_socket);

inline constexpr in_port_t probe_port = 9906;
inline constexpr in_port_t snmp_port = 161;
void send_to(int socket, std::string_view datagram, in_addr address, in_port_t port);

} // namespace zorp10
