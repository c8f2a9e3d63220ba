// Connections over slow and broken lines, and in processes that stand still.
#include <atomic>
#include <csignal>
#include <functional>
#include <future>
#include <thread>

#include <arpa/inet.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include "comes_true.h"
#include "core_calls.h"
#include "delivery.h"
#include "printserver.h"
#include "puppet.h"

using namespace std::chrono_literals;
using printserver::Answer;
using printserver::PrintServer;
using zorpcore::Value;
using zorpcore::protocol::Kind;

using Clock = std::chrono::steady_clock;

namespace {

// The addresses of a host that has several.
std::vector<std::string> addresses;

// Runs before a socket sets out for a host.
std::atomic<const std::function<void(int socket)> *> before_connect = nullptr;

// Runs when a thread next wakes another that waits for the network.
std::atomic<const std::function<void()> *> before_next_alarm = nullptr;

} // namespace

// Stands before the system's own, which knows no such host here.
[[gnu::visibility("default")]] int getaddrinfo(const char *host, const char *service, const addrinfo *wanted, addrinfo **found)
{
    static const auto look_up = reinterpret_cast<decltype(getaddrinfo) *>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (std::string_view(host) != "several.example") return look_up(host, service, wanted, found);
    addrinfo **next = found;
    for (const std::string &address : addresses) {
        if (const int error = look_up(address.c_str(), service, wanted, next)) return error;
        next = &(*next)->ai_next;
    }
    return 0;
}

[[gnu::visibility("default")]] int connect(int socket, const sockaddr *address, socklen_t size)
{
    static const auto set_out = reinterpret_cast<decltype(connect) *>(dlsym(RTLD_NEXT, "connect"));
    if (const auto *const act = before_connect.load()) (*act)(socket);
    return set_out(socket, address, size);
}

[[gnu::visibility("default")]] int eventfd_write(int descriptor, eventfd_t value)
{
    if (const auto *const act = before_next_alarm.exchange(nullptr)) (*act)();
    return write(descriptor, &value, sizeof value) == sizeof value ? 0 : -1;
}

namespace {

// Calls on threads that can be made to stand still for longer than an idle timeout, as in a process that is stopped.
class Calls {
public:
    std::future<int32> start(int32 uid, const char *name, std::size_t size, const Limits &limits)
    {
        std::promise<pthread_t> thread;
        auto begun = thread.get_future();
        auto result = std::async(std::launch::async, [=, thread = std::move(thread)]() mutable {
            thread.set_value(pthread_self());
            const std::string text(size, 'x');
            return call(uid, name, {Value::of(std::string_view(text))}, limits).code;
        });
        threads_.push_back(begun.get());
        return result;
    }
    void stand_still() const
    {
        struct sigaction action {};
        action.sa_handler = [](int) { std::this_thread::sleep_for(3s); };
        sigaction(SIGUSR1, &action, nullptr);
        for (const pthread_t thread : threads_) pthread_kill(thread, SIGUSR1);
    }

private:
    std::vector<pthread_t> threads_;
};

void answer(Puppet &server, std::uint32_t number)
{
    server.say(Kind::reply, number, [](zorpcore::Writer &to) { to.number(5); });
}

void receive_slowly(Puppet &server, std::span<char> left)
{
    while (!left.empty()) {
        const auto piece = left.first(std::min<std::size_t>(left.size(), 30'000));
        server.receive(piece);
        left = left.subspan(piece.size());
        std::this_thread::sleep_for(150ms);
    }
}

TEST(SlowLine, IsNoSilence)
{
    Puppet server;
    server.take_little_at_once();
    Calls callers;
    auto large = callers.start(server.uid, "large", 600'000, {.idle = 1});
    zorpcore::Bytes rest(server.hear_beginning(Kind::call));
    const std::uint32_t number = server.call;
    std::vector<std::future<int32>> others;
    for (int i = 0; i < 2; ++i) others.push_back(callers.start(server.uid, "other", 10, {.idle = 1}));
    receive_slowly(server, rest);
    answer(server, number);
    EXPECT_EQ(large.get(), 5);
    for (std::size_t i = 0; i < others.size(); ++i) {
        server.hear(Kind::call);
        answer(server, server.call);
    }
    for (auto &other : others) EXPECT_EQ(other.get(), 5);
}

// Its turn comes just when its time would be up.
TEST(SlowLine, IsNoSilenceForACallThatHadToWaitForItsTurn)
{
    Puppet server;
    server.take_little_at_once();
    Calls callers;
    auto reading = callers.start(server.uid, "reading", 10, {});
    server.hear(Kind::call);
    auto first = callers.start(server.uid, "first", 600'000, {});
    zorpcore::Bytes rest(server.hear_beginning(Kind::call));
    std::promise<void> turn;
    const std::function<void()> let_first_end = [&] {
        server.receive(rest);
        answer(server, server.call);
        EXPECT_EQ(first.get(), 5);
        turn.set_value();
    };
    before_next_alarm = &let_first_end;
    auto second = callers.start(server.uid, "second", 300'000, {.idle = 1});
    turn.get_future().wait();
    rest.resize(server.hear_beginning(Kind::call));
    receive_slowly(server, rest);
    answer(server, server.call);
    EXPECT_EQ(second.get(), 5);
    tessary_trpc_io_disconnect(server.uid);
}

TEST(SlowLine, HidesNoServerThatTakesNothingMore)
{
    Puppet server;
    server.take_little_at_once();
    Calls callers;
    auto large = callers.start(server.uid, "large", 2 << 20, {.idle = 2});
    server.hear_beginning(Kind::call);
    const auto begin = Clock::now();
    auto waiting = callers.start(server.uid, "waiting", 10, {.idle = 1});
    EXPECT_EQ(waiting.get(), ZORPCORE_NOT_SENT);
    EXPECT_EQ(large.get(), ZORPCORE_NO_REPLY);
    EXPECT_LT(Clock::now() - begin, 10s);
}

// Its host takes every request, and others never cease to make some.
TEST(SlowLine, HidesNoServerThatAnswersNothing)
{
    PrintServer server{{.sign_of_life = 1h}};
    server.bend("silent", {.silent = true});
    const int32 uid = connection_to(server.port());
    Calls callers;
    auto waiting = callers.start(uid, "silent", 10, {.idle = 1});
    while (waiting.wait_for(100ms) != std::future_status::ready) {
        ASSERT_LT(server.log("silent").size(), 40u);
        call(uid, "silent", {}, {.one_way = true});
    }
    EXPECT_EQ(waiting.get(), ZORPCORE_NO_REPLY);
    tessary_trpc_io_disconnect(uid);
}

// A call that gives up makes sure first that the answer isn't among what has arrived, and more arrives all the time.
TEST(FastLine, DelaysNobodyWhoseTimeIsUp)
{
    Puppet server;
    const zorpcore::Bytes status = make_frame(Kind::status, 0, [](zorpcore::Writer &to) { to.number(0); });
    zorpcore::Bytes many;
    for (int i = 0; i < 5000; ++i) many.insert(many.end(), status.begin(), status.end());
    Clock::duration least = 1h; // a busy machine delays some calls, too, but not each
    for (int i = 0; i < 15 && least >= 1800ms; ++i) {
        Calls callers;
        const auto begin = Clock::now();
        auto waiting = callers.start(server.uid, "waiting", 10, {.total = 1});
        while (waiting.wait_for(0s) != std::future_status::ready) server.say(many);
        least = std::min(least, Clock::now() - begin);
        EXPECT_EQ(waiting.get(), ZORPCORE_NO_REPLY);
    }
    EXPECT_LT(least, 1800ms);
    tessary_trpc_io_disconnect(server.uid);
}

TEST(StoppedProcess, LosesNoAnswer)
{
    PrintServer server{{.sign_of_life = 1h}};
    server.bend("held", {.answer = Answer::only(5), .hold = true});
    const int32 uid = connection_to(server.port());
    for (const Limits &limits : {Limits{.idle = 2}, Limits{.total = 2}}) {
        server.forget();
        Calls callers;
        std::vector<std::future<int32>> calls;
        for (int i = 0; i < 8; ++i) calls.push_back(callers.start(uid, "held", 10, limits));
        ASSERT_TRUE(server.wait_for("held", 8));
        callers.stand_still();
        server.release("held");
        for (auto &call : calls) EXPECT_EQ(call.get(), 5);
        server.bend("held", {.answer = Answer::only(5), .hold = true});
    }
    tessary_trpc_io_disconnect(uid);
}

TEST(StoppedProcess, LosesNoAnswerThatWaitedForRoom)
{
    const std::function<void(int)> leave_little_room = [](int socket) {
        const int room = 64 << 10;
        setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    };
    before_connect = &leave_little_room;
    Puppet server;
    before_connect = nullptr;
    Calls callers;
    auto waiting = callers.start(server.uid, "waiting", 10, {.total = 2});
    server.hear(Kind::call);
    std::this_thread::sleep_for(50ms); // until it is the one that reads
    callers.stand_still();
    server.say(Kind::alive, 0, [](zorpcore::Writer &to) { to.raw(zorpcore::Bytes(1 << 20)); });
    answer(server, server.call);
    EXPECT_EQ(waiting.get(), 5);
}

TEST(StoppedProcess, GoesOnSending)
{
    Puppet server;
    server.take_little_at_once();
    Calls callers;
    std::vector<std::future<int32>> calls;
    for (int i = 0; i < 3; ++i) calls.push_back(callers.start(server.uid, "large", 1 << 20, {.idle = 2}));
    zorpcore::Bytes rest(server.hear_beginning(Kind::call));
    callers.stand_still();
    server.receive(rest);
    answer(server, server.call);
    for (int i = 0; i < 2; ++i) {
        server.hear(Kind::call);
        answer(server, server.call);
    }
    for (auto &call : calls) EXPECT_EQ(call.get(), 5);
}

// --- What the system tells

struct Line {
    Line()
    {
        const printserver::Socket listener(socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address{};
        socklen_t size = sizeof address;
        listen(listener.number(), 1);
        getsockname(listener.number(), reinterpret_cast<sockaddr *>(&address), &size);
        EXPECT_EQ(connect(client.number(), reinterpret_cast<sockaddr *>(&address), size), 0);
        server = printserver::Socket(accept(listener.number(), nullptr, nullptr));
        const int on = 1;
        setsockopt(client.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }

    printserver::Socket client{socket(AF_INET, SOCK_STREAM, 0)};
    printserver::Socket server;
};

// Its host can't acknowledge the bytes yet.
TEST(Delivery, GetsOnBehindALostPacket)
{
    const Line line;
    sock_filter small_packets[] = {BPF_STMT(BPF_LD | BPF_W | BPF_LEN, 0), BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, 1000, 0, 1),
                                   BPF_STMT(BPF_RET | BPF_K, 0), BPF_STMT(BPF_RET | BPF_K, 1000)};
    const sock_fprog filter{std::size(small_packets), small_packets};
    setsockopt(line.server.number(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
    send(line.client.number(), std::string(1000, 'x').data(), 1000, 0);
    const auto before = zorpcore::delivery_of(line.client.number());
    send(line.client.number(), "next", 4, 0);
    EXPECT_TRUE(comes_true([&] { return zorpcore::delivery_of(line.client.number()).arrived > before.arrived; }));
    EXPECT_FALSE(zorpcore::delivery_of(line.client.number()).complete);
}

// A host whose events come all the time is asked for no other sign.
TEST(Delivery, IsNotQuietWhileTheHostSends)
{
    const Line line;
    Clock::time_point latest;
    for (int i = 0; i < 6; ++i) {
        std::this_thread::sleep_for(20ms);
        latest = Clock::now();
        send(line.server.number(), "event", 5, 0);
    }
    const auto quiet = zorpcore::delivery_of(line.client.number()).quiet;
    EXPECT_LT(quiet, Clock::now() - latest + 15ms);
}

// --- Several addresses

// A port of its own address, where nobody answers: the queue for newcomers is full.
class DeadEnd {
public:
    explicit DeadEnd(const char *address, int port) : address_{AF_INET, htons(static_cast<uint16_t>(port)), {}, {}}
    {
        inet_pton(AF_INET, address, &address_.sin_addr);
        const printserver::Socket &listener = sockets_.emplace_back(socket(AF_INET, SOCK_STREAM, 0));
        EXPECT_EQ(bind(listener.number(), where(), sizeof address_), 0);
        EXPECT_EQ(listen(listener.number(), 0), 0);
        for (int i = 0; i < 3; ++i)
            connect(sockets_.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0)).number(), where(), sizeof address_);
    }

private:
    const sockaddr *where() const { return reinterpret_cast<const sockaddr *>(&address_); }

    sockaddr_in address_;
    std::vector<printserver::Socket> sockets_;
};

TEST(SeveralAddresses, AreTriedSideBySide)
{
    PrintServer server;
    const DeadEnd dead("127.0.0.2", server.port());
    const struct {
        std::vector<std::string> addresses;
        bool connects;
    } cases[] = {
        {{"127.0.0.2", "127.0.0.1"}, true},
        {{"127.0.0.3", "127.0.0.2", "127.0.0.3", "127.0.0.1"}, true}, // 127.0.0.3 refuses
        {{"127.0.0.2", "127.0.0.3"}, false},
    };
    for (const auto &[several, connects] : cases) {
        addresses = several;
        const auto begin = Clock::now();
        const int32 uid = connection_to(server.port(), 0, 2, false, "several.example");
        EXPECT_EQ(uid > 0, connects);
        EXPECT_EQ(Clock::now() - begin < 1500ms, connects);
        tessary_trpc_io_disconnect(uid);
    }
}

// One address refuses while its server starts, and the other answers nothing.
TEST(SeveralAddresses, AreTriedAgainAlsoAfterARefusal)
{
    const PrintServer elsewhere;
    const DeadEnd dead("127.0.0.2", elsewhere.port());
    std::optional<PrintServer> starting;
    int attempts = 0;
    const std::function<void(int)> start = [&](int) {
        if (++attempts == 3) starting.emplace(PrintServer::Options{.port = elsewhere.port(), .address = "127.0.0.3"});
    };
    addresses = {"127.0.0.3", "127.0.0.2"};
    before_connect = &start;
    const int32 uid = connection_to(elsewhere.port(), 0, 10, false, "several.example");
    before_connect = nullptr;
    EXPECT_GT(uid, 0);
    tessary_trpc_io_disconnect(uid);
}

// Whatever the host answers to an attempt is lost, for good or for a while.
TEST(DroppedPackets, AreFollowedByNewAttemptsBesideTheOldOnes)
{
    PrintServer server;
    for (const int answered : {0, 1}) {
        int attempts = 0;
        std::future<void> later;
        const std::function<void(int)> lose_answers = [&](int socket) {
            const int attempt = attempts++;
            if (attempt == 1 && answered == 1) return;
            sock_filter nothing[] = {BPF_STMT(BPF_RET | BPF_K, 0)};
            const sock_fprog filter{std::size(nothing), nothing};
            EXPECT_EQ(setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter), 0);
            if (attempt > 0 || answered > 0) return;
            later = std::async(std::launch::async, [=] {
                std::this_thread::sleep_for(2500ms);
                const int unused = 0;
                EXPECT_EQ(setsockopt(socket, SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused), 0);
            });
        };
        before_connect = &lose_answers;
        const int32 uid = connection_to(server.port());
        before_connect = nullptr;
        EXPECT_EQ(call(uid, "trpc_ping").code, 0) << answered;
        EXPECT_GT(attempts, 1);
        tessary_trpc_io_disconnect(uid);
    }
}

// --- OpenSSL

TEST(ApplicationsErrors, StayInTheirQueue)
{
    PrintServer server;
    ERR_clear_error();
    EXPECT_EQ(connection_to(server.tls_port(), 0, 10, true), ZORPCORE_NO_CONNECTION); // it isn't trusted
    EXPECT_EQ(ERR_peek_error(), 0u);
    EVP_set_default_properties(nullptr, "fips=yes"); // as on hosts whose OpenSSL lacks the cipher
    EXPECT_EQ(connection_to(server.port()), ZORPCORE_NO_CONNECTION);
    EXPECT_EQ(ERR_peek_error(), 0u);
    EVP_set_default_properties(nullptr, "");

    ERR_raise_data(ERR_LIB_USER, 7, "mine");
    const unsigned long mine = ERR_peek_error();
    setenv("SSL_CERT_FILE", server.certificate_file().c_str(), 1);
    const int32 uid = connection_to(server.tls_port(), 0, 10, true);
    EXPECT_EQ(call(uid, "trpc_ping").code, 0);
    tessary_trpc_io_disconnect(uid);
    const char *data = "";
    EXPECT_EQ(ERR_get_error_all(nullptr, nullptr, nullptr, &data, nullptr), mine);
    EXPECT_STREQ(data, "mine");
    EXPECT_EQ(ERR_peek_error(), 0u);
}

} // namespace
