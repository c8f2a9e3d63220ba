#include "api/discovery/sender.h"

#include <chrono>
#include <thread>

#include <arpa/inet.h>

#include "api/discovery/addresses.h"
#include "api/discovery/messages.h"
#include "api/shared/local_files.h"

namespace zorp10 {

std::optional<Range> read_range(const char *ip_lo, const char *ip_hi)
{
    uint32 broadcast = 0;
    const int32 directed = isDirectedBroadcast(ip_lo, &broadcast);
    if (directed == 1) return Range{ntohl(broadcast), ntohl(broadcast), true};
    if (directed == -1)
        to_standard_error("ERROR: Directed Broadcast IP: %s is invalid\n", ip_lo);
    else if (!is_valid_ip(ip_hi))
        to_standard_error("ERROR: ip_hi: %s is invalid\n", ip_hi);
    else if (!is_valid_ip(ip_lo))
        to_standard_error("ERROR: ip_lo: %s is invalid\n", ip_lo);
    else
        return Range{number_of(ip_lo), number_of(ip_hi), number_of(ip_lo) == INADDR_BROADCAST};
    return {};
}

void ask(std::stop_token stop, const Questions &questions, int probe_socket, int snmp_socket)
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds window_length(100);
    const auto end = Clock::now() + std::chrono::seconds(questions.seconds);
    auto window = Clock::now();
    int64 sent = 0; // in this window

    for (uint32 address = questions.range.first; !stop.stop_requested(); ++address) {
        if (questions.packets_per_second != 0 && sent > questions.packets_per_second / 10) {
            std::this_thread::sleep_until(window + window_length);
            window = Clock::now();
            sent = 0;
        }
        send_to(probe_socket, probe, {htonl(address)}, probe_port);
        send_to(snmp_socket, questions.snmp_query, {htonl(address)}, snmp_port);
        sent += 2;
        if (address >= questions.range.last || Clock::now() > end) return;
    }
}

// Datagrams get lost on any network, so one that can't even be sent is no error.
void send_to(int socket, std::string_view datagram, in_addr address, in_port_t port)
{
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_port = htons(port);
    to.sin_addr = address;
    sendto(socket, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr *>(&to), sizeof to);
}

} // namespace zorp10
