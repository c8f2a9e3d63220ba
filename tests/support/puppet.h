// A server that keeps to the protocol only as far as a test wants.
#pragma once

#include <future>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "cipher.h"
#include "core_calls.h"
#include "make_frame.h"
#include "sockets.h"

// Every byte of it is the test's.
class Puppet {
    using Kind = zorpcore::protocol::Kind;

public:
    Puppet()
    {
        listener_.start([this](printserver::Socket socket) { arrived_.set_value(std::move(socket)); });
        auto client = std::async(std::launch::async, [this] { return connection_to(listener_.port()); });
        printserver::Socket socket = arrived_.get_future().get();
        socket_ = socket.number();
        stream_.emplace(std::move(socket), nullptr);
        hear(Kind::hello);
        const zorpcore::KeyExchange exchange;
        say(Kind::welcome, 0, [&](zorpcore::Writer &to) {
            zorpcore::protocol::Welcome{.version = 20, .key = exchange.public_key()}.write(to);
        });
        uid = client.get();
    }
    ~Puppet()
    {
        tessary_trpc_io_disconnect(uid);
        listener_.stop();
    }

    // The next frame, whatever its number: the length of its payload, or that too.
    std::uint32_t hear_beginning(Kind kind)
    {
        char head[zorpcore::protocol::Header::size];
        receive(head);
        const auto header = zorpcore::protocol::Header::read(head);
        EXPECT_EQ(header.kind, kind);
        call = header.call;
        return header.length;
    }
    zorpcore::Bytes hear(Kind kind)
    {
        zorpcore::Bytes payload(hear_beginning(kind));
        receive(payload);
        return payload;
    }
    template <class Write>
    void say(Kind kind, std::uint32_t call, Write write)
    {
        say(make_frame(kind, call, write));
    }
    // From now on its host has no more room than usual, however fast it reads at first.
    void take_little_at_once()
    {
        const int room = 64 << 10;
        setsockopt(socket_, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    }
    void say(zorpcore::View bytes) { stream_->send(bytes); }
    void receive(std::span<char> into)
    {
        while (!into.empty()) {
            const std::size_t size = stream_->receive(into);
            ASSERT_GT(size, 0u);
            into = into.subspan(size);
        }
    }

    int32 uid = 0;
    std::uint32_t call = 0;

private:
    printserver::Listener listener_{0};
    std::promise<printserver::Socket> arrived_;
    int socket_ = -1;
    std::optional<printserver::Stream> stream_;
};
