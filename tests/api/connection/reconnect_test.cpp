// Connections that are re-established when they break, until their connect call ends.
#include <atomic>
#include <filesystem>
#include <future>
#include <latch>
#include <mutex>
#include <semaphore>
#include <set>
#include <thread>

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorp10/server.h>

#include "comes_true.h"
#include "connecting.h"
#include "layers.h"
#include "own_address.h"
#include "printserver.h"
#include "ticket.h"
#include "traces.h"

using namespace printserver;
using namespace std::chrono_literals;

namespace {
std::atomic<bool> no_threads = false;
std::atomic<void (*)(TessaryServerHandle *)> before_next_binding = nullptr;
std::atomic<void (*)()> after_next_call = nullptr;
} // namespace

// Stands before the core's own, so that a test can be out of threads.
int32 nb_spawn_thread2(nb_thread **thread, int32 (*function)(void *argument), void *argument)
{
    static const auto spawn = reinterpret_cast<decltype(nb_spawn_thread2) *>(dlsym(RTLD_NEXT, "nb_spawn_thread2"));
    return no_threads ? -1 : spawn(thread, function, argument);
}

// And so that it can act when a handle has its new number, but the connection isn't bound to it yet.
void tessary_set_connection(TessaryServerHandle *handle, int32 uid)
{
    static const auto set = reinterpret_cast<decltype(tessary_set_connection) *>(dlsym(RTLD_NEXT, "tessary_set_connection"));
    set(handle, uid);
    if (const auto act = before_next_binding.exchange(nullptr)) act(handle);
}

// And so that it can hold up a thread whose call has just ended.
TessaryResult tessary_client_trpc_map_return_codes(int32 code, TessaryServerHandle *handle, const char *name)
{
    static const auto map = reinterpret_cast<decltype(tessary_client_trpc_map_return_codes) *>(
        dlsym(RTLD_NEXT, "tessary_client_trpc_map_return_codes"));
    if (const auto act = after_next_call.exchange(nullptr)) act();
    return map(code, handle, name);
}

namespace {

// One connect call that keeps its connection, on a ticket of its own.
class Kept {
public:
    explicit Kept(const Connect &settings) : settings_(settings)
    {
        settings_.auto_reconnect = 1;
        EXPECT_EQ(settings_(&handle_, &ticket), TESSARY_RESULT_OK);
    }
    ~Kept()
    {
        if (handle()) NB_cancel(&ticket);
        NB_destroy(&ticket);
    }

    TessaryServerHandle **variable() { return &handle_; }
    TessaryServerHandle *handle() { return std::atomic_ref(handle_).load(); }
    bool comes() { return nb_wait_for_progress(&ticket, 1, 0, 0) == 0; } // once more since the last time
    bool has_come_again()                                                // also if that was before the call
    {
        return comes_true([this] {
            int32 count = 0;
            return nb_check_progress(&ticket, nullptr, &count, nullptr) == 0 && count > 1;
        });
    }
    TessaryResult end()
    {
        TessaryResult result = TESSARY_RESULT_PENDING;
        NB_blockAndCheck(&ticket, &result);
        return result;
    }

    TessaryNBTicket ticket{};

private:
    Connect settings_; // every attempt reads them
    TessaryServerHandle *handle_ = nullptr;
};

class Reconnections : public testing::Test {
protected:
    Reconnections() { server.set_users({{"ann", "secret"}, {"bob", "other"}}); }

    Connect usual() const { return {.username = "ann", .password = "secret", .port = server.port(), .tries = 0}; }
    bool nobody_is_left() const
    {
        for (int i = 0; i < 500 && server.connections() > 0; ++i) std::this_thread::sleep_for(10ms);
        return server.connections() == 0;
    }

    PrintServer server;
};

TEST_F(Reconnections, BringEverythingBack)
{
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    TessaryServerHandle *const handle = kept.handle();
    tshx *const record = tessary_get_tshx(handle);
    const int32 first = handle->uid;
    char bob[] = "bob", other[] = "other";
    EXPECT_EQ(INIT_setTimeout(handle, 77, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_setIdleTimeout(handle, 33, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_reviseConnection(handle, bob, other, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);

    server.forget();
    server.bend("trpc_encrypt", {.answer = Answer::only(-1), .times = 1}); // fails one attempt
    server.cut_connections();
    ASSERT_TRUE(kept.comes());
    EXPECT_EQ(kept.handle(), handle);
    EXPECT_EQ(tessary_get_tshx(handle), record);
    EXPECT_GT(handle->uid, first);
    EXPECT_EQ(handle->timeout_seconds, 77);
    EXPECT_EQ(record->idle_timeout_secs, 33);
    EXPECT_EQ(handle->encrypted, 1);
    EXPECT_EQ(server.log("trpc_encrypt").size(), 2u);
    const auto logins = server.log("AUTH_verifyPassword");
    ASSERT_EQ(logins.size(), 1u);
    EXPECT_TRUE(logins[0].sealed);
    EXPECT_EQ(logins[0].arguments.at(1).text, "bob");

    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(kept.handle(), nullptr);
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Reconnections, FollowABreakInTheLastStepOfTheSetUp)
{
    server.bend("trpc_get_fingerprints", {.cut = Bend::Cut::after_reply, .times = 1});
    Kept kept(usual());
    EXPECT_TRUE(kept.comes());
    EXPECT_TRUE(kept.comes());
}

TEST_F(Reconnections, ServeASubscriptionThatBeginsInTheirMiddle)
{
    constexpr int32 news = 4711;
    static std::binary_semaphore came{0};
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    before_next_binding = [](TessaryServerHandle *handle) {
        con_add_callback(
            handle->uid, [](zorpcore_event *, void *) { came.release(); }, nullptr);
        con_set_interest(handle, handle->uid, news, 1, 0, 0);
    };
    server.cut_connections();
    ASSERT_TRUE(kept.comes());
    ASSERT_TRUE(server.push(news, 0, 0, 0));
    EXPECT_TRUE(came.try_acquire_for(30s));
}

TEST_F(Reconnections, GetOverAServerThatKeepsSilentAtTheLastQuestion)
{
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    ASSERT_EQ(INIT_setIdleTimeout(kept.handle(), 3, nullptr), TESSARY_RESULT_OK);
    server.forget();
    server.bend("trpc_get_fingerprints", {.silent = true, .times = 3});
    server.cut_connections();
    EXPECT_TRUE(kept.has_come_again());
    std::vector<int> over;
    for (const auto &question : server.log("trpc_get_fingerprints")) over.push_back(question.connection);
    EXPECT_THAT(over, testing::ElementsAre(2, 2, 3, 3)); // a pause costs no attempt, but a longer silence does
}

// Before, the server doesn't know in which encoding the application writes and reads.
TEST_F(Reconnections, LetCallsAndEventsThroughOnlyAfterTheWholeSetUp)
{
    constexpr int32 news = 4711;
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    TessaryServerHandle *const handle = kept.handle();
    con_set_interest(handle, handle->uid, news, 1, 0, 0);
    server.bend("trpc_get_fingerprints", {.hold = true});
    server.forget();
    server.cut_connections();
    ASSERT_TRUE(server.wait_for("trpc_get_fingerprints"));
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_FALSE(server.push(news, 0, 0, 0));

    server.release("trpc_get_fingerprints");
    ASSERT_TRUE(kept.comes());
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(server.push(news, 0, 0, 0));
}

// The first come while the server is still being told of other interests.
TEST_F(Reconnections, HoldEventsBackUntilTheirCallbacksCanMakeCalls)
{
    constexpr int32 rip_changed = 68760, went_away = -1;
    struct Calls {
        std::binary_semaphore made{0};
        TessaryResult result = TESSARY_RESULT_PENDING;
    } calls;
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    Ticket subscription;
    const auto call = [](TessaryServerEvent *event, void *state) {
        auto &calls = *static_cast<Calls *>(state);
        calls.result = INIT_serverIsReady(event->server_handle, nullptr);
        calls.made.release();
    };
    ASSERT_EQ(SERVER_getEventsEx(kept.handle(), call, &calls, subscription), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("trpc_set_interest", 5));

    server.bend("trpc_set_interest", {.hold = true, .after = 2});
    server.forget();
    server.cut_connections();
    ASSERT_TRUE(server.wait_for("trpc_set_interest", 3));
    ASSERT_TRUE(server.push(rip_changed, 0, went_away, 0));
    EXPECT_FALSE(calls.made.try_acquire_for(50ms));
    server.release("trpc_set_interest");
    ASSERT_TRUE(calls.made.try_acquire_for(20s));
    EXPECT_EQ(calls.result, TESSARY_RESULT_OK);
}

TEST_F(Reconnections, DoNotKeepALostServerFromItsMonitor)
{
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    server.bend("trpc_ping", {.cut = Bend::Cut::before_reply});
    Ticket monitor;
    ASSERT_EQ(INIT_monitorServer(kept.handle(), 1, 0, monitor), TESSARY_RESULT_OK);
    EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(monitor, nullptr, 20), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST_F(Reconnections, EndWithTheirReason)
{
    struct Case {
        const char *what;
        TessaryResult result;
        std::function<void(PrintServer &, Kept &)> end;
        int32 tries = 0;
    };
    const Case cases[] = {
        {"cancelled while connected", TESSARY_RESULT_OK, [](PrintServer &, Kept &kept) { NB_cancel(&kept.ticket); }},
        {"cancelled while the server is away", TESSARY_RESULT_CANCELED,
         [](PrintServer &server, Kept &kept) {
             server.stop();
             std::this_thread::sleep_for(100ms);
             NB_cancel(&kept.ticket);
         }},
        {"out of tries", TESSARY_RESULT_TIMEOUT, [](PrintServer &server, Kept &) { server.stop(); }, 2},
        {"refused", TESSARY_RESULT_ACCESS_DENIED,
         [](PrintServer &server, Kept &) {
             server.set_users({{"ann", "changed"}});
             server.cut_connections();
         }},
    };
    const auto run = [this](const Case &ending) {
        PrintServer own;
        own.set_users({{"ann", "secret"}});
        Connect settings = usual();
        settings.port = own.port();
        settings.tries = ending.tries;
        Kept kept(settings);
        EXPECT_TRUE(kept.comes());
        TessaryServerHandle *const handle = kept.handle();
        ending.end(own, kept);
        EXPECT_EQ(kept.end(), ending.result) << ending.what;
        EXPECT_EQ(kept.handle(), nullptr) << ending.what;
        EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_INVALID_HANDLE); // for threads that don't know yet
        EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    };
    std::vector<std::future<void>> runs;
    for (const Case &ending : cases) runs.push_back(std::async(std::launch::async, run, std::cref(ending)));

    server.stop();
    Connect never = usual();
    never.tries = 2;
    Kept kept(never);
    EXPECT_EQ(kept.end(), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(kept.handle(), nullptr);
}

TEST_F(Reconnections, TellWhoeverWaitsForTheServerWhyTheyEnd)
{
    server.bend("FEAT_getFeatureList", {.delay = 100ms});
    Connect wrong = usual();
    wrong.password = "wrong";
    Kept kept(wrong);
    TessaryServerHandle *none = nullptr;
    EXPECT_EQ(INIT_waitForServerReady(&none, &kept.ticket, nullptr), TESSARY_RESULT_ACCESS_DENIED);
}

TEST_F(Reconnections, TellWhoeverWaitsForAStartingServerOfTheirCancel)
{
    server.bend("are_all_services_ready", {.answer = Answer::only(-7245)});
    Kept kept(usual());
    auto wait = std::async(std::launch::async, [&] { return INIT_waitForServerReady(kept.variable(), &kept.ticket, nullptr); });
    EXPECT_TRUE(server.wait_for("are_all_services_ready"));
    NB_cancel(&kept.ticket);
    EXPECT_EQ(wait.get(), TESSARY_RESULT_CANCELED);
}

// Which may be slow to notice it.
TEST_F(Reconnections, CanBeEndedWhileAnotherThreadWaitsForTheServer)
{
    static std::binary_semaphore ended(0);
    server.bend("are_all_services_ready", {.hold = true});
    Kept kept(usual());
    Ticket wait;
    ASSERT_EQ(INIT_waitForServerReady(kept.variable(), &kept.ticket, wait), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("are_all_services_ready"));
    after_next_call = [] { ended.acquire(); };
    EXPECT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
    ended.release();
    EXPECT_EQ(wait.cancel(), TESSARY_RESULT_CANCELED);
}

TEST_F(Reconnections, CanBeEndedAsSoonAsTheirHandleIsThere)
{
    for (int round = 0; round < 20; ++round) {
        Kept kept(usual());
        while (!kept.handle()) continue;
        ASSERT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
    }
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Reconnections, DoNotFollowAForcedDisconnect)
{
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    server.bend("FEAT_getFeatureValue", {.hold = true});
    char *value = nullptr;
    auto call = std::async(std::launch::async, [&] { return FEAT_getFeatureValue(kept.handle(), "Duplex", &value, nullptr); });
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureValue"));
    EXPECT_EQ(INIT_forceDisconnect(kept.handle()), TESSARY_RESULT_OK);
    server.forget();
    server.cut_connections();
    EXPECT_FALSE(server.wait_for("FEAT_getFeatureList", 1, 300ms));
    server.release("FEAT_getFeatureValue");
    EXPECT_EQ(call.get(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(INIT_serverIsReady(kept.handle(), nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
}

TEST_F(Reconnections, CountTheCallsOfTheirProgressCallbackLikeAnyOther)
{
    TessaryServerHandle *other = nullptr;
    ASSERT_EQ(usual()(&other), TESSARY_RESULT_OK);
    for (const char *call : {"FEAT_getFeatureList", "are_all_services_ready"}) server.bend(call, {.hold = true});
    {
        Kept kept(usual());
        NB_registerProgressCallback(&kept.ticket, 0, 1, other, [](char *other) {
            INIT_serverIsReady(reinterpret_cast<TessaryServerHandle *>(other), nullptr);
        });
        server.release("FEAT_getFeatureList");
        EXPECT_TRUE(server.wait_for("are_all_services_ready"));
        EXPECT_EQ(INIT_disconnect(other, nullptr), TESSARY_RESULT_BUSY);
        server.release("are_all_services_ready");
    }
    EXPECT_EQ(INIT_disconnect(other, nullptr), TESSARY_RESULT_OK);
}

// A call that starts when the disconnect already waits for the connect call.
TEST_F(Reconnections, EndWithoutClosingWhatACallUses)
{
    struct Callback {
        std::counting_semaphore<> begins{0};
        std::latch may_end{1};
    } callback;
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    NB_registerProgressCallback(&kept.ticket, 0, 1, &callback, [](char *state) {
        auto &callback = *reinterpret_cast<Callback *>(state);
        callback.begins.release();
        callback.may_end.wait();
    });
    ASSERT_TRUE(callback.begins.try_acquire_for(20s)); // the connect call waits for its end
    TessaryServerHandle *const handle = kept.handle();
    auto disconnect = std::async(std::launch::async, [=] { return INIT_disconnect(handle, nullptr); });
    while (!nb_is_canceled(&kept.ticket)) std::this_thread::sleep_for(1ms);
    server.forget();
    TessaryNBTicket ticket{};
    ASSERT_EQ(INIT_monitorServer(handle, 0, 0, &ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureList")); // it makes its own connection, and outlives the handle's from now on

    callback.may_end.count_down();
    EXPECT_EQ(disconnect.get(), TESSARY_RESULT_BUSY);
    EXPECT_EQ(kept.handle(), handle);
    NB_cancel_block_destroy(&ticket);
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Reconnections, EndWithoutAThreadThatWaitsForTheCancel)
{
    no_threads = true;
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    no_threads = false;
    EXPECT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(kept.handle(), nullptr);
}

TEST_F(Reconnections, EndFromTheirOwnProgressCallback)
{
    Connect settings = usual();
    server.bend("FEAT_getFeatureList", {.hold = true});
    Kept kept(settings);
    NB_registerProgressCallback(&kept.ticket, 0, 1, &kept, [](char *state) {
        auto &kept = *reinterpret_cast<Kept *>(state);
        if (!kept.handle()) return; // it comes once more after the end
        EXPECT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
    });
    server.release("FEAT_getFeatureList");
    EXPECT_EQ(kept.end(), TESSARY_RESULT_OK);
    EXPECT_EQ(kept.handle(), nullptr);
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Reconnections, LeaveTheVariableToAConnectThatTheirCallbackStarts)
{
    struct Change {
        Kept &first;
        Connect settings;
        Ticket second{};
        std::atomic<bool> has_begun = false;
    };
    Kept kept(usual());
    ASSERT_TRUE(kept.comes());
    Change change{kept, usual()};
    change.settings.auto_reconnect = 1;
    NB_registerProgressCallback(&kept.ticket, 0, 1, &change, [](char *state) {
        auto &change = *reinterpret_cast<Change *>(state);
        if (change.has_begun) return; // it comes once more after the end
        EXPECT_EQ(INIT_disconnect(change.first.handle(), nullptr), TESSARY_RESULT_OK);
        *change.first.variable() = nullptr;
        EXPECT_EQ(change.settings(change.first.variable(), change.second), TESSARY_RESULT_OK);
        EXPECT_EQ(INIT_waitForServerReady(change.first.variable(), change.second, nullptr), TESSARY_RESULT_OK);
        change.has_begun = true;
    });
    EXPECT_EQ(kept.end(), TESSARY_RESULT_OK);
    EXPECT_TRUE(change.has_begun);
    EXPECT_EQ(INIT_serverIsReady(kept.handle(), nullptr), TESSARY_RESULT_OK);
    NB_destroy(&kept.ticket);
    EXPECT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
}

// The thread may be the application's main loop, for which the callback waits.
TEST_F(Reconnections, CallBackBesideTheThreadThatRegistersLate)
{
    struct Loop {
        std::binary_semaphore turns{0};
        std::atomic<int> callbacks = 0;
    };
    const auto wait_for_turn = [](char *state) {
        auto &loop = *reinterpret_cast<Loop *>(state);
        EXPECT_TRUE(loop.turns.try_acquire_for(20s));
        ++loop.callbacks;
    };
    Connect refused = usual();
    refused.password = "wrong";
    for (const Connect &settings : {usual(), refused}) { // it is due with the connection, or after the end
        Loop loop;
        Kept kept(settings);
        if (settings.password == refused.password)
            EXPECT_EQ(kept.end(), TESSARY_RESULT_ACCESS_DENIED);
        else
            ASSERT_TRUE(kept.comes());
        NB_registerProgressCallback(&kept.ticket, 0, 1, &loop, wait_for_turn);
        EXPECT_EQ(loop.callbacks, 0);
        loop.turns.release(2);
        NB_cancel_block_destroy(&kept.ticket);
        EXPECT_GE(loop.callbacks, 1);
    }
}

// It may wait for whatever needs the next connection: its own calls, calls in their callbacks, and a lock that is held during
// one.
TEST_F(Reconnections, DoNotWaitForTheirProgressCallback)
{
    struct Lost {
        PrintServer &server;
        Kept &kept;
        std::mutex mutex{};
        std::vector<TessaryResult> results{};
        TessaryResult in_a_callback{};
        std::promise<void> done{};
    };
    server.bend("FEAT_getFeatureList", {.hold = true, .times = 1});
    Connect settings = usual();
    settings.timeout = 0;
    Kept kept(settings);
    Lost lost{server, kept};
    NB_registerProgressCallback(&kept.ticket, 0, 1, &lost, [](char *state) {
        auto &lost = *reinterpret_cast<Lost *>(state);
        if (!lost.results.empty()) return;
        TessaryServerHandle *const handle = lost.kept.handle();
        lost.server.bend("are_all_services_ready", {.hold = true});
        auto locked = std::async(std::launch::async, [&] {
            const std::lock_guard lock(lost.mutex);
            return INIT_serverIsReady(handle, nullptr);
        });
        Ticket under_way, wait;
        EXPECT_EQ(INIT_serverIsReady(handle, under_way), TESSARY_RESULT_OK);
        NB_registerCallback(under_way, state, [](char *state) {
            auto &lost = *reinterpret_cast<Lost *>(state);
            lost.in_a_callback = INIT_serverIsReady(lost.kept.handle(), nullptr);
        });
        EXPECT_EQ(INIT_waitForServerReady(lost.kept.variable(), &lost.kept.ticket, wait), TESSARY_RESULT_OK);
        lost.server.wait_for("are_all_services_ready", 3);
        lost.server.cut_connections();
        lost.server.straighten("are_all_services_ready");
        EXPECT_TRUE(lost.kept.has_come_again());
        const std::lock_guard lock(lost.mutex);
        for (const TessaryResult result : {locked.get(), under_way.result(), wait.result()}) lost.results.push_back(result);
        lost.results.push_back(lost.in_a_callback);
        lost.done.set_value();
    });
    server.release("FEAT_getFeatureList");
    ASSERT_EQ(lost.done.get_future().wait_for(20s), std::future_status::ready);
    EXPECT_THAT(lost.results, testing::Each(TESSARY_RESULT_OK));
}

// The callback's calls are no reason for it to be refused, and get no further connection to wait for.
TEST_F(Reconnections, EndOnlyWhenTheirProgressCallbackHas)
{
    struct Case {
        TessaryResult result;
        TessaryResult call;
        void (*end)(PrintServer &, Kept &);
    };
    const Case cases[] = {
        {TESSARY_RESULT_OK, TESSARY_RESULT_OK,
         [](PrintServer &server, Kept &kept) {
             NB_cancel(&kept.ticket);
             server.release("are_all_services_ready");
         }},
        {TESSARY_RESULT_TIMEOUT, TESSARY_RESULT_TIMEOUT, [](PrintServer &server, Kept &) { server.stop(); }},
    };
    for (const Case &ending : cases) {
        struct Call {
            Kept *kept;
            std::atomic<TessaryResult> result = TESSARY_RESULT_PENDING;
        };
        PrintServer own;
        own.set_users({{"ann", "secret"}});
        for (const char *call : {"FEAT_getFeatureList", "are_all_services_ready"}) own.bend(call, {.hold = true});
        Connect settings = usual();
        settings.port = own.port();
        settings.timeout = 0;
        settings.tries = 1;
        Kept kept(settings);
        Call call{&kept};
        NB_registerProgressCallback(&kept.ticket, 0, 1, &call, [](char *state) {
            auto &call = *reinterpret_cast<Call *>(state);
            if (TessaryServerHandle *const handle = call.kept->handle()) call.result = INIT_serverIsReady(handle, nullptr);
            if (call.result == TESSARY_RESULT_CONNECTION_FAILED) // and a wait for another tells why there is none
                call.result = INIT_waitForServerReady(call.kept->variable(), &call.kept->ticket, nullptr);
        });
        own.release("FEAT_getFeatureList");
        EXPECT_TRUE(own.wait_for("are_all_services_ready"));
        ending.end(own, kept);
        EXPECT_EQ(kept.end(), ending.result);
        EXPECT_EQ(call.result, ending.call);
        EXPECT_EQ(kept.handle(), nullptr);
    }
}

TEST_F(Reconnections, GiveAServerRestThatDropsItsClients)
{
    server.bend("trpc_get_fingerprints", {.cut = Bend::Cut::after_reply});
    const auto begin = std::chrono::steady_clock::now();
    Kept kept(usual());
    for (int i = 0; i < 6; ++i) ASSERT_TRUE(kept.comes());
    EXPECT_GT(std::chrono::steady_clock::now() - begin, 500ms);
}

TEST_F(Reconnections, DoNotWaitForEachOthersProgressCallbacks)
{
    struct Both {
        Kept *kept[2];
        PrintServer &server;
        std::atomic<int> arrived = 0;
        std::atomic<bool> cut = false;
        std::promise<void> done[2]{};
    };
    server.bend("FEAT_getFeatureList", {.hold = true});
    Connect settings = usual();
    settings.timeout = 0;
    Kept first(settings), second(settings);
    Both both{{&first, &second}, server};
    const auto call_back = [](char *state) {
        auto &both = *reinterpret_cast<Both *>(state);
        const int own = both.arrived++;
        if (own > 1) return;
        while (both.arrived < 2) std::this_thread::sleep_for(1ms);
        if (own == 0) both.server.cut_connections();
        if (own == 0) both.cut = true;
        while (!both.cut) std::this_thread::sleep_for(1ms);
        for (Kept *const kept : both.kept) INIT_serverIsReady(kept->handle(), nullptr);
        both.done[own].set_value();
    };
    for (Kept *const kept : both.kept) NB_registerProgressCallback(&kept->ticket, 0, 1, &both, call_back);
    server.release("FEAT_getFeatureList");
    for (auto &done : both.done) ASSERT_EQ(done.get_future().wait_for(20s), std::future_status::ready);
    for (Kept *const kept : both.kept) EXPECT_TRUE(kept->has_come_again());
}

TEST_F(Reconnections, LastAsLongAsACallThatWaitsForThem)
{
    TessaryServerHandle *handle = nullptr;
    Connect settings = usual();
    settings.auto_reconnect = 1;
    auto connect = std::async(std::launch::async, [&] { return settings(&handle); });
    ASSERT_TRUE(server.wait_for("trpc_get_fingerprints"));
    EXPECT_EQ(INIT_disconnect(std::atomic_ref(handle).load(), nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(connect.get(), testing::AnyOf(TESSARY_RESULT_OK, TESSARY_RESULT_CANCELED));
    EXPECT_EQ(handle, nullptr);
}

TEST_F(Reconnections, LeaveAbandonedTicketsToTheirCaller)
{
    TessaryServerHandle *handle = nullptr;
    Connect settings = usual();
    settings.auto_reconnect = 1;
    const TessaryNBTicket used_again{-5, reinterpret_cast<TessaryServerHandle *>(8)};
    TessaryNBTicket ticket{};
    const auto abandon = [&] {
        EXPECT_EQ(NB_abandon(&ticket), TESSARY_RESULT_OK);
        ticket = used_again;
    };
    server.bend("FEAT_getFeatureList", {.hold = true});
    ASSERT_EQ(settings(&handle, &ticket), TESSARY_RESULT_OK);
    abandon();
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureList"));

    ticket = {};
    ASSERT_EQ(INIT_disconnect(std::atomic_ref(handle).load(), &ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.server_handle, nullptr); // it goes at any moment, and NB_cancel would look at it
    std::binary_semaphore ended{0};
    NB_registerCallback(&ticket, &ended, [](char *state) { reinterpret_cast<std::binary_semaphore *>(state)->release(); });
    abandon();
    server.release("FEAT_getFeatureList");
    ASSERT_TRUE(ended.try_acquire_for(10s));
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(ticket.ID, used_again.ID);
    EXPECT_EQ(ticket.server_handle, used_again.server_handle);
}

// Which the application may disconnect during a connect.
class OwnHandles : public Reconnections {
protected:
    TessaryResult connect(const char *username, TessaryNBTicket *ticket)
    {
        return INIT_connectToNonStandardServer("127.0.0.1", username, "secret", "trpc", server.port(), -1, 5, &own, ticket);
    }

    TessaryServerHandle own{};
};

TEST_F(OwnHandles, BelongToTheLatestConnect)
{
    static std::binary_semaphore is_closed(0), is_connected_again(0);
    for (const char *call : {"FEAT_getFeatureList", "AUTH_resolveLdapDomain"}) {
        SCOPED_TRACE(call);
        server.forget();
        server.bend(call, {.hold = true, .times = 1});
        Ticket earlier;
        ASSERT_EQ(connect("sales/:bob", earlier), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for(call));
        after_next_call = [] {
            is_closed.release();
            is_connected_again.acquire();
        };
        ASSERT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);
        is_closed.acquire();
        EXPECT_EQ(connect("ann", nullptr), TESSARY_RESULT_OK);
        is_connected_again.release();
        EXPECT_EQ(earlier.result(), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(INIT_serverIsReady(&own, nullptr), TESSARY_RESULT_OK);
        EXPECT_STREQ(own.username, "ann");
        EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);
    }
}

// Nobody would release it.
TEST_F(OwnHandles, GetNoLoginAfterTheirDisconnect)
{
    before_next_binding = [](TessaryServerHandle *own) { EXPECT_EQ(INIT_disconnectFromServer(own, nullptr), TESSARY_RESULT_OK); };
    EXPECT_EQ(connect("ann", nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(own.username, nullptr);
    EXPECT_EQ(own.password, nullptr);
}

std::ptrdiff_t entries(const char *folder)
{
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

TEST_F(Reconnections, LeaveNoThreadAndNoSocketBehind)
{
    constexpr int rounds = 20;
    std::ptrdiff_t threads = 0, descriptors = 0;
    for (int round = 0; round < rounds; ++round) {
        Kept kept(usual());
        ASSERT_TRUE(kept.comes());
        server.cut_connections();
        ASSERT_TRUE(kept.comes());
        ASSERT_EQ(INIT_disconnect(kept.handle(), nullptr), TESSARY_RESULT_OK);
        ASSERT_TRUE(nobody_is_left());
        if (round > 0) continue;
        threads = entries("/proc/self/task");
        descriptors = entries("/proc/self/fd");
    }
    // Some of both end a moment later, and either side keeps a few threads for the next call.
    for (int i = 0; i < 200 && entries("/proc/self/fd") > descriptors; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_LE(entries("/proc/self/fd"), descriptors);
    EXPECT_LT(entries("/proc/self/task"), threads + rounds / 2);
}

// An application that keeps calling while its server is cut off, restarted, and moved between plain and TLS.
TEST_F(Reconnections, LoseNoCallThatSucceeded)
{
    std::mutex mutex;
    std::set<std::string> arrived;
    const auto moving = server_at(8022, 18022);
    moving->set_users({{"ann", "hush-hush"}});
    setenv("SSL_CERT_FILE", moving->certificate_file().c_str(), 1);
    moving->teach("FEAT_getFeatureValue", [&](const Received &call) {
        const std::lock_guard lock(mutex);
        arrived.insert(call.arguments.at(1).text);
        return Answer::with({Value::of(0), call.arguments.at(1)});
    });

    Traces traces;
    Connect settings = usual();
    settings.password = "hush-hush";
    settings.application_key = "hush-key";
    settings.protocol = "trpc/sslopt";
    settings.host = moving->address();
    settings.port = moving->tls_port();
    Kept kept(settings);
    ASSERT_TRUE(kept.comes());
    TessaryServerHandle *const handle = kept.handle();

    std::atomic<bool> over = false;
    const auto keep_calling = [&](int caller) {
        std::vector<std::string> succeeded;
        for (int i = 0; !over; ++i) {
            std::string key = std::to_string(caller) + '.' + std::to_string(i);
            char *value = nullptr;
            if (FEAT_getFeatureValue(handle, key.data(), &value, nullptr) == TESSARY_RESULT_OK) {
                EXPECT_EQ(value, key);
                succeeded.push_back(key);
            }
            tessary_free(value);
            std::this_thread::sleep_for(1ms);
        }
        return succeeded;
    };
    std::vector<std::future<std::vector<std::string>>> callers;
    for (int caller = 0; caller < 4; ++caller) callers.push_back(std::async(std::launch::async, keep_calling, caller));
    using Ports = PrintServer::Ports;
    for (const Ports ports : {Ports::plain, Ports::tls, Ports::both, Ports::plain, Ports::both}) {
        std::this_thread::sleep_for(50ms);
        moving->stop();
        std::this_thread::sleep_for(20ms);
        moving->start(ports);
        ASSERT_TRUE(kept.comes());
        EXPECT_TRUE(ports == Ports::both || tessary_is_tls(handle) == (ports == Ports::tls));
    }
    moving->cut_connections();
    ASSERT_TRUE(kept.comes());
    over = true;

    std::size_t calls = 0;
    for (auto &caller : callers) {
        const std::vector<std::string> succeeded = caller.get();
        calls += succeeded.size();
        for (const std::string &key : succeeded) EXPECT_TRUE(arrived.contains(key)) << key;
    }
    EXPECT_GT(calls, 0u);
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(traces.text().find("hush-"), std::string::npos);
}

} // namespace
