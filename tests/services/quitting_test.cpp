// An application that cancels its tickets can disconnect, whatever has become of its server.
#include <zorp10/ft.h>
#include <zorp10/init.h>
#include <zorp10/jobm.h>
#include <zorp10/server.h>

#include "comes_true.h"
#include "stored_jobs.h"

namespace {

// One of each way in which a body makes its calls. The topics' own sweeps have the other operations.
TEST(Quitting, EndsACallAtAnyOfItsRequests)
{
    const struct {
        const char *how;
        std::function<TessaryResult(Round &, TessarySessionHandle *files, const char *local, TessaryNBTicket *)> start;
        bool is_subscription = false;
    } calls[] = {
        {"on its own thread",
         [](Round &, auto files, auto local, auto ticket) { return FT_putFile(files, local, "/file", ticket); }},
        {"as a step that gets the cancel",
         [](Round &round, auto, auto local, auto ticket) { return SERVER_saveConfiguration(round.handle, local, ticket); }},
        {"as a step that doesn't",
         [](Round &, auto files, auto local, auto ticket) { return FT_streamFile(files, "/file", local, ticket); }},
        {"in a subscription within a subscription",
         [](Round &round, auto, auto, auto ticket) {
             return SERVER_getStorageInfoEventsEx(
                 round.handle, [](TessaryStorageInfoEvent *, void *) {}, nullptr, ticket);
         },
         true},
    };
    const auto has_listed = [](TessaryNBTicket *ticket) {
        float32 percent = 0;
        NB_checkTicket(ticket, &percent, nullptr, nullptr);
        return percent >= 99;
    };
    for (const auto &call : calls) {
        sweep({Fault::gone}, {.automatic = true}, [&](Round &round) {
            SCOPED_TRACE(call.how);
            add_job(round.server, "poster");
            round.server.files.write("/file", "bytes");
            const std::string local = round.local / "file";
            fill(local, "bytes");
            OpenSession files(round.handle, FT_openSession, FT_closeSession);
            round.run([&](TessaryNBTicket *ticket) { return call.start(round, files, local.c_str(), ticket); },
                      call.is_subscription ? +has_listed : nullptr);
            EXPECT_EQ(nb_server_handle_in_use(round.handle, 0), 0);
        });
    }
}

struct WithoutTimeout : ServerTest {
    WithoutTimeout() : ServerTest({.automatic = true, .timeout = 0}) { add_job(server, "poster"); }

    void hold_up_the_initial_list()
    {
        server.bend("JOBM_getJobListWithAttributes", {.hold = true, .times = 1});
        ASSERT_EQ(JOBM_getEvents(jobs, true, nullptr, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for("JOBM_getJobListWithAttributes"));
    }

    OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession};
    Ticket ticket;
};

TEST_F(WithoutTimeout, AShortOutageAfterTheCancelLeavesNothingUndone)
{
    hold_up_the_initial_list();
    NB_cancel(ticket);
    server.cut_connections();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(server.log("JOBM_unlockJobList").size(), 1);
    jobs.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(WithoutTimeout, TheServerMayGoAfterTheCancel)
{
    hold_up_the_initial_list();
    NB_cancel(ticket);
    server.stop();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
}

// Neither is made for the cancelled call, so both wait for their server.
TEST_F(WithoutTimeout, TheApplicationsOwnCallsOutlastACancelAroundThem)
{
    static const auto count_jobs = [](void *session) {
        int32 count = 0;
        return JOBM_getNumJobs(static_cast<TessarySessionHandle *>(session), &count, nullptr);
    };
    struct Listener {
        TessarySessionHandle *session;
        TessaryResult result = TESSARY_RESULT_UNINITIALIZED;
    } listener{jobs};
    const auto take = [](TessaryJobEvent *event, void *state) {
        auto &of = *static_cast<Listener *>(state);
        if (!event->JobID) of.result = count_jobs(of.session);
    };
    server.bend("JOBM_getNumJobs", {.hold = true, .after = 1, .times = 2});
    Ticket own_work, witness;
    ASSERT_EQ(JOBM_getEventsEx(jobs, true, take, &listener, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getNumJobs", 2));
    ASSERT_EQ(NB_spawn(count_jobs, listener.session, own_work), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getNumJobs", 3));
    TessarySessionHandle files{};
    server.bend("FT_openSession", {.hold = true});
    ASSERT_EQ(FT_openSession(handle, &files, witness), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_openSession"));

    server.stop();
    NB_cancel(ticket);
    NB_cancel(own_work);
    EXPECT_EQ(witness.cancel(), TESSARY_RESULT_CANCELED); // the grace is over
    server.start();
    EXPECT_EQ(own_work.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(listener.result, TESSARY_RESULT_OK);
}

// The list asks for whole answers, which the application's own call doesn't.
TEST_F(WithoutTimeout, AFunctionThatServesInProcessCallsAsTheApplication)
{
    const Connection second(server);
    OpenSession elsewhere(second, JOBM_openSession, JOBM_closeSession);
    static TessarySessionHandle *session;
    session = elsewhere;
    const auto serve = +[](int32, int32 *count, void *) { return JOBM_getNumJobs(session, count, nullptr); };
    server.bend("JOBM_getNumJobs", {.answer = Answer::only(0)});
    trpc_lpc_register("trpc_actual_JOBM_getNumJobs", reinterpret_cast<trpc_lpc_function>(serve));
    handle->use_lpc = 1;
    char **ids = nullptr;
    int32 count = 0;
    EXPECT_EQ(JOBM_getAllJobs(jobs, &ids, &count, nullptr), TESSARY_RESULT_OK);
    handle->use_lpc = 0;
    trpc_lpc_register("trpc_actual_JOBM_getNumJobs", nullptr);
}

TEST(Quitting, EndsTheMonitorOnADedicatedThread)
{
    Stage stage({.automatic = true, .dedicated_thread = true});
    Ticket monitor;
    ASSERT_EQ(INIT_monitorServer(stage.handle, 1, 5, monitor), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_cancel(monitor), TESSARY_RESULT_OK);
    EXPECT_EQ(monitor.result(), TESSARY_RESULT_CANCELED);
}

} // namespace
