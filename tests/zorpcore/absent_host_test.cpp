// Hosts that vanish without a word, one that only takes its time, and networks that this host leaves. It takes a minute to tell
// them apart, so all wait side by side.
#include <cstring>
#include <future>
#include <thread>

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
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

// Joins a network, which takes the place of the interface's earlier one. All hosts there are this one.
void join(const char *interface, const char *address, const char *mask)
{
    const printserver::Socket any(socket(AF_INET, SOCK_DGRAM, 0));
    const auto set = [&](unsigned long what, const char *value) {
        sockaddr_in content{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {inet_addr(value)}, .sin_zero = {}};
        ifreq request{};
        std::strcpy(request.ifr_name, interface);
        std::memcpy(&request.ifr_addr, &content, sizeof content);
        EXPECT_EQ(ioctl(any.number(), what, &request), 0) << value;
    };
    set(SIOCSIFADDR, address);
    set(SIOCSIFNETMASK, mask);
}

bool switch_loopback_on()
{
    const printserver::Socket any(socket(AF_INET, SOCK_DGRAM, 0));
    ifreq request{};
    std::strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    return ioctl(any.number(), SIOCSIFFLAGS, &request) == 0;
}

// This thread, and those that it starts, are on a host of their own from now on. False: the process lacks a right, which the
// first step shows without changing anything.
bool leave_for_own_host()
{
    if (!switch_loopback_on() || unshare(CLONE_NEWNET) != 0 || !switch_loopback_on()) return false;
    join("lo", "127.0.0.1", "255.255.0.0");
    return true;
}

void change_networks()
{
    const auto at_home = [] { join("lo:1", "127.2.0.1", "255.254.0.0"); };
    const auto away = [] { join("lo:1", "127.3.0.1", "255.255.0.0"); };
    at_home();
    join("lo:2", "127.4.0.1", "255.255.0.0");
    const PrintServer everywhere{{.address = "127.3.0.9"}};
    const PrintServer only_there{{.address = "127.4.0.9"}};
    const int32 moved = connection_to(everywhere.port(), 0, 10, false, "127.3.0.9");
    const int32 stranded = connection_to(only_there.port(), 0, 10, false, "127.4.0.9");
    std::this_thread::sleep_for(6s); // until the addresses are known

    join("lo:2", "127.5.0.1", "255.255.0.0");
    away();
    std::this_thread::sleep_for(4s);
    at_home();
    EXPECT_EQ(call(moved, "trpc_ping").code, 0) << "an address that comes back soon";

    away();
    const auto begin = Clock::now();
    EXPECT_EQ(call(moved, "trpc_ping", {}, {.total = 40}).code, ZORPCORE_CONNECTION_LOST);
    EXPECT_GT(Clock::now() - begin, 10s);
    join("lo:2", "127.4.0.1", "255.255.0.0");
    EXPECT_EQ(call(stranded, "trpc_ping").code, 0) << "a server that no other address reaches";
    for (const int32 uid : {moved, stranded}) tessary_trpc_io_disconnect(uid);
}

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
    const bool own_host = leave_for_own_host();
    auto changing = std::async(std::launch::async, [&] {
        if (own_host) change_networks();
    });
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
    changing.get();
    if (!own_host) GTEST_SKIP() << "only the change of networks, for which this process lacks the right";
}

} // namespace
