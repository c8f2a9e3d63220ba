// What the stand-in print server has to withstand and what clients rarely show of it, by a client that speaks raw frames.
#include "printserver.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <future>
#include <random>
#include <thread>

#include <gmock/gmock.h>

#include "client.h"
#include "make_frame.h"
#include "zorpcore.h"

namespace {

using namespace std::chrono_literals;
using namespace zorpcore;
using printserver::Answer;
using printserver::Bend;
using printserver::PrintServer;
using protocol::Kind;

class RawClient {
public:
    struct Frame {
        Kind kind{}; // none: the connection is over
        std::uint32_t call = 0;
        Bytes payload;
    };

    explicit RawClient(int port) : socket_(::socket(AF_INET, SOCK_STREAM, 0))
    {
        const timeval limit{.tv_sec = 20, .tv_usec = 0};
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        ::setsockopt(socket_.number(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        connected = ::connect(socket_.number(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0;
    }

    void send(View bytes) { ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    void stop_sending() { ::shutdown(socket_.number(), SHUT_WR); }

    std::int32_t greet(std::int32_t version = 0)
    {
        send(make_frame(Kind::hello, 0,
                        [&](Writer &to) { protocol::Hello{.version = version, .key = exchange_.public_key()}.write(to); }));
        const auto welcome = protocol::Welcome::read(next().payload);
        if (!welcome) return -1;
        cipher = exchange_.agree(welcome->key, KeyExchange::Side::client).value();
        return welcome->code < 0 ? welcome->code : welcome->version;
    }

    Frame next()
    {
        char head[protocol::Header::size];
        if (!receive(head)) return {};
        const auto header = protocol::Header::read(head);
        Frame frame{header.kind, header.call, Bytes(header.length)};
        return receive(frame.payload) ? frame : Frame{};
    }
    Frame next(Kind kind)
    {
        for (;;)
            if (auto frame = next(); frame.kind == kind || frame.kind == Kind{}) return frame;
    }

    static Bytes call_frame(std::uint32_t number, std::string_view name, const std::vector<Value> &arguments)
    {
        const Bytes request = write_body(arguments, nullptr, false);
        return make_frame(Kind::call, number, [&](Writer &to) {
            protocol::Call{.name = name, .fingerprint = "match", .request = {}}.write(to);
            to.raw(request);
        });
    }
    void call(std::uint32_t number, std::string_view name, const std::vector<Value> &arguments = {})
    {
        send(call_frame(number, name, arguments));
    }
    void interest(std::uint32_t number, const std::string &text)
    {
        send(make_frame(Kind::call, number, [&](Writer &to) {
            protocol::Call{.name = protocol::interest_call, .fingerprint = {}, .request = {}}.write(to);
            to.raw(cipher.out->seal(text));
        }));
        next(Kind::reply);
    }

    bool connected;
    CipherPair cipher;

private:
    bool receive(std::span<char> into)
    {
        return into.empty() ||
               ::recv(socket_.number(), into.data(), into.size(), MSG_WAITALL) == static_cast<ssize_t>(into.size());
    }

    printserver::Socket socket_;
    KeyExchange exchange_;
};

std::int32_t code_of(const RawClient::Frame &reply)
{
    return reply.kind == Kind::reply ? load<std::int32_t>(reply.payload.data()) : 1;
}

TEST(PrintServer, EndsOnlyTheConnectionOfAHostileClient)
{
    PrintServer server;
    RawClient bystander(server.port());
    ASSERT_EQ(bystander.greet(), 20);

    const auto nothing = [](Writer &) {};
    const auto announced = [](std::uint32_t length, Kind kind) {
        Bytes head(protocol::Header::size);
        protocol::Header{length, kind, 1}.write(head.data());
        return head;
    };
    const std::pair<bool, Bytes> attacks[] = {
        {false, Bytes(4096, 'x')},
        {false, announced(protocol::max_payload + 1, Kind::hello)},
        {false, make_frame(Kind::hello, 0, nothing)},
        {false, RawClient::call_frame(1, "trpc_ping", {})},
        {true, announced(protocol::max_payload, Kind::call)},
        {true, announced(0xffffffff, Kind::call)},
        {true, make_frame(Kind::call, 1, nothing)},
        {true, make_frame(Kind::call, 1, [](Writer &to) { to.number(0xffffffffu); })},
        {true, make_frame(Kind::report, 0, nothing)},
        {true, make_frame(Kind::window, 0, nothing)},
        {true, make_frame(Kind::welcome, 0, nothing)},
        {true, make_frame(Kind{}, 0, nothing)},
    };
    for (const auto &[greets, bytes] : attacks) {
        RawClient attacker(server.port());
        if (greets) attacker.greet();
        attacker.send(bytes);
        attacker.stop_sending();
        EXPECT_EQ(attacker.next(Kind::reply).kind, Kind{});
    }

    bystander.call(7, "FEAT_getFeatureList");
    EXPECT_EQ(code_of(bystander.next(Kind::reply)), 0);
}

TEST(PrintServer, SurvivesDamagedCalls)
{
    PrintServer server({.log = false});
    const Bytes sound = RawClient::call_frame(
        1, "FEAT_getFeatureValue", {{.kind = Value::Kind::out}, Value::array({Value::of("a"), Value::record({Value::of(1)})})});
    std::mt19937 random(1);
    std::optional<RawClient> client;
    for (int i = 0; i < 3000; ++i) {
        Bytes damaged = sound;
        for (int changes = 0; changes < 3; ++changes) damaged[random() % damaged.size()] = static_cast<char>(random());
        store(damaged.data(), static_cast<std::uint32_t>(sound.size() - protocol::Header::size));
        damaged[4] = sound[4];
        if (!client) client.emplace(server.port()).greet();
        const Bytes sound_one = RawClient::call_frame(2, "a call that nobody knows", {});
        damaged.insert(damaged.end(), sound_one.begin(), sound_one.end());
        client->send(damaged);
        auto reply = client->next(Kind::reply);
        while (reply.kind != Kind{} && reply.call != 2) reply = client->next(Kind::reply);
        if (reply.kind == Kind{}) client.reset();
    }
}

TEST(PrintServer, AnswersOthersWhileItWorksOnACall)
{
    std::promise<int> outcome;
    PrintServer server({.sign_of_life = 20ms});
    server.teach(
        "slow", [&](const auto &) { return Answer::only(outcome.get_future().get()); }, PrintServer::Pace::slow);
    server.bend("held", {.answer = Answer::only(6), .hold = true});
    RawClient client(server.port());
    client.greet();

    client.call(1, "slow");
    EXPECT_EQ(client.next(Kind::alive).call, 1u);
    client.call(2, "held");
    client.call(3, "quick");
    EXPECT_EQ(client.next(Kind::reply).call, 3u);
    outcome.set_value(5);
    EXPECT_EQ(code_of(client.next(Kind::reply)), 5);
    EXPECT_EQ(client.next(Kind::alive).call, 2u);
    server.release("held");
    EXPECT_EQ(code_of(client.next(Kind::reply)), 6);
}

TEST(PrintServer, HoldsEventsBackUntilEarlierOnesAreTaken)
{
    PrintServer server;
    RawClient client(server.port());
    client.greet();
    client.interest(1, "68501 1");
    const std::string data(1 << 20, 'd');
    std::thread pusher([&] {
        for (int i = 0; i < 8; ++i) EXPECT_TRUE(server.push(68501, 0, 0, i, &data));
        server.push(68501, 0, 0, 8);
    });

    std::size_t untaken = 0;
    for (int i = 0; i < 9; ++i) {
        const auto frame = client.next(Kind::event);
        ASSERT_EQ(frame.kind, Kind::event);
        EXPECT_EQ(protocol::Event::read(frame.payload)->index, i);
        untaken += frame.payload.size();
        if (untaken < protocol::event_window) continue;
        if (pusher.joinable()) pusher.join(); // all are pushed, and the rest has to wait
        client.call(2, "trpc_ping");
        EXPECT_EQ(client.next().kind, Kind::reply);
        client.send(make_frame(Kind::window, 0, [&](Writer &to) { to.number(static_cast<std::uint32_t>(untaken)); }));
        untaken = 0;
    }
}

TEST(PrintServer, ReturnsToItsPortsAsItWas)
{
    PrintServer server;
    server.set_features({{"CustomImpose", "yes", ""}});
    RawClient before(server.port());
    before.greet();
    server.stop();
    EXPECT_EQ(before.next(Kind::reply).kind, Kind{});
    EXPECT_FALSE(RawClient(server.port()).connected);

    server.start();
    RawClient after(server.port());
    EXPECT_EQ(after.greet(), 20);
    after.call(1, "FEAT_getFeatureValue", {{.kind = Value::Kind::out}, Value::of("CustomImpose")});
    const auto reply = after.next(Kind::reply);
    ASSERT_EQ(code_of(reply), 0);
    const auto values = read_body(View(reply.payload).subspan(4), nullptr);
    ASSERT_TRUE(values && values->size() == 2);
    EXPECT_EQ((*values)[1].text, "yes");
}

TEST(PrintServer, CanPrepareItselfBeforeItLetsClientsIn)
{
    PrintServer server({.listens = false});
    EXPECT_FALSE(RawClient(server.port()).connected);
    server.start();
    EXPECT_EQ(RawClient(server.port()).greet(), 20);
}

TEST(PrintServer, AgreesOnAVersionOrRefuses)
{
    PrintServer server({.newest_version = 12});
    EXPECT_EQ(RawClient(server.port()).greet(), 12);
    EXPECT_EQ(RawClient(server.port()).greet(11), 11);
    EXPECT_EQ(RawClient(server.port()).greet(13), -28);
    server.bend("hello", {.answer = Answer::only(-73), .times = 1});
    EXPECT_EQ(RawClient(server.port()).greet(), -73);
    EXPECT_EQ(RawClient(server.port()).greet(), 12);
}

} // namespace
