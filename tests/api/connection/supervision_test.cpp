// Whether a connection can be used, whether the server is ready and stays alive, and whether its events arrive.
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <semaphore>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "layers.h"
#include "printserver.h"

using namespace printserver;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// Connected as an application is.
class Online {
public:
    explicit Online(const PrintServer &server, std::string protocol = "trpc")
    {
        char host[] = "127.0.0.1";
        const bool tls = protocol != "trpc";
        if (tls) setenv("SSL_CERT_FILE", server.certificate_file().c_str(), 1);
        const int32 port = tls ? server.tls_port() : server.port();
        EXPECT_EQ(INIT_connectToNonStandardServer(host, nullptr, nullptr, protocol.data(), port, -1, 5, &handle_, nullptr),
                  TESSARY_RESULT_OK);
    }
    ~Online() { EXPECT_EQ(INIT_disconnectFromServer(&handle_, nullptr), TESSARY_RESULT_OK); }
    Online(const Online &) = delete;
    Online &operator=(const Online &) = delete;

    operator TessaryServerHandle *() { return &handle_; }
    TessaryServerHandle *operator->() { return &handle_; }
    tshx &record() { return *tessary_get_tshx(&handle_); }

private:
    TessaryServerHandle handle_{};
};

// The ticket of a call in the background.
class Background {
public:
    ~Background() { NB_cancel_block_destroy(&ticket_); }
    operator TessaryNBTicket *() { return &ticket_; }

    TessaryResult result()
    {
        TessaryResult result = TESSARY_RESULT_PENDING;
        NB_blockAndCheck(&ticket_, &result);
        return result;
    }
    // And no later than it should.
    TessaryResult result_of_cancelling()
    {
        std::this_thread::sleep_for(50ms); // it is at its waiting
        const auto begin = std::chrono::steady_clock::now();
        NB_cancel(&ticket_);
        const TessaryResult ended = result();
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 1900ms);
        return ended;
    }

private:
    TessaryNBTicket ticket_{};
};

TEST(Readiness, ToldByHandleAndServer)
{
    PrintServer server;
    Online handle(server);
    EXPECT_EQ(INIT_handleIsValid(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_OK);
    server.bend("are_all_services_ready", {.answer = Answer::only(-7245)});
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_BUSY);
    server.bend("are_all_services_ready", {.not_offered = true});
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_EQ(INIT_forceDisconnect(handle), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_handleIsValid(handle, nullptr), TESSARY_RESULT_INVALID_HANDLE);
}

TEST(Readiness, IsAwaitedWhileServicesStart)
{
    PrintServer server;
    Online handle(server);
    server.bend("are_all_services_ready", {.answer = Answer::only(-7245), .times = 1});
    TessaryServerHandle *variable = handle;
    EXPECT_EQ(INIT_waitForServerReady(&variable, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.log("are_all_services_ready").size(), 2u);
}

TEST(Readiness, IsAwaitedNoLongerThanTheTicketLasts)
{
    PrintServer server;
    Online handle(server);
    server.bend("are_all_services_ready", {.silent = true});
    server.bend("FEAT_getFeatureValue", {.hold = true});
    Background connect; // one that gets nowhere
    ASSERT_EQ(FEAT_getFeatureValue(handle, nullptr, nullptr, connect), TESSARY_RESULT_OK);

    TessaryServerHandle *connected = handle, *none = nullptr;
    Background silent, nowhere, unconnected, given_up;
    EXPECT_EQ(INIT_waitForServerReady(&connected, nullptr, silent), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_waitForServerReady(&none, nullptr, nowhere), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_waitForServerReady(&none, connect, unconnected), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_waitForServerReady(&none, connect, given_up), TESSARY_RESULT_OK);
    for (Background *each : {&silent, &nowhere, &unconnected}) EXPECT_EQ(each->result_of_cancelling(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(connect.result_of_cancelling(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(given_up.result(), TESSARY_RESULT_CANCELED);
}

TEST(Readiness, EndsWithAFailedConnect)
{
    char host[] = "127.0.0.1", protocol[] = "no such kind";
    TessaryServerHandle *handle = nullptr;
    Background connect;
    ASSERT_EQ(INIT_connect(host, nullptr, nullptr, nullptr, nullptr, protocol, 1, -1, 1, 1, 0, &handle, connect), 0);
    EXPECT_EQ(INIT_waitForServerReady(&handle, connect, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST(Readiness, IsNoticedSoonAfterAnAutomaticConnect)
{
    PrintServer server;
    char host[] = "127.0.0.1", protocol[] = "trpc";
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 3; ++i) {
        TessaryServerHandle *handle = nullptr;
        Background connect;
        ASSERT_EQ(INIT_connect(host, nullptr, nullptr, nullptr, nullptr, protocol, server.port(), -1, 5, 0, 1, &handle, connect),
                  0);
        EXPECT_EQ(INIT_waitForServerReady(&handle, connect, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 2500ms);
}

constexpr int32 initial_event = 68898;

TEST(EventChannel, IsAwaitedOnce)
{
    PrintServer server;
    Online handle(server);
    EXPECT_EQ(INIT_waitForEventChannelInit(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(std::atomic_ref(handle.record().event_channel_ready).load()); // the event may come once more
    const auto calls = server.log().size();
    EXPECT_EQ(INIT_waitForEventChannelInit(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.log().size(), calls);
}

TEST(EventChannel, MayAnswerAfterTheWait)
{
    PrintServer server;
    std::string traced;
    {
        Online handle(server);
        tshx &record = handle.record();
        const int32 uid = handle->uid;
        server.bend("trpc_set_interest", {.answer = Answer::only(0)}); // and then pushes nothing
        const auto listen = [](char *line, void *state) { *static_cast<std::string *>(state) += line; };
        tessary_trpc_trace_set_hook(listen, &traced);
        for (const int32 limit : {0, 90}) EXPECT_EQ(INIT_waitForEventChannelInit2(handle, limit, nullptr), TESSARY_RESULT_OK);
        EXPECT_THAT(traced, HasSubstr("timed out after 10 msec"));
        EXPECT_THAT(traced, HasSubstr("timed out after 160 msec")); // 10 + 30 + 50 + 70
        server.straighten("trpc_set_interest");

        std::counting_semaphore<> taken(0);
        const auto count = [](zorpcore_event *, void *state) { static_cast<std::counting_semaphore<> *>(state)->release(); };
        con_add_callback(uid, count, &taken); // comes after the library's own
        con_set_interest(handle, uid, initial_event, 1, 0, 0);
        server.push(initial_event, 1, record.event_con_handle + 1, 0);
        taken.acquire();
        EXPECT_FALSE(record.event_channel_ready);
        server.push(initial_event, 1, record.event_con_handle, 0);
        taken.acquire();
        EXPECT_TRUE(record.event_channel_ready);
        con_delete_callback(uid, count, &taken);
        for (int i = 0; i < 100; ++i) server.push(initial_event, 1, record.event_con_handle, i);
    } // some of them are still on their way to a record that goes
    tessary_trpc_trace_set_hook(nullptr, nullptr);
}

TEST(EventChannel, IsAwaitedNoLongerThanTheTicketLasts)
{
    PrintServer server;
    Online handle(server);
    server.bend("trpc_set_interest", {.answer = Answer::only(0)}); // and then pushes nothing
    Background wait;
    ASSERT_EQ(INIT_waitForEventChannelInit2(handle, 10000, wait), TESSARY_RESULT_OK);
    EXPECT_EQ(wait.result_of_cancelling(), TESSARY_RESULT_CANCELED);
}

// The disconnect may come between two calls of a callback.
TEST(EventChannel, LastsAsLongAsACallbackThatWaitsForIt)
{
    PrintServer server;
    char host[] = "127.0.0.1";
    for (int round = 0; round < 30; ++round) {
        TessaryServerHandle handle{};
        ASSERT_EQ(INIT_connectToNonStandardServer(host, nullptr, nullptr, nullptr, server.port(), -1, 5, &handle, nullptr),
                  TESSARY_RESULT_OK);
        const auto wait = [](zorpcore_event *, void *handle) {
            for (int i = 0; i < 4; ++i) INIT_waitForEventChannelInit2(static_cast<TessaryServerHandle *>(handle), 0, nullptr);
        };
        con_add_callback(handle.uid, wait, &handle);
        con_set_interest(&handle, handle.uid, initial_event, 1, 0, 0);
        server.push(initial_event, 1, -1, 0);
        std::this_thread::sleep_for(5ms); // it is at its first call
        TessaryResult closed = TESSARY_RESULT_BUSY;
        while (closed == TESSARY_RESULT_BUSY) closed = INIT_disconnectFromServer(&handle, nullptr);
        EXPECT_EQ(closed, TESSARY_RESULT_OK);
    }
}

TEST(Monitor, LetsTheServerSleepAndEndsWithItsTicket)
{
    PrintServer server;
    Online handle(server);
    server.sleep(true);
    Background monitor;
    ASSERT_EQ(INIT_monitorServer(handle, 1, 0, monitor), TESSARY_RESULT_OK);
    EXPECT_FALSE(server.wait_for("trpc_ping", 1, 1300ms));
    EXPECT_EQ(server.connections(), 2);
    server.sleep(false);
    EXPECT_TRUE(server.wait_for("trpc_ping"));
    EXPECT_EQ(monitor.result_of_cancelling(), TESSARY_RESULT_CANCELED);
    for (int i = 0; i < 100 && server.connections() > 1; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(server.connections(), 1);
}

TEST(Monitor, EndsWhenASleepingServerGoes)
{
    PrintServer server;
    Online handle(server);
    server.sleep(true);
    server.forget();
    Background monitor;
    ASSERT_EQ(INIT_monitorServer(handle, 1, 0, monitor), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("trpc_get_fingerprints"));
    EXPECT_FALSE(server.wait_for("trpc_ping", 1, 300ms));
    server.cut_connections();
    // Unreachable where the cut still meets the set-up of its connection.
    EXPECT_THAT(nb_wait_on_nbt_or_cancel_or_timeout(monitor, nullptr, 20),
                testing::AnyOf(TESSARY_RESULT_CONNECTION_FAILED, TESSARY_RESULT_HOST_UNREACHABLE));
}

TEST(Monitor, EndsWhenTheServerStopsAnswering)
{
    PrintServer server, old_server({.newest_version = 1}), full_server;
    server.stop();
    server.start(PrintServer::Ports::tls); // the second connection has no other way
    Online handle(server, "trpc/ssl"), old_handle(old_server), refused_handle(full_server);
    full_server.bend("hello", {.answer = Answer::only(-73)});

    Background monitor, old_monitor;
    ASSERT_EQ(INIT_monitorServer(handle, 1, 0, monitor), TESSARY_RESULT_OK);
    ASSERT_EQ(INIT_monitorServer(old_handle, 1, 0, old_monitor), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_monitorServer(refused_handle, 0, 0, nullptr), TESSARY_RESULT_HOST_UNREACHABLE);

    EXPECT_TRUE(server.wait_for("trpc_ping"));
    EXPECT_TRUE(old_server.wait_for("AUTH_getNumClasses")); // too old for a ping
    server.bend("trpc_ping", {.cut = Bend::Cut::before_reply});
    old_server.bend("AUTH_getNumClasses", {.answer = Answer::with({Value::of(-2)})});
    EXPECT_EQ(monitor.result(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(old_monitor.result(), TESSARY_RESULT_HOST_UNREACHABLE);
}

} // namespace
