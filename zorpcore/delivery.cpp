#include "delivery.h"

#include <algorithm>

#include <linux/tcp.h> // knows more than the C library's header, and can't be included beside it
#include <netinet/in.h>
#include <sys/socket.h>

namespace zorpcore {

// A host whose program reads nothing takes no more data, but acknowledges the probes that the system sends from time to time.
// One of them may look unanswered just because it has only gone out.
Delivery delivery_of(int socket)
{
    tcp_info info{};
    socklen_t size = sizeof info;
    if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return {};
    return {.arrived = info.tcpi_bytes_acked + info.tcpi_delivered, // only the latter grows while a lost packet is missing
            .complete = info.tcpi_unacked == 0 && info.tcpi_notsent_bytes == 0,
            .received = info.tcpi_bytes_received,
            .quiet = std::chrono::milliseconds(std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv)),
            .unanswered = info.tcpi_unacked > 0 || info.tcpi_probes > 1};
}

} // namespace zorpcore
