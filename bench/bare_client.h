// What transfers are held against: a plain socket that says to the print server what the library says.
#pragma once

#include <fcntl.h>

#include "bare_socket.h"
#include "cipher.h"
#include "make_frame.h"
#include "printserver.h"

namespace bench {

namespace protocol = zorpcore::protocol;
using zorpcore::Bytes;
using zorpcore::Value;
using zorpcore::Writer;

struct OpenFile {
    OpenFile(const std::string &path, int flags) : descriptor(open(path.c_str(), flags, 0600))
    {
        expect(descriptor >= 0, "open");
    }
    ~OpenFile() { close(descriptor); }
    OpenFile(const OpenFile &) = delete;
    const int descriptor;
};

class BareClient {
public:
    static constexpr std::size_t answer_size = 23; // with nothing but a result

    explicit BareClient(const printserver::PrintServer &server) : socket_(socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(server.port()));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int on = 1;
        expect(connect(socket_, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0, "connect");
        setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const Bytes hello = make_frame(
            protocol::Kind::hello, 0, [](Writer &to) { protocol::Hello{.key = zorpcore::KeyExchange().public_key()}.write(to); });
        send_all(socket_, hello.data(), hello.size());
        receive(make_frame(protocol::Kind::welcome, 0, [](Writer &to) { protocol::Welcome().write(to); }).size());
        receive(protocol::Header::size + sizeof(std::int32_t)); // the event channel is up
    }
    ~BareClient() { close(socket_); }
    BareClient(const BareClient &) = delete;

    // For a family whose version is 1.minor. The values are in the order of the wire.
    static Bytes request_for(std::string_view name, std::int32_t minor, const std::vector<Value> &values, bool one_way = false)
    {
        protocol::Call call{.name = name, .fingerprint = "match", .version = 20, .major = 1, .minor = minor, .request = {}};
        call.one_way = one_way;
        return make_frame(protocol::Kind::call, 1, [&](Writer &to) {
            call.write(to);
            to.raw(zorpcore::write_body(values, nullptr, false));
        });
    }

    // A push has a reply of size 0.
    void exchange(const Bytes &request, std::size_t reply)
    {
        send_all(socket_, request.data(), request.size());
        receive(reply);
    }
    const Bytes &reply() const { return reply_; }

private:
    void receive(std::size_t size)
    {
        reply_.resize(size);
        expect(receive_all(socket_, reply_.data(), size), "recv");
    }

    const int socket_;
    Bytes reply_;
};

} // namespace bench
