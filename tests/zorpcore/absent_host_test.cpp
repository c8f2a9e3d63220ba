// Hosts that vanish without a word, and one that only takes its time. It takes a minute to tell them apart.
#include <future>
#include <thread>

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "comes_true.h"
#include "core_calls.h"
#include "printserver.h"
#include "puppet.h"

using namespace std::chrono_literals;
using printserver::PrintServer;
using zorpcore::Value;
using zorpcore::protocol::Kind;

namespace {

// From now on nothing more arrives for the clients of that port.
void cut_off(int port)
{
    sock_filter nothing[] = {BPF_STMT(BPF_RET | BPF_K, 0)};
    const sock_fprog filter{std::size(nothing), nothing};
    int found = 0;
    for (int number = 3; number < 1024; ++number) {
        sockaddr_in peer{};
        socklen_t size = sizeof peer;
        if (getpeername(number, reinterpret_cast<sockaddr *>(&peer), &size) == 0 && ntohs(peer.sin_port) == port)
            found += setsockopt(number, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0;
    }
    ASSERT_GT(found, 0);
}

using Clock = std::chrono::steady_clock;

// The answers of its host to the system's probes are none of its own.
void wait_for_a_silent_server()
{
    Puppet silent;
    const auto begin = Clock::now();
    EXPECT_EQ(call(silent.uid, "unanswered", {}, {.total = 0, .idle = 84}).code, ZORPCORE_NO_REPLY);
    EXPECT_GT(Clock::now() - begin, 83s);
    EXPECT_LT(Clock::now() - begin, 91s);
}

TEST(AbsentHost, IsNoticedAfterAMinuteWhetherCallsAreMadeOrNot)
{
    auto waiting = std::async(std::launch::async, wait_for_a_silent_server);

    Puppet reads_nothing;
    auto patient = std::async(std::launch::async, [&] {
        const std::string text(32 << 20, 'x');
        return call(reads_nothing.uid, "large", {Value::of(std::string_view(text))}, {.total = 0}).code;
    });
    zorpcore::Bytes rest(reads_nothing.hear_beginning(Kind::call));

    const PrintServer gone_later;
    const int32 idle = connection_to(gone_later.port());
    const int32 idle_at_first = connection_to(gone_later.port());
    const PrintServer server;
    const int32 busy = connection_to(server.port());
    const int32 quiet = connection_to(server.port());
    EXPECT_EQ(call(busy, "trpc_ping").code, 0);
    cut_off(server.port());
    const auto begin = std::chrono::steady_clock::now();
    call(quiet, "trpc_ping", {}, {.one_way = true});
    int32 code = ZORPCORE_NO_REPLY;
    const auto ping_for = [&](std::chrono::seconds time) {
        while (code == ZORPCORE_NO_REPLY && std::chrono::steady_clock::now() - begin < time)
            code = call(busy, "trpc_ping", {}, {.idle = 1}).code;
    };
    ping_for(25s);
    cut_off(gone_later.port());
    call(idle_at_first, "trpc_ping", {}, {.one_way = true});
    ping_for(90s);
    const auto time = std::chrono::steady_clock::now() - begin;
    EXPECT_EQ(code, ZORPCORE_CONNECTION_LOST);
    EXPECT_GT(time, 50s);
    EXPECT_LT(time, 80s);
    EXPECT_TRUE(comes_true([&] { return call(quiet, "trpc_ping", {}, {.idle = 1}).code == ZORPCORE_NO_CONNECTION; }));

    reads_nothing.receive(rest);
    reads_nothing.say(Kind::reply, reads_nothing.call, [](zorpcore::Writer &to) { to.number(5); });
    EXPECT_EQ(patient.get(), 5);
    // The time when nothing was asked of a host is no absence.
    for (const int32 uid : {idle, idle_at_first}) EXPECT_EQ(call(uid, "trpc_ping", {}, {.one_way = true}).code, ZORPCORE_ONE_WAY);
    for (const int32 uid : {busy, quiet, idle, idle_at_first}) tessary_trpc_io_disconnect(uid);
    waiting.get();
}

} // namespace
