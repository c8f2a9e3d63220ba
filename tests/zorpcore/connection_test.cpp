// Calls, events and broken connections, as the core library handles them.
#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <numeric>
#include <thread>

#include <gmock/gmock.h>

#include "certificate.h"
#include "cipher.h"
#include "comes_true.h"
#include "core_calls.h"
#include "failing_new.h"
#include "make_frame.h"
#include "printserver.h"
#include "puppet.h"

namespace {

using namespace std::chrono_literals;
using namespace zorpcore;
using printserver::Answer;
using printserver::Bend;
using printserver::PrintServer;
using printserver::Received;
using protocol::Kind;
using testing::ElementsAre;

using Clock = std::chrono::steady_clock;

// A server handle that connects and disconnects as the library does it.
class Client {
public:
    explicit Client(const PrintServer &server) { connect(server); }
    ~Client() { disconnect(1); }

    // Also replaces an earlier connection under the same handle and record, with or without a
    // disconnect(0) before it. The handle must be filled in before the packager gets it, and
    // interests kept from an earlier connection are asked for anew at the end. A failed ASSERT
    // leaves just this method, so the test goes on with a handle that has no packager.
    void connect(const PrintServer &server)
    {
        handle.uid = connection_to(server.port());
        handle.timeout_seconds = 10;
        // The handle points to itself, so a Client must stay at its address; a plain copy would
        // point to the original.
        handle.self = &handle;
        ASSERT_GT(handle.uid, 0);
        tessary_init_packager(&handle, &record);
        tessary_renew_interests(&handle);
    }
    // With killpack 0 the interests and callbacks outlast the connection, for a later connect() to
    // take up; with 1 they end with it. The destructor calls this with 1 even after a test has
    // disconnected by itself, so a second call must do no harm.
    void disconnect(int32 killpack)
    {
        tessary_uninit_packager(&handle, &record, killpack);
        tessary_trpc_io_disconnect(handle.uid);
    }

    TessaryServerHandle handle{};
    tshx record{};
};

// Runs a call on a worker thread, so that it can be cancelled.
class Background {
public:
    // The worker gets the addresses of this object and its ticket, so neither may move or go
    // before code() has returned. All members are initialized before the body runs, so the thread
    // finds work_ in place.
    explicit Background(std::function<int32(TessaryNBTicket *)> work) : work_(std::move(work))
    {
        EXPECT_EQ(trpc_nb_spawn2(
                      &ticket, [](void *self) { return static_cast<Background *>(self)->run(); }, this, 1, "test", -1),
                  0);
    }
    // Waits for the worker before it reads code_, which needs no lock for that reason. It destroys
    // the ticket, so it can be called just once, and nb_cancel() has to come before it.
    int32 code()
    {
        nb_wait(&ticket);
        nb_destroy(&ticket);
        return code_;
    }

    TessaryNBTicket ticket{-1, nullptr};

private:
    // The result of the call travels in code_; what is returned here only says that the worker
    // itself went well.
    TessaryResult run()
    {
        code_ = work_(&ticket);
        return TESSARY_RESULT_OK;
    }

    std::function<int32(TessaryNBTicket *)> work_;
    // Stays 1 if the worker didn't run, so that a comparison with 0 fails.
    int32 code_ = 1;
};

class Connection : public testing::Test {
protected:
    Connection()
    {
        server.teach("echo", [](const Received &call) { return Answer::with(call.arguments); });
        uid = connection_to(server.port());
    }
    ~Connection() override { tessary_trpc_io_disconnect(uid); }

    // Ten signs of life fit into an idle limit of one second, so a call with that limit can
    // outlast a slower answer.
    PrintServer server{{.sign_of_life = 100ms}};
    int32 uid = 0;
};

// --- Calls

TEST_F(Connection, BringsEachOfManyThreadsItsOwnReply)
{
    // The answer is held back until release(), and 100 seconds are far more than the other threads
    // need. This call therefore waits through all of their traffic, and its reply must still find
    // it at the end.
    server.bend("slow", {.answer = Answer::only(7), .hold = true});
    auto slow = std::async([&] { return call(uid, "slow", {}, {.total = 100}).code; });
    ASSERT_TRUE(server.wait_for("slow"));

    const auto talk = [&](int thread) {
        // The number sent back is unique among all calls: thread 3 uses 3000 to 3199, thread 4
        // starts at 4000. A reply that reaches the wrong thread is noticed by it even where the
        // letters agree, as for threads 0 and 26. With i % 50 each thread sends four long texts,
        // thread 3 at i = 3, 53, 103 and 153, so that they mix with the short ones of others.
        for (int i = 0; i < 200; ++i) {
            // Now and then one that is too long to be left to others or to arrive in one piece.
            const std::string text(i % 50 == thread ? 300'000 : 10, static_cast<char>('a' + thread % 26));
            const Result result = call(uid, "echo", {Value::of(thread * 1000 + i), Value::of(std::string_view(text))});
            if (!result.values || result.values->at(0).number != thread * 1000 + i || result.values->at(1).text != text)
                return false;
        }
        return true;
    };
    std::vector<std::future<bool>> threads;
    for (int thread = 0; thread < 32; ++thread) threads.push_back(std::async(std::launch::async, talk, thread));
    for (auto &thread : threads) EXPECT_TRUE(thread.get());

    // After 6400 other replies the held call must still be waiting, neither answered nor given up.
    EXPECT_EQ(slow.wait_for(0s), std::future_status::timeout);
    server.release("slow");
    EXPECT_EQ(slow.get(), 7);
}

// Has 32 threads make 64,000 calls over one connection. A thread that isn't woken for its reply
// runs into the limit of five seconds, gets a code other than 0 and stops counting, so its sum
// stays below 2000.
TEST(BusyConnection, ForgetsNoCaller)
{
    PrintServer server{{.sign_of_life = 1h, .log = false}}; // a sign of life would wake the forgotten, too
    server.teach("echo", [](const Received &call) { return Answer::with(call.arguments); });
    const int32 uid = connection_to(server.port());
    std::vector<std::future<int>> threads;
    for (int thread = 0; thread < 32; ++thread)
        threads.push_back(std::async(std::launch::async, [&] {
            int answered = 0;
            while (answered < 2000 && call(uid, "echo", {}, {.total = 5}).code == 0) ++answered;
            return answered;
        }));
    for (auto &thread : threads) EXPECT_EQ(thread.get(), 2000);
    tessary_trpc_io_disconnect(uid);
}

// Goes through the cases in this order on a single connection. Those up to "after all that" must
// leave it usable, however bad the reply was; the next one cuts it, and the last finds it gone. A
// call that was under way during the break gets another code than one made later.
TEST_F(Connection, TellsWhatBecameOfACall)
{
    const Bytes overlong{9, 0, 0, 0, 0, 0};
    const struct {
        const char *what;
        Bend bend;
        Limits limits;
        int32 code;
        // Follows the code unless a case says otherwise. The four cases with code 0 and false are
        // replies that arrive but can't be read as values: call() then reports 0 and leaves the
        // values empty.
        bool readable = code == 0;
    } cases[] = {
        {"no reply in all the time", {.delay = 1500ms}, {.total = 1}, ZORPCORE_NO_REPLY},
        {"no sign of life", {.silent = true}, {.idle = 1}, ZORPCORE_NO_REPLY},
        {"signs of life", {.delay = 1500ms}, {.idle = 1}, 0},
        {"not known", {.not_offered = true}, {}, ZORPCORE_UNKNOWN_CALL},
        {"cut short", {.truncate = 1}, {}, 0, false},
        {"shorter than it says", {.raw_reply = overlong}, {}, 0, false},
        {"shorter than its length", {.raw_reply = Bytes{1}}, {}, 0, false},
        {"without a reply", {.answer = Answer::only(0)}, {}, 0, false},
        {"one way", {.silent = true}, {.one_way = true}, ZORPCORE_ONE_WAY},
        {"after all that", {}, {}, 0},
        {"in the middle of the call", {.cut = Bend::Cut::before_reply}, {}, ZORPCORE_CONNECTION_LOST},
        {"after the end", {}, {}, ZORPCORE_NO_CONNECTION},
    };
    for (const auto &[what, bend, limits, code, readable] : cases) {
        // Replaces the bend of the case before, so an empty one brings back the plain echo.
        server.bend("echo", bend);
        const Result result = call(uid, "echo", {Value::of(1)}, limits);
        EXPECT_EQ(result.code, code) << what;
        EXPECT_EQ(result.values.has_value(), readable) << what;
    }
    // A number that belongs to no connection is answered like one whose connection has ended.
    EXPECT_EQ(call(uid + 1000, "echo").code, ZORPCORE_NO_CONNECTION);
}

TEST_F(Connection, BringsTheServersPercentageToTheTicket)
{
    // The callback runs on the thread that waits for the reply, and makes a call of its own.
    const auto call_back = [](char *state) { EXPECT_EQ(call(*reinterpret_cast<int32 *>(state), "echo").code, 0); };
    // 40 has to show up on the ticket, while 100 and -1 must leave it at 0.
    for (const float percent : {40.F, 100.F, -1.F}) {
        // Clears the count of calls, so that wait_for() below starts from zero in each round.
        server.forget();
        // Just the first call is held. The one that the callback makes and the one further down
        // get a normal reply, or the test would wait for itself.
        server.bend("echo", {.hold = true, .times = 1, .percent = percent});
        Background held([&](TessaryNBTicket *ticket) {
            // The registration happens on the worker before the call begins, so the first
            // percentage already finds the callback.
            if (percent == 40) nb_register_progress_callback(ticket, call_back, &uid, 0, 1);
            return call(uid, "echo", {}, {.ticket = ticket}).code;
        });
        // At 40 percent the server sees two calls, the held one and the callback's. The second
        // proves that the callback has run before the ticket is looked at.
        ASSERT_TRUE(server.wait_for("echo", percent == 40 ? 2 : 1));
        EXPECT_EQ(call(uid, "echo").code, 0); // its reply comes behind the sign of life
        float32 shown = 0;
        nb_check_progress(&held.ticket, &shown, nullptr, nullptr);
        EXPECT_EQ(shown, percent == 40 ? 40 : 0);
        server.release("echo");
        EXPECT_EQ(held.code(), 0);
    }
}

// Calls that come and go on the same connection must not count as signs of life for the one that
// waits. Its idle limit is one second and a round takes at least 200 ms, so about five rounds are
// expected; 15 would mean three seconds. The bound of 20 ends the loop if the limit is put off
// again and again.
TEST_F(Connection, HearsNothingFromASilentServerWhileOthersGiveUp)
{
    server.bend("echo", {.silent = true});
    auto waiting = std::async(std::launch::async, [&] { return call(uid, "echo", {}, {.idle = 1}).code; });
    int others = 0;
    while (waiting.wait_for(200ms) != std::future_status::ready && others < 20) {
        Background other([&](TessaryNBTicket *ticket) { return call(uid, "echo", {}, {.ticket = ticket}).code; });
        // In the first round this waits for two calls: the one that waits all along and the first
        // of the others. The cancellation thus meets a call that has reached the server.
        ASSERT_TRUE(server.wait_for("echo", ++others + 1));
        nb_cancel(&other.ticket);
        EXPECT_EQ(other.code(), ZORPCORE_CANCELLED);
    }
    EXPECT_LT(others, 15);
    EXPECT_EQ(waiting.get(), ZORPCORE_NO_REPLY);
}

// The callers share one connection, where one of them reads for all and the rest sleep. Waiting
// for the server to see each call before the next starts fixes who came first. When the reader is
// cancelled, another has to take over reading, or the calls after it would get no reply.
TEST_F(Connection, CancelsACallWhereverItWaits)
{
    server.bend("held", {.hold = true});
    const auto held = [&](TessaryNBTicket *ticket) { return call(uid, "held", {}, {.ticket = ticket}).code; };
    Background reading(held);
    ASSERT_TRUE(server.wait_for("held", 1));
    Background sleeping(held);
    ASSERT_TRUE(server.wait_for("held", 2));
    Background staying(held);
    ASSERT_TRUE(server.wait_for("held", 3));

    const auto start = Clock::now();
    for (Background *const waiting : {&reading, &sleeping}) {
        nb_cancel(&waiting->ticket);
        EXPECT_EQ(waiting->code(), ZORPCORE_CANCELLED);
    }
    EXPECT_LT(Clock::now() - start, 2s);
    EXPECT_EQ(call(uid, "echo").code, 0); // somebody still reads
    server.release("held");               // and the late replies hurt nobody
    // Nobody taught the server "held", so once released it says that it doesn't know the call.
    // This code shows that the real reply arrived, behind two that no longer have a caller.
    EXPECT_EQ(staying.code(), ZORPCORE_UNKNOWN_CALL);
    EXPECT_EQ(call(uid, "echo").code, 0);
}

// The length 7 covers the six letters and the zero behind them. The log holds the argument as the
// server has opened it, together with a note whether it came sealed, so both the sealing and the
// text are checked.
TEST_F(Connection, SealsTheTextsOfServiceCalls)
{
    char *reply = nullptr;
    EXPECT_EQ(trpc_call(uid, "trpc_set_application_key", "secret", 7, nullptr, &reply, 20, 0, 0, 10, 0, 0, nullptr, nullptr, ""),
              0);
    const auto log = server.log("trpc_set_application_key");
    ASSERT_EQ(log.size(), 1u);
    EXPECT_TRUE(log[0].sealed);
    EXPECT_EQ(log[0].arguments.at(0).text, "secret");
}

// The list is flat and read in pairs, a name and its fingerprint: a with b, c with d. A lookup
// gives 1 if both fit, 0 if the name is listed with another fingerprint, and -2 if the name is not
// listed, as before the list came. "b" occurs as a fingerprint alone, so as a name it gives -2.
TEST_F(Connection, KnowsTheCallsThatTheServerLists)
{
    Client client(server);
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, "a", "b"), -2);
    const Bytes list =
        write_body({Value::array({Value::of("a"), Value::of("b"), Value::of("c"), Value::of("d")})}, nullptr, false);
    trpc_client_add_fingerprints(&client.handle, list.data());
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, "a", "b"), 1);
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, "c", "b"), 0);
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, "b", "b"), -2);
}

// --- Set-up

TEST(ConnectionSetUp, TellsWhyThereIsNoConnection)
{
    PrintServer server({.newest_version = 15});
    PrintServer refusing({.refuse = -73});
    PrintServer silent;
    silent.bend("hello", {.silent = true});
    int free_port = 0;
    {
        // The server is gone at the end of this statement, which leaves a port number where nobody
        // listens any more.
        free_port = PrintServer({.tls_port = -1}).port();
    }
    // The server knows versions up to 15, so a client that insists on 16 is turned away with a
    // code of its own. The refusing server's -73 must reach the caller unchanged.
    EXPECT_EQ(connection_to(server.port(), 16), -28);
    EXPECT_EQ(connection_to(refusing.port()), -73);
    EXPECT_EQ(connection_to(free_port), ZORPCORE_NO_CONNECTION);
    // Beyond 65535, so no port at all; cut to 16 bits it would become 4464 and might reach a
    // stranger.
    EXPECT_EQ(connection_to(70000), ZORPCORE_NO_CONNECTION);
    EXPECT_EQ(connection_to(server.port(), 0, 10, false, ""), -2);
    // The silent server accepts the connection but leaves the greeting unanswered, so just the
    // limit of one second can end the attempt. Five seconds leave room for a slow machine.
    const auto start = Clock::now();
    EXPECT_EQ(connection_to(silent.port(), 0, 1), ZORPCORE_NO_CONNECTION);
    EXPECT_LT(Clock::now() - start, 5s);

    // Starting from 0 the client asks for no particular version and finds the server's newest one
    // here afterwards.
    int32 version = 0;
    const int32 uid = tessary_trpc_io_initialize("localhost", server.port(), &version, 0, 0, 0);
    EXPECT_GT(uid, 0);
    EXPECT_EQ(version, 15);
    tessary_trpc_io_disconnect(uid);
}

TEST(ConnectionSetUp, TrustsOnlyTheServerThatItAskedFor)
{
    PrintServer server;
    server.teach("echo", [](const Received &call) { return Answer::with(call.arguments); });
    const auto secure = [&](const char *host) { return connection_to(server.tls_port(), 0, 10, true, host); };
    // Without this variable OpenSSL looks at the system's authorities, which don't know the one
    // that signed the test server's certificate.
    unsetenv("SSL_CERT_FILE");
    EXPECT_EQ(secure("127.0.0.1"), ZORPCORE_NO_CONNECTION);

    setenv("SSL_CERT_FILE", server.certificate_file().c_str(), 1);
    EXPECT_EQ(secure("127.1"), ZORPCORE_NO_CONNECTION); // gets there, but isn't in the certificate
    for (const char *host : {"127.0.0.1", "localhost"}) {
        const int32 uid = secure(host);
        ASSERT_GT(uid, 0) << host;
        // A TLS record holds at most 16,384 bytes, so each text needs at least 62 of them. Four
        // calls at once let requests and replies of that length cross on one connection, where
        // sealing and opening must not get in each other's way.
        const std::string text(1'000'000, 'x');
        std::vector<std::future<Result>> calls;
        for (int i = 0; i < 4; ++i)
            calls.push_back(
                std::async(std::launch::async, [&] { return call(uid, "echo", {Value::of(std::string_view(text))}); }));
        for (auto &call : calls) {
            const Result result = call.get();
            ASSERT_TRUE(result.values);
            // Compared with == inside EXPECT_TRUE, so that a failure doesn't print a million
            // letters twice.
            EXPECT_TRUE(result.values->at(0).text == text);
        }
        tessary_trpc_io_disconnect(uid);
    }
    // The environment belongs to the whole process, and later tests must not inherit this
    // authority.
    unsetenv("SSL_CERT_FILE");
}

// TLS needs room for what it seals.
TEST(SecureConnection, OutlivesALackOfMemoryOrEnds)
{
    PrintServer server;
    server.teach("echo", [](const Received &call) { return Answer::with(call.arguments); });
    setenv("SSL_CERT_FILE", server.certificate_file().c_str(), 1);
    // Built before memory gets short, so that the allowance is spent on the call alone. For the
    // same reason trpc_call() is used directly below, as call() would first have to pack its
    // values.
    const Bytes request = write_body({Value::of(std::string_view(std::string(50'000, 'x')))}, nullptr, false);
    // Each round lets one allocation more succeed than the round before, which moves the failure
    // step by step through the sending. A new connection every time keeps the damage of one round
    // out of the next.
    for (int allocations = 0; allocations < 20; ++allocations) {
        const int32 uid = connection_to(server.tls_port(), 0, 10, true);
        allocations_left = allocations;
        trpc_call(uid, "echo", request.data(), static_cast<int32>(request.size()), nullptr, nullptr, 20, 1, 0, 2, 0, 0, "match",
                  nullptr, "");
        allocations_left = -1;
        // Two outcomes are right: the connection still works, or it is known to be gone. A call
        // that gets no reply would mean that a half-sealed request was left on the way.
        EXPECT_THAT(call(uid, "echo", {}, {.total = 2}).code, testing::AnyOf(0, ZORPCORE_NO_CONNECTION)) << allocations;
        tessary_trpc_io_disconnect(uid);
    }
    unsetenv("SSL_CERT_FILE");
}

TEST(ConnectionSetUp, EndsInTimeInTheMiddleOfARecord)
{
    const printserver::Certificate certificate("127.0.0.1");
    setenv("SSL_CERT_FILE", certificate.authority_file().c_str(), 1);
    printserver::Listener listener(0);
    // Kept outside the handler, because the connection would close with its stream when the
    // handler returns. The client would then see an end instead of the silence that is tested
    // here.
    std::optional<printserver::Stream> client;
    listener.start([&](printserver::Socket socket) {
        // Read before the socket is moved into the stream. It serves to write past TLS, straight
        // to the connection.
        const int number = socket.number();
        client.emplace(std::move(socket), certificate.context());
        // Five bytes of head and three of content go out, so the client waits for 61 more that
        // don't come.
        const char record[] = {23, 3, 3, 0, 64, 1, 2, 3}; // 64 bytes should follow its head
        EXPECT_TRUE(client->open());
        EXPECT_EQ(send(number, record, sizeof record, 0), ssize_t{sizeof record});
    });
    auto connecting = std::async(std::launch::async, [&] { return connection_to(listener.port(), 0, 1, true); });
    // The attempt has to end by its own limit of one second, so this is checked before stop() and
    // reset() close anything.
    EXPECT_EQ(connecting.wait_for(5s), std::future_status::ready);
    listener.stop();
    client.reset();
    EXPECT_EQ(connecting.get(), ZORPCORE_NO_CONNECTION);
    unsetenv("SSL_CERT_FILE");
}

// --- A server that doesn't keep to the protocol

TEST(HostileServer, LosesItsConnection)
{
    // A head alone, with no payload behind it. The length it gives must be judged before anything
    // is reserved or awaited for it.
    const auto announce = [](std::uint32_t length, Kind kind) {
        Bytes head(protocol::Header::size);
        protocol::Header{length, kind, 1}.write(head.data());
        return head;
    };
    const auto event = [](Writer &to) { protocol::Event{.has_data = true, .data = {}}.write(to); };
    // Covers lengths beyond the limit or too short for their kind, kinds that don't exist or that
    // a server may not send, a reply to a call that nobody made, and contents that can't be read
    // or opened.
    const std::function<void(Puppet &)> attacks[] = {
        [&](Puppet &server) { server.say(announce(protocol::max_payload + 1, Kind::reply)); },
        [&](Puppet &server) { server.say(announce(0xffffffff, Kind::event)); },
        [&](Puppet &server) { server.say(announce(0, Kind{})); },
        [&](Puppet &server) { server.say(announce(0, Kind{77})); },
        [&](Puppet &server) { server.say(announce(3, Kind::reply)); },
        [&](Puppet &server) { server.say(Kind::reply, server.call + 1, [](Writer &to) { to.number(0); }); },
        [&](Puppet &server) { server.say(Kind::status, 0, [](Writer &to) { to.number(std::int64_t{0}); }); },
        [&](Puppet &server) { server.say(Kind::event, 0, [](Writer &to) { to.number(0); }); },
        [&](Puppet &server) { server.say(Kind::sealed_event, 0, [](Writer &) {}); },
        [&](Puppet &server) { server.say(Kind::sealed_event, 0, [](Writer &to) { to.raw(Bytes(64)); }); },
        [&](Puppet &server) { server.say(Kind::call, 0, [](Writer &) {}); },
        [&](Puppet &server) {
            // One such event fills the window by its data alone, so the second goes beyond what a
            // server may have under way.
            const Bytes data(protocol::event_window);
            for (int i = 0; i < 2; ++i) server.say(Kind::event, 0, [&](Writer &to) { event(to), to.raw(data); });
        },
    };
    for (const auto &attack : attacks) {
        Puppet server;
        auto waiting = std::async(std::launch::async, [&] { return call(server.uid, "x").code; });
        // Also stores the number of the call in server.call, from which one of the attacks makes a
        // wrong one. The attack comes when the call is surely waiting, so it has to end with a
        // lost connection.
        server.hear(Kind::call);
        attack(server);
        EXPECT_EQ(waiting.get(), ZORPCORE_CONNECTION_LOST) << &attack - attacks;
        EXPECT_EQ(call(server.uid, "x").code, ZORPCORE_NO_CONNECTION);
    }
}

TEST(SlowServer, StillGetsWhatWasGivenUpHalfway)
{
    Puppet server;
    server.take_little_at_once();
    // Two megabytes, 2,097,152 letters, are more than fits on the way to a server that takes
    // little, so the write stalls in the middle.
    const std::string text(2 << 20, 'x');
    const std::vector<Value> large{Value::of(std::string_view(text))};
    // The time runs out with part of the request sent. The rest has to follow nevertheless, since
    // the server would otherwise take the next request for the missing part.
    EXPECT_EQ(call(server.uid, "pushed", large, {.total = 1, .one_way = true}).code, ZORPCORE_NO_REPLY);
    const auto tell = [&](const char *name, int32 bulk, const char *fingerprint = nullptr, TessaryNBTicket *ticket = nullptr) {
        return trpc_call(server.uid, name, nullptr, 0, nullptr, nullptr, 20, 0, 0, 5, 0, bulk, fingerprint, ticket, "");
    };
    // This request queues up behind the stalled one and is withdrawn before its first byte. The
    // two after it use the same cancelled ticket: they report the cancellation at once, but their
    // messages stay in the queue.
    Background cancelled([&](TessaryNBTicket *ticket) {
        const int32 code = call(server.uid, "never begun", large, {.ticket = ticket}).code;
        // What a server only has to be told reaches it all the same, and isn't waited for.
        EXPECT_EQ(tell("withdrawn", ZORPCORE_AWAITED, nullptr, ticket), ZORPCORE_CANCELLED);
        EXPECT_EQ(tell("closed", ZORPCORE_UNLESS_SILENT, "match", ticket), ZORPCORE_CANCELLED);
        return code;
    });
    std::this_thread::sleep_for(50ms);
    nb_cancel(&cancelled.ticket);
    EXPECT_EQ(cancelled.code(), ZORPCORE_CANCELLED);
    EXPECT_EQ(tell("told", ZORPCORE_PUSHED), ZORPCORE_ONE_WAY);

    const auto heard = [&] {
        const Bytes payload = server.hear(Kind::call);
        // The payload holds the name besides the text, so being longer than the text means that
        // the large argument arrived to its end.
        return std::string(protocol::Call::read(payload)->name) + (payload.size() > text.size() ? ", whole" : "");
    };
    auto waiting = std::async(std::launch::async, [&] { return call(server.uid, "next").code; });
    std::vector<std::string> all;
    do all.push_back(heard());
    while (all.back() != "next");
    // "never begun" is missing, and the others keep the order in which they were made.
    EXPECT_THAT(all, ElementsAre("pushed, whole", "withdrawn", "closed", "told", "next"));
    server.say(Kind::reply, server.call, [](Writer &to) { to.number(5); });
    EXPECT_EQ(waiting.get(), 5);
}

// Requests behind a stalled one wait for their turn, and a caller that gives up takes its own
// back. The code for it is ZORPCORE_NOT_SENT, which tells that the server can't have seen the
// request, unlike ZORPCORE_NO_REPLY.
TEST(SlowServer, NeverGetsWhatWasGivenUpBehindAStalledWrite)
{
    Puppet server;
    server.take_little_at_once();
    const std::string text(2 << 20, 'x');
    const std::vector<Value> large{Value::of(std::string_view(text))};
    Background stalled([&](TessaryNBTicket *ticket) { return call(server.uid, "stalled", large, {.ticket = ticket}).code; });
    Bytes rest(server.hear_beginning(Kind::call));
    auto patient = std::async(std::launch::async, [&] { return call(server.uid, "patient").code; });
    auto outlasting = std::async(std::launch::async, [&] { return call(server.uid, "outlasting", {}, {.total = 2}).code; });
    EXPECT_EQ(call(server.uid, "impatient", {}, {.total = 1}).code, ZORPCORE_NOT_SENT);
    nb_cancel(&stalled.ticket);
    // The caller is free at once, but its request stays on the line half sent. "outlasting" is
    // thus still blocked when its two seconds are over.
    EXPECT_EQ(stalled.code(), ZORPCORE_CANCELLED);
    EXPECT_EQ(outlasting.get(), ZORPCORE_NOT_SENT);

    // Takes in the remainder of "stalled". The frame after it must be "patient", with nothing of
    // the two that gave up.
    server.receive(rest);
    const Bytes next = server.hear(Kind::call);
    EXPECT_EQ(protocol::Call::read(next)->name, "patient");
    server.say(Kind::reply, server.call, [](Writer &to) { to.number(5); });
    EXPECT_EQ(patient.get(), 5);
}

TEST(SlowServer, CannotHaveGotWhatStillWaitedWhenItWent)
{
    Puppet server;
    server.take_little_at_once();
    const std::string text(2 << 20, 'x');
    auto stalled =
        std::async(std::launch::async, [&] { return call(server.uid, "x", {Value::of(std::string_view(text))}).code; });
    server.hear_beginning(Kind::call);
    auto waiting = std::async(std::launch::async, [&] { return call(server.uid, "x").code; });
    std::this_thread::sleep_for(50ms); // until it has left its request; the answer is the same before that
    tessary_trpc_io_disconnect(server.uid);
    // Part of this request was out, so it is unknown what the server made of it. The other hadn't
    // begun, and its code says so.
    EXPECT_EQ(stalled.get(), ZORPCORE_CONNECTION_LOST);
    EXPECT_EQ(waiting.get(), ZORPCORE_NO_CONNECTION);
}

TEST(SlowServer, DelaysNobodyWhoHasAReply)
{
    Puppet server;
    server.take_little_at_once();
    std::vector<std::future<Result>> waiting;
    std::vector<std::uint32_t> numbers;
    const auto start_call = [&](const std::vector<Value> &arguments) {
        waiting.push_back(
            std::async(std::launch::async, [&, arguments] { return call(server.uid, "x", arguments, {.total = 5}); }));
    };
    // Each call is heard before the next one starts, which puts the numbers in the same order as
    // the futures. The first to wait is the one that reads for the others.
    for (int i = 0; i < 5; ++i) {
        start_call({});
        server.hear(Kind::call);
        numbers.push_back(server.call);
    }
    std::this_thread::sleep_for(50ms); // until they sleep
    const std::string text(2 << 20, 'x');
    start_call({Value::of(std::string_view(text))});
    server.hear_beginning(Kind::call);

    // All at once, and first to the one that is still sending.
    Bytes replies;
    // Counts down from 5: first the reply to the large call, whose number is the latest in
    // server.call, then those to calls 4, 3, 2 and 1. Call 0 gets none and goes on waiting.
    for (std::size_t i = 5; i > 0; --i) {
        const Bytes reply = make_frame(Kind::reply, i == 5 ? server.call : numbers[i], [](Writer &to) { to.number(7); });
        replies.insert(replies.end(), reply.begin(), reply.end());
    }
    // In one piece, so that the reader finds all the replies together. It must hand them out
    // although the first belongs to a caller that is stuck in its write.
    server.say(replies);
    // Two seconds lie well below the calls' own limit of five, so a call that merely ran out of
    // time doesn't pass.
    for (std::size_t i = 1; i < 5; ++i) EXPECT_EQ(waiting[i].wait_for(2s), std::future_status::ready) << i;
    // Ends calls 0 and 5, whose futures would otherwise keep the test waiting until their time is
    // up.
    tessary_trpc_io_disconnect(server.uid);
}

// A stalled write must not stop the reading. It is tried first with a caller waiting for its
// reply, then with a status when no call is waiting at all.
TEST(SlowServer, IsHeardThoughItTakesNothing)
{
    Puppet server;
    server.take_little_at_once();
    auto reading = std::async(std::launch::async, [&] { return call(server.uid, "x").code; });
    server.hear(Kind::call);
    const std::string text(2 << 20, 'x');
    EXPECT_EQ(call(server.uid, "pushed", {Value::of(std::string_view(text))}, {.total = 1, .one_way = true}).code,
              ZORPCORE_NO_REPLY);
    server.say(Kind::reply, server.call, [](Writer &to) { to.number(5); });
    EXPECT_EQ(reading.get(), 5);
    std::this_thread::sleep_for(50ms);
    server.say(Kind::status, 0, [](Writer &to) { to.number(1); });
    EXPECT_TRUE(comes_true([&] { return check_monitor_host_status(server.uid) == 1; }));
}

// --- Events

// Collects the events that a callback gets.
class Events {
public:
    static void take(zorpcore_event *event, void *self) { static_cast<Events *>(self)->take(*event); }

    // Returns what has come after ten seconds at the latest, even if it is less than count. The
    // whole list is given, so a comparison also finds events that came too often.
    std::vector<int> wait_for(std::size_t count)
    {
        std::unique_lock lock(lock_);
        came_.wait_for(lock, 10s, [&] { return values_.size() >= count; });
        return values_;
    }
    // Runs before the value is recorded and outside the lock, so it may block or call the server
    // while wait_for() goes on. Nothing guards the function itself, so it has to be set before the
    // callback is added.
    std::function<void(const zorpcore_event &)> meanwhile = [](const zorpcore_event &) {};

private:
    void take(const zorpcore_event &event)
    {
        meanwhile(event);
        const std::lock_guard lock(lock_);
        values_.push_back(event.value);
        came_.notify_all();
    }

    std::mutex lock_;
    std::condition_variable came_;
    std::vector<int> values_;
};

constexpr int32 job_event = 68501;

class PushedEvents : public testing::Test {
protected:
    int32 uid() const { return client.handle.uid; }
    int32 set() { return con_set_interest(&client.handle, uid(), job_event, 1, 0, 0); }
    int32 unset() { return con_unset_interest(&client.handle, uid(), job_event, 1, 0, 0); }
    // The callback is at the first of two events until it may go on.
    void begin_to_take()
    {
        events.meanwhile = [this](const zorpcore_event &) {
            entered.set_value();
            go_on.get_future().wait();
        };
        set();
        con_add_callback(uid(), Events::take, &events);
        server.push(job_event, 0, 1, 0);
        server.push(job_event, 0, 2, 0);
        entered.get_future().wait();
    }
    // On a thread of its own, because the deletion waits as long as the callback is running.
    std::future<int32> begin_to_delete()
    {
        return std::async(std::launch::async, [this] { return con_delete_callback(uid(), Events::take, &events); });
    }

    PrintServer server;
    Client client{server};
    Events events;
    std::promise<void> entered;
    std::promise<void> go_on;
};

// A callback is known by its function and its pointer together. Added twice with the same pair it
// gets each event once, while the same function with another pointer counts as a callback of its
// own.
TEST_F(PushedEvents, ReachEveryCallbackOfTheConnection)
{
    Events others;
    zorpcore_event seen{};
    std::string data;
    events.meanwhile = [&](const zorpcore_event &event) {
        seen = event;
        // Takes one byte more than the length says, to check the zero behind the data: five for
        // "job 1" and one for the zero make the six expected below.
        data.assign(static_cast<const char *>(event.data), static_cast<std::size_t>(event.data_length) + 1);
        EXPECT_EQ(call(uid(), "trpc_ping").code, 0); // a callback may call the server
    };
    ASSERT_EQ(set(), 0);
    con_add_callback(uid(), Events::take, &events);
    con_add_callback(uid(), Events::take, &events);
    con_add_callback(uid(), Events::take, &others);
    const std::string job = "job 1";
    EXPECT_TRUE(server.push(job_event, 1, 2, 3, &job));
    EXPECT_THAT(others.wait_for(1), ElementsAre(2));
    EXPECT_THAT(events.wait_for(1), ElementsAre(2));
    EXPECT_EQ(seen.connection, uid());
    EXPECT_EQ(seen.code, job_event);
    EXPECT_EQ(seen.sub_state, 1);
    EXPECT_EQ(seen.index, 3);
    EXPECT_EQ(data, std::string("job 1\0", 6));
}

TEST_F(PushedEvents, AreReportedByOtherClientsToo)
{
    Client reporter(server);
    set();
    con_add_callback(uid(), Events::take, &events);
    zorpcore_report report{};
    report.code = job_event;
    report.value = 9;
    EXPECT_EQ(trpc_blocking_CON_report_event(&reporter.handle, tessary_lookup_con_handle(&client.handle), &report, 0), 0);
    EXPECT_THAT(events.wait_for(1), ElementsAre(9));
}

TEST_F(PushedEvents, ComeInOrderHoweverSlowTheyAreTaken)
{
    // The future can be fetched from the promise just once, but the callback runs 20 times, so all
    // runs share it. Until the gate opens, 20 megabytes of events pile up behind the first.
    events.meanwhile = [&, gate = go_on.get_future().share()](const zorpcore_event &) { gate.wait(); };
    set();
    con_add_callback(uid(), Events::take, &events);
    const std::string data(1 << 20, 'x');
    for (int i = 0; i < 20; ++i) server.push(job_event, 0, i, 0, &data);

    // Neither replies nor the server's state wait for a callback.
    server.sleep(true);
    while (!check_monitor_host_status(uid())) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(call(uid(), "trpc_ping").code, 0);
    go_on.set_value();
    std::vector<int> all(20);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(events.wait_for(20), all);
}

// Interests are counted, and an unset without a set leaves the count at 0. From there two sets and
// an unset give 1, so the first push is taken; the last unset gives 0, and the second isn't. If
// the first unset had led to -1, the count would be 0 too early.
TEST_F(PushedEvents, StopWithTheLastInterest)
{
    con_add_callback(uid(), Events::take, &events);
    EXPECT_EQ(unset(), 0);
    set();
    set();
    unset();
    EXPECT_TRUE(server.push(job_event, 0, 1, 0));
    unset();
    EXPECT_FALSE(server.push(job_event, 0, 2, 0));
    EXPECT_THAT(events.wait_for(1), ElementsAre(1));
}

// A request that failed must not be counted. Otherwise the second set() would take the interest
// for known and not ask the server, which would then push to nobody.
TEST_F(PushedEvents, AreAskedForAgainWhenTheServerDidNotHear)
{
    server.bend("trpc_set_interest", {.not_offered = true, .times = 1});
    EXPECT_EQ(set(), ZORPCORE_UNKNOWN_CALL);
    EXPECT_EQ(set(), 0);
    EXPECT_TRUE(server.push(job_event, 0, 1, 0));
}

// Callbacks and interests belong to the handle's record and not to one connection, so the old
// number keeps its meaning after the change: an interest can be withdrawn under it, and a callback
// added under it can be deleted under the new one. The final disconnect ends this too.
TEST_F(PushedEvents, GoOnWhenTheConnectionIsReplaced)
{
    const int32 old = uid();
    con_add_callback(old, Events::take, &events);
    set();
    server.cut_connections();
    while (tessary_check_for_existing_server_handle(&client.handle)) std::this_thread::sleep_for(1ms);
    client.disconnect(0);
    client.connect(server);
    ASSERT_NE(uid(), old);
    EXPECT_TRUE(server.push(job_event, 0, 1, 0));
    EXPECT_THAT(events.wait_for(1), ElementsAre(1));
    EXPECT_GE(trpc_get_con_handle(old), 0);

    EXPECT_EQ(con_unset_interest(&client.handle, old, job_event, 1, 0, 0), 0);
    EXPECT_FALSE(server.push(job_event, 0, 2, 0));
    EXPECT_EQ(con_delete_callback(uid(), Events::take, &events), 0);

    client.disconnect(1);
    EXPECT_LT(con_add_callback(old, Events::take, &events), 0);
}

// Once the deletion has returned, the callback's object may be destroyed, so it has to wait for
// the run in progress and keep back the second event. A callback that deletes itself is the
// exception, as it would wait for itself.
TEST_F(PushedEvents, LeaveADeletedCallbackAlone)
{
    begin_to_take();
    auto deleting = begin_to_delete();
    EXPECT_EQ(deleting.wait_for(50ms), std::future_status::timeout);
    go_on.set_value();
    EXPECT_EQ(deleting.get(), 0);

    // A callback that deletes itself doesn't wait for its own end.
    Events last;
    last.meanwhile = [&](const zorpcore_event &) { con_delete_callback(uid(), Events::take, &last); };
    con_add_callback(uid(), Events::take, &last);
    server.push(job_event, 0, 3, 0);
    server.push(job_event, 0, 4, 0);
    EXPECT_EQ(last.wait_for(1).size(), 1u);
    // Ends the delivery first, so that no late event can slip in after the lists have been
    // compared.
    client.disconnect(1);
    EXPECT_THAT(events.wait_for(1), ElementsAre(1));
    EXPECT_EQ(last.wait_for(1).size(), 1u);
}

// The end of the connection also waits for the running callback. A deletion that comes in the
// meantime must still find that callback and wait as well, instead of returning because the
// connection is on its way out. Both futures wait in their destructors, so a deadlock shows as a
// test that doesn't end.
TEST_F(PushedEvents, LeaveADeletedCallbackAloneWhileTheirConnectionEnds)
{
    begin_to_take();
    auto ending = std::async(std::launch::async, [this] { client.disconnect(1); });
    EXPECT_EQ(ending.wait_for(50ms), std::future_status::timeout);
    auto deleting = begin_to_delete();
    EXPECT_EQ(deleting.wait_for(50ms), std::future_status::timeout);
    go_on.set_value();
}

// --- Handles

TEST(Handle, SignalsABreakOnce)
{
    PrintServer server;
    Client client(server);
    osa_mutex *const signal = client.record.fbsignal = osa_mutex_create(1);
    // Uses up the one unit that the signal was created with. From here on it can be taken again
    // just when somebody gives it, which is what a break does.
    osa_mutex_take(signal);
    EXPECT_NE(osa_mutex_take_timed(signal, 0, 20000), 0);
    EXPECT_NE(tessary_check_for_existing_server_handle(&client.handle), 0);
    server.cut_connections(); // while no call is waiting
    EXPECT_EQ(osa_mutex_take_timed(signal, 10, 0), 0);
    EXPECT_EQ(tessary_check_for_existing_server_handle(&client.handle), 0);
    EXPECT_EQ(call(client.handle.uid, "trpc_ping").code, ZORPCORE_NO_CONNECTION);
    client.disconnect(0);
    client.connect(server);
    client.disconnect(0); // not a break
    // Shows two things at once: the break was signalled a single time, and neither the new
    // connection nor the handle's own disconnect gave the signal again.
    EXPECT_NE(osa_mutex_take_timed(signal, 0, 20000), 0);
    osa_mutex_destroy(signal);
}

TEST(Handle, LeavesNothingOfABrokenConnectionThatItReplaces)
{
    // The directory iterator opens a descriptor too, but it does so in both counts, which cancels
    // out. The server runs in the same process, so its ends of the connections are counted as
    // well.
    const auto descriptors = [] {
        const std::filesystem::directory_iterator all("/proc/self/fd");
        return std::distance(begin(all), end(all));
    };
    PrintServer server;
    Client client(server);
    const auto before = descriptors();
    for (int i = 0; i < 10; ++i) {
        server.cut_connections();
        while (tessary_check_for_existing_server_handle(&client.handle)) std::this_thread::sleep_for(1ms);
        // Without a disconnect before it, so connecting has to clear away what the broken
        // connection held. One descriptor lost per round would make ten.
        client.connect(server);
    }
    for (int i = 0; i < 500 && descriptors() > before; ++i) std::this_thread::sleep_for(10ms); // the server's go later
    EXPECT_LE(descriptors(), before);
}

// A short wait has to fail while the status is held back. The second may begin before or after the
// release and must succeed either way.
TEST(Handle, WaitsForTheServersFirstStatus)
{
    PrintServer server;
    server.bend("status", {.hold = true});
    Client client(server);
    EXPECT_NE(tessary_get_server_status_event(&client.handle, 1), 0);
    auto waiting = std::async(std::launch::async, [&] { return tessary_get_server_status_event(&client.handle, 10); });
    server.release("status");
    EXPECT_EQ(waiting.get(), 0);
    EXPECT_EQ(check_monitor_host_status(client.handle.uid), 0);
}

// The copy has its own name and points to itself. It still reaches the server after the original
// has changed its connection, and once the original has ended for good it reports that there is
// none, but remains valid memory until it is freed.
TEST(Handle, IsOutlivedByItsCopies)
{
    PrintServer server;
    TessaryServerHandle *copy = nullptr;
    {
        Client client(server);
        char name[] = "ann";
        client.handle.username = name;
        ASSERT_EQ(tessary_duplicateTessaryServerHandle(&copy, &client.handle), 0);
        EXPECT_EQ(copy->self, copy);
        EXPECT_STREQ(copy->username, "ann");
        client.disconnect(0);
        client.connect(server);
        EXPECT_EQ(call(copy->uid, "trpc_ping").code, 0);
        EXPECT_NE(tessary_check_for_existing_server_handle(copy), 0);
    }
    EXPECT_EQ(call(copy->uid, "trpc_ping").code, ZORPCORE_NO_CONNECTION);
    EXPECT_EQ(tessary_check_for_existing_server_handle(copy), 0);
    tessary_freeTessaryServerHandle(copy);
}

TEST(Handle, MayBeConnectedWhileTheProcessExits)
{
    // In this style the child runs the test program anew instead of merely forking, so no threads
    // of earlier tests are missing in it.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto leave = [] {
        // Neither object is deleted, because the detached threads use them until the process is
        // gone.
        auto *const server = new PrintServer;
        auto *const client = new Client(*server);
        con_set_interest(&client->handle, client->handle.uid, job_event, 1, 0, 0);
        con_add_callback(
            client->handle.uid, [](zorpcore_event *, void *) {}, nullptr);
        std::thread([=] {
            while (call(client->handle.uid, "trpc_ping").code == 0) continue;
        }).detach();
        std::thread([=] {
            while (server->push(job_event, 0, 0, 0)) continue;
        }).detach();
        // Lets both threads get going, so that exit() tears down the statics while a call and an
        // event are under way. It must end with code 0, without a crash or a hang.
        std::this_thread::sleep_for(50ms);
        std::exit(0);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

} // namespace
