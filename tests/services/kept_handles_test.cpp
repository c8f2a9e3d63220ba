// The server handle of a kept event: in every call it is its original, and nothing once that has been disconnected.
#include <thread>

#include <zorp10/feat.h>
#include <zorp10/ft.h>
#include <zorp10/init.h>
#include <zorp10/locl.h>
#include <zorp10/misc.h>

#include "api/connection/connection_record.h"
#include "comes_true.h"
#include "connecting.h"
#include "stored_jobs.h"

namespace {

constexpr char request[] = "FEAT_getFeatureValue";
constexpr TessaryResult answered = TESSARY_RESULT_KEY_NOT_FOUND; // the server has no such feature

// The handle of an event that is kept while this lives.
class Kept {
public:
    explicit Kept(TessaryServerHandle *source)
    {
        TessaryJobEvent event{};
        event.server_handle = source;
        EXPECT_EQ(JOBM_duplicateTessaryJobEvent(nullptr, &event_, &event), TESSARY_RESULT_OK);
    }
    ~Kept() { EXPECT_EQ(JOBM_freeTessaryJobEvent(*this, event_), TESSARY_RESULT_OK); }
    Kept(const Kept &) = delete;

    operator TessaryServerHandle *() const { return event_->server_handle; }

private:
    TessaryJobEvent *event_ = nullptr;
};

TessaryResult ask(TessaryServerHandle *handle, TessaryNBTicket *ticket = nullptr)
{
    return FEAT_getFeatureValue(handle, "unknown", nullptr, ticket);
}

struct KeptHandle : ServerTest {
    using ServerTest::ServerTest;
    const Kept copy{Kept(handle)}; // of a copy that is gone already
};

TEST_F(KeptHandle, SharesTheSettingsOfItsOriginal)
{
    const std::pair<TessaryServerHandle *, TessaryServerHandle *> ways[] = {{handle, copy}, {copy, handle}};
    server.set_users({{"ann", "secret"}, {"ben", "secret"}});
    for (const auto &[setter, user] : ways) {
        const int32 seconds = setter == handle ? 41 : 51;
        EXPECT_EQ(INIT_setTimeout(setter, seconds, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(INIT_setIdleTimeout(setter, seconds + 1, nullptr), TESSARY_RESULT_OK);
        int32 total = 0, idle = 0;
        EXPECT_EQ(INIT_getTimeoutValues(user, &total, &idle, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(std::pair(total, idle), std::pair(seconds, seconds + 1));

        const char *const name = setter == handle ? "ann" : "ben";
        EXPECT_EQ(INIT_reviseConnection(setter, name, "secret", nullptr), TESSARY_RESULT_OK);
        OpenSession files(user, FT_openSession, FT_closeSession);
        EXPECT_THAT(server.log("FT_openSession").back().arguments, testing::Contains(testing::Field(&Value::text, name)));
    }

    EXPECT_EQ(INIT_copyNBInputBuffers(copy, 1), TESSARY_RESULT_OK);
    EXPECT_EQ(tessary_get_tshx(handle)->copy_nb_inputs, 1);
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(copy, "/dev/null"), TESSARY_RESULT_OK);
    EXPECT_STREQ(tessary_get_tshx(handle)->dump_file, "/dev/null");
}

TEST_F(KeptHandle, WorksOnCopiedInputs)
{
    INIT_copyNBInputBuffers(handle, 1);
    std::string id = add_job(server, "poster");
    OpenSession jobs(copy, JOBM_openSession, JOBM_closeSession);
    Ticket ticket;
    std::string title = "as given";
    ASSERT_EQ(JOBM_setJobAttribute(jobs, id.c_str(), "title", title.c_str(), ticket), TESSARY_RESULT_OK);
    title = "too late";
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(server.jobs.value(id, "title"), "as given");
}

TEST_F(KeptHandle, IsForcedDownWithItsOriginal)
{
    EXPECT_EQ(INIT_handleIsValid(copy, nullptr), TESSARY_RESULT_OK);
    TessaryServerHandle *place = copy;
    EXPECT_EQ(INIT_waitForServerReady(&place, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_forceDisconnect(copy), TESSARY_RESULT_OK);
    for (TessaryServerHandle *const either : {handle, place}) {
        EXPECT_EQ(ask(either), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(INIT_handleIsValid(either, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    }
}

TEST_F(KeptHandle, FollowsItsOriginalToADedicatedThreadAndIntoThisProcess)
{
    ASSERT_EQ(INIT_useDedicatedThread(handle, nullptr), TESSARY_RESULT_OK);
    server.bend(request, {.hold = true});
    Ticket ticket;
    ASSERT_EQ(ask(copy, ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_cancel(ticket), TESSARY_RESULT_BUSY);
    server.release(request);
    EXPECT_EQ(ticket.result(), answered);

    const auto served = +[] { return const_cast<char *>(TRPC_SERVER_LPC_ANSWER); };
    trpc_lpc_register("trpc_server_lpc_test", reinterpret_cast<trpc_lpc_function>(served));
    ASSERT_EQ(INIT_useLPC(handle, nullptr), TESSARY_RESULT_OK);
    trpc_lpc_register("trpc_server_lpc_test", nullptr);
    EXPECT_EQ(ask(copy), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE); // nobody serves it here
}

TEST_F(KeptHandle, IsNamedByItsSessionsOnceTheyAreOpen)
{
    TessarySessionHandle session{7, handle};
    server.bend("JOBM_openSession", {.not_offered = true, .times = 1});
    EXPECT_EQ(JOBM_openSession(copy, &session, nullptr), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_EQ(std::pair(session.session_id, session.server_handle), std::pair(7, handle));

    Ticket ticket;
    ASSERT_EQ(JOBM_openSession(copy, &session, ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_closeSession(&session, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(session.server_handle, copy);
    EXPECT_EQ(left_behind(), "");
}

// A body looks into the connection's record: it mustn't wait for a new job where a RIP makes none.
TEST_F(KeptHandle, LetsABodyKnowWhatTheServerIsLike)
{
    tessary_get_tshx(handle)->rip_hold_new_job = 0;
    server.bend("JOBM_performAction", answering(TESSARY_RESULT_OK));
    const std::string id = add_job(server, "poster");
    OpenSession jobs(copy, JOBM_openSession, JOBM_closeSession);
    char created[64] = "";
    Ticket ticket;
    ASSERT_EQ(JOBM_ripJob(jobs, id.c_str(), created, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_performAction"));
    server.jobs.set(id, "status", "done ripping");
    EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(ticket, nullptr, 20), TESSARY_RESULT_OK);
    EXPECT_EQ(created, id);
}

// A cache belongs to the address of the application's record, whatever a body is given in its place.
TEST_F(KeptHandle, KeepsTheTextsOfEachSessionApart)
{
    server.add_samples();
    TessarySessionHandle cached{}, other{};
    for (TessarySessionHandle *const session : {&cached, &other})
        ASSERT_EQ(LOCL_openSession(copy, 0, "en_US", "UTF8", session, nullptr), TESSARY_RESULT_OK);
    server.bend("LOCL_getTree", answering(TESSARY_RESULT_OK, Texts{"jam"}, Texts{"Paper jam"}, 1));
    Ticket ticket;
    ASSERT_EQ(LOCL_cacheStrings(&cached, ticket), TESSARY_RESULT_OK);
    ASSERT_EQ(ticket.result(), TESSARY_RESULT_OK);

    for (TessarySessionHandle *const session : {&cached, &other}) {
        server.forget();
        char *text = nullptr;
        LOCL_getString(session, "jam", &text, nullptr);
        tessary_free(text);
        EXPECT_EQ(server.log().empty(), session == &cached);
        EXPECT_EQ(LOCL_closeSession(session, nullptr), TESSARY_RESULT_OK);
    }
}

TEST_F(KeptHandle, SubscribesAsItsOriginal)
{
    add_job(server, "poster");
    OpenSession jobs(copy, JOBM_openSession, JOBM_closeSession);
    Collector<TessaryJobEvent, TessaryServerHandle *> named{[](auto &event) { return event.server_handle; }};
    Ticket subscription;
    ASSERT_EQ(JOBM_getEventsEx(jobs, 1, named.take, &named, subscription), TESSARY_RESULT_OK);
    EXPECT_THAT(named.wait_for(1), testing::AllOf(testing::Not(IsEmpty()), testing::Each(handle)));
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_BUSY);
    EXPECT_EQ(ask(copy), answered); // the refusal has changed nothing
}

// Its ticket runs on the connection of the other session.
TEST_F(KeptHandle, CountsAsTheSecondSessionOfACall)
{
    const Connection second(server);
    OpenSession jobs(copy, JOBM_openSession, JOBM_closeSession), files(second, FT_openSession, FT_closeSession);
    server.bend("JOBM_getJobAttribute", {.hold = true});
    char *path = nullptr;
    int32 code = 0;
    Ticket ticket;
    ASSERT_EQ(JOBM_deleteArchivePath(jobs, files, "unknown", &path, &code, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getJobAttribute"));
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_BUSY);
    server.release("JOBM_getJobAttribute");
}

TEST_F(KeptHandle, IsNeitherDisconnectedNorConnected)
{
    EXPECT_EQ(INIT_disconnect(copy, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_disconnectFromServer(copy, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(ask(handle), answered);
    EXPECT_EQ(ask(copy), answered);

    const Kept orphan{Connection(server)};
    EXPECT_EQ(INIT_disconnect(orphan, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", server.port(), -1, 30, orphan, nullptr),
              TESSARY_RESULT_INVALID_HANDLE);
}

struct KeptHandleOfAnAutomaticConnection : KeptHandle {
    KeptHandleOfAnAutomaticConnection() : KeptHandle({.automatic = true}) {}
};

TEST_F(KeptHandleOfAnAutomaticConnection, RepeatsItsCallsAfterABreak)
{
    server.bend(request, {.cut = Bend::Cut::before_reply, .times = 1});
    EXPECT_EQ(ask(copy), answered);
    EXPECT_EQ(server.log(request).size(), 2u);
}

// --- The original's end.

enum class End { disconnect, own_record, automatic_disconnect, automatic_cancel };

// A connection that ends in the way of the test's parameter.
class OriginalsEnd : public testing::TestWithParam<End> {
protected:
    void connect()
    {
        if (GetParam() == End::own_record) {
            original = &own_;
            ASSERT_EQ(
                INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", server.port(), -1, 30, &own_, nullptr),
                TESSARY_RESULT_OK);
        } else if (GetParam() == End::disconnect) {
            ASSERT_EQ(settings_(&original), TESSARY_RESULT_OK);
        } else {
            settings_.auto_reconnect = 1;
            NB_zero(&keeper_);
            ASSERT_EQ(settings_(&original, &keeper_), TESSARY_RESULT_OK);
            ASSERT_EQ(NB_waitForProgress(&keeper_, 0, 1), TESSARY_RESULT_OK);
        }
    }

    // Tries until no call is in the way.
    void end()
    {
        if (GetParam() == End::automatic_cancel) NB_cancel_block_destroy(&keeper_);
        const auto disconnect = GetParam() == End::own_record ? INIT_disconnectFromServer : INIT_disconnect;
        TessaryResult result = original ? TESSARY_RESULT_BUSY : TESSARY_RESULT_OK;
        while (result == TESSARY_RESULT_BUSY) result = disconnect(original, nullptr);
        EXPECT_EQ(result, TESSARY_RESULT_OK);
    }

    printserver::WholeServer server{{.tls_port = -1, .log = false}};
    TessaryServerHandle *original = nullptr;

private:
    Connect settings_{.port = server.port(), .timeout = 30};
    TessaryServerHandle own_{};
    TessaryNBTicket keeper_{};
};

TEST_P(OriginalsEnd, IsForGood)
{
    connect();
    const Kept copy(original);
    TessarySessionHandle session{};
    ASSERT_EQ(JOBM_openSession(copy, &session, nullptr), TESSARY_RESULT_OK);
    end();
    connect(); // an own record has the same address, and the others may

    const Kept later(static_cast<TessaryServerHandle *>(copy));
    for (TessaryServerHandle *orphan : std::initializer_list<TessaryServerHandle *>{copy, later}) {
        Ticket ticket;
        EXPECT_EQ(ask(orphan), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(ask(orphan, ticket), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(INIT_forceDisconnect(orphan), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(trpc_blocking_INIT_disableDumpFile(orphan), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(INIT_waitForServerReady(&orphan, nullptr, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(INIT_handleIsValid(orphan, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    }
    EXPECT_EQ(JOBM_closeSession(&session, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(ask(original), answered);
    end();
}

// Each kind of call goes on until it finds the original gone. Until then it must work; the sanitizers see what it touches.
TEST_P(OriginalsEnd, MayComeInTheMiddleOfCalls)
{
    using Call = TessaryResult (*)(TessaryServerHandle *);
    const Call calls[] = {[](TessaryServerHandle *copy) { return INIT_serverIsReady(copy, nullptr); },
                          [](TessaryServerHandle *copy) { return INIT_setIdleTimeout(copy, 30, nullptr); },
                          [](TessaryServerHandle *copy) { return INIT_copyNBInputBuffers(Kept(copy), 1); },
                          [](TessaryServerHandle *copy) {
                              return INIT_handleIsValid(copy, nullptr) == TESSARY_RESULT_OK ? TESSARY_RESULT_OK
                                                                                            : TESSARY_RESULT_CONNECTION_FAILED;
                          },
                          [](TessaryServerHandle *copy) {
                              Ticket ticket;
                              if (const TessaryResult started = INIT_getTimeout(copy, nullptr, ticket)) return started;
                              const TessaryResult result = ticket.cancel();
                              return result == TESSARY_RESULT_CANCELED ? TESSARY_RESULT_OK : result;
                          }};
    for (int round = 0; round < 40; ++round) {
        connect();
        const Kept copy(original);
        const Call call = calls[round % std::size(calls)];
        std::atomic<int> made = 0;
        std::thread caller([&] {
            TessaryResult result = TESSARY_RESULT_OK;
            while ((result = call(copy)) == TESSARY_RESULT_OK)
                if (++made % 64 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1)); // a gap that can't be missed
            EXPECT_EQ(result, TESSARY_RESULT_CONNECTION_FAILED) << "round " << round;
        });
        EXPECT_TRUE(comes_true([&] { return made > 0; }));
        end();
        caller.join();
    }
}

INSTANTIATE_TEST_SUITE_P(Each, OriginalsEnd,
                         testing::Values(End::disconnect, End::own_record, End::automatic_disconnect, End::automatic_cancel));

// An application may connect its record anew after a break, without a disconnect between.
TEST(KeptHandleOfABrokenRecord, DoesNotFollowItToAnotherConnection)
{
    printserver::PrintServer server({.tls_port = -1});
    TessaryServerHandle own{};
    const auto connect = [&] {
        return INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", server.port(), -1, 30, &own, nullptr);
    };
    ASSERT_EQ(connect(), TESSARY_RESULT_OK);
    const Kept copy(&own);
    server.stop();
    ASSERT_TRUE(comes_true([&] { return !tessary_check_for_existing_server_handle(&own); }));
    TessaryServerHandle lost = own;
    EXPECT_NE(connect(), TESSARY_RESULT_OK);
    own = {}; // after a failure the record is the application's again
    EXPECT_EQ(ask(copy), TESSARY_RESULT_CONNECTION_FAILED);

    // What the disconnect would have released.
    tessary_uninit_packager(&own, nullptr, 1);
    tessary_trpc_io_disconnect(lost.uid);
    zorp10::release_tshx(tessary_get_tshx(&lost));
    for (char *const text : {lost.hostname, lost.username, lost.password}) tessary_core_free(text);
}

} // namespace
