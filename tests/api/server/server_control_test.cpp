// Taking a server down, resetting and renaming it, and asking what it is doing.
#include <future>

#include <zorp10/init.h>
#include <zorp10/server.h>

#include "layers.h"
#include "server_test.h"

namespace {

using printserver::Answer;
using printserver::Attributes;
using printserver::Bend;

struct Control {
    const char *name;
    TessaryResult (*call)(TessaryServerHandle *, TessaryNBTicket *);
    int when_lost; // after the request
};
const Control controls[] = {
    {"SERVER_restart", SERVER_restart, 0},
    {"SERVER_reboot", SERVER_reboot, 0},
    {"SERVER_waitAndRestart", [](auto *handle, auto *ticket) { return SERVER_waitAndRestart(handle, 2, -5, ticket); }, 0},
    {"SERVER_shutdown", SERVER_shutdown, 0},
    {"SERVER_clear", SERVER_clear, 0},
    {"SERVER_restoreDefaults", SERVER_restoreDefaults, -9},
    {"SERVER_restoreNetworkFactoryDefaults", SERVER_restoreNetworkFactoryDefaults, -9},
    {"SERVER_clearVideoMailboxJobs", SERVER_clearVideoMailboxJobs, -9}};

using ServerControl = ServerTest;

TEST_F(ServerControl, CarriesTheLoginOfTheConnection)
{
    server.set_users({{"guest", ""}, {"anna", "secret"}});
    const Connection anna(server, {.encrypted = true, .copied_inputs = true, .username = "anna", .password = "secret"});
    for (const Control &control : controls) EXPECT_EQ(control.call(anna, nullptr), 0) << control.name;
    const auto arguments = server.log("SERVER_waitAndRestart").at(0).arguments;
    EXPECT_EQ(arguments.at(0).number, -5);
    EXPECT_EQ(arguments.at(1).number, 2);

    server.set_users({{"guest", ""}, {"anna", "changed"}});
    for (const Control &control : controls) {
        EXPECT_EQ(control.call(anna, nullptr), TESSARY_RESULT_ACCESS_DENIED) << control.name;
        EXPECT_EQ(server.log(control.name).size(), 2u) << control.name;
    }
}

TEST(ControlRequest, NeverGoesOutTwice)
{
    const auto cut_short = [](const Control &control, bool on_ticket) {
        SCOPED_TRACE(control.name);
        sweep(cuts, {.automatic = true, .dedicated_thread = on_ticket}, [&](Round &round) {
            Ticket ticket;
            const TessaryResult result = round.disturb([&] {
                const TessaryResult started =
                    control.call(round.handle, on_ticket ? static_cast<TessaryNBTicket *>(ticket) : nullptr);
                return on_ticket ? ticket.result() : started;
            });
            EXPECT_EQ(result, round.failed.empty() ? 0 : control.when_lost);
            EXPECT_EQ(round.server.log(control.name).size(), 1u);
        });
    };
    std::vector<std::future<void>> side_by_side;
    for (const Control &control : controls)
        for (const bool on_ticket : {false, true})
            side_by_side.push_back(std::async(std::launch::async, cut_short, control, on_ticket));
}

TEST_F(ServerControl, IsNoSuccessWithoutItsRequest)
{
    server.bend("SERVER_sleep", {.cut = Bend::Cut::before_reply});
    ASSERT_EQ(SERVER_sleep(handle, 0, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    for (const Control &control : controls) EXPECT_EQ(control.call(handle, nullptr), -9) << control.name;
    EXPECT_EQ(trpc_blocking_SERVER_restart(handle, nullptr), -9) << "lost after the outer layers have looked";
}

TEST_F(ServerControl, IsNoSuccessBehindAStalledWrite)
{
    std::promise<void> go_on;
    server.teach("DL_pushBuffer", [held = go_on.get_future().share()](const auto &) { return held.wait(), Answer::result(0); });
    TessarySessionHandle job{1, handle};
    const std::string data(12 << 20, 'x');
    INIT_setIdleTimeout(handle, 1, nullptr);
    EXPECT_EQ(trpc_physical_DL_pushBuffer(&job, data.data(), 1, nullptr), TESSARY_RESULT_NO_RETURN); // the server reads no more
    EXPECT_EQ(trpc_physical_DL_pushBuffer(&job, data.data(), 12 << 20, nullptr), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(SERVER_restart(handle, nullptr), TESSARY_RESULT_TIMEOUT);

    go_on.set_value();
    INIT_setIdleTimeout(handle, 0, nullptr);
    EXPECT_EQ(SERVER_reboot(handle, nullptr), 0);
    EXPECT_TRUE(server.log("SERVER_restart").empty());
}

TEST_F(ServerControl, IsNotStoppedByACancel)
{
    server.bend("SERVER_shutdown", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(SERVER_shutdown(handle, ticket), 0);
    ASSERT_TRUE(server.wait_for("SERVER_shutdown"));
    NB_cancel(ticket);
    EXPECT_EQ(SERVER_reboot(handle, nullptr), 0);
    TessaryResult so_far = TESSARY_RESULT_OK;
    NB_checkTicket(ticket, nullptr, nullptr, &so_far);
    EXPECT_EQ(so_far, TESSARY_RESULT_PENDING);
    server.release("SERVER_shutdown");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
}

TEST_F(ServerControl, HasATimeLimitOfItsOwnAndLeavesTheHandlesAlone)
{
    INIT_setTimeout(handle, 1, nullptr);
    server.bend("SERVER_restoreDefaults", {.hold = true});
    server.bend("SERVER_restart", {.answer = Answer::result(-2), .hold = true});
    Ticket restart;
    ASSERT_EQ(SERVER_restart(handle, restart), 0);
    ASSERT_TRUE(server.wait_for("SERVER_restart"));
    for (int i = 0; i < 2; ++i) EXPECT_EQ(SERVER_restoreDefaults(handle, nullptr), TESSARY_RESULT_TIMEOUT);

    INIT_setTimeout(handle, 20, nullptr);
    server.release("SERVER_restart");
    EXPECT_EQ(restart.result(), -2) << "it has waited for the answer";
    EXPECT_EQ(handle->timeout_seconds, 20);
}

TEST_F(ServerControl, CountsSilenceAsSuccess)
{
    server.bend("SERVER_reboot", {.silent = true});
    INIT_setIdleTimeout(handle, 1, nullptr);
    EXPECT_EQ(SERVER_reboot(handle, nullptr), 0);
}

TEST_F(ServerControl, SeesTheServerAsleep)
{
    boolean asleep = 7;
    EXPECT_EQ(SERVER_checkSleepState(handle, &asleep), 0);
    EXPECT_EQ(asleep, 0);
    ASSERT_EQ(SERVER_sleep(handle, 0, nullptr), 0);
    EXPECT_EQ(SERVER_checkSleepState(handle, &asleep), 0);
    EXPECT_EQ(asleep, 1);
    EXPECT_EQ(SERVER_checkSleepState(handle, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(ServerControl, SeesTheServerBusyWhileJobsAreAtWork)
{
    std::vector<std::string> ids(6);
    for (std::string &id : ids) id = server.jobs.add({{"is printing?", "no"}});
    for (const char *key : {"is spooling?", "is ripping?", "is printing?"}) {
        EXPECT_EQ(SERVER_isIdle(handle, nullptr), 0);
        for (const std::string &id : ids) server.jobs.set(id, key, "yes");
        server.forget();
        EXPECT_EQ(SERVER_isIdle(handle, nullptr), TESSARY_RESULT_BUSY) << key;
        EXPECT_EQ(server.log("JOBM_getJobListWithSelectedAttributes").size(), 3u);
        for (const std::string &id : ids) server.jobs.set(id, key, "no");
    }
    EXPECT_EQ(left_behind(), "");
}

TEST(IdleCheck, ReportsAFailureRatherThanBusy)
{
    sweep(refusals, {}, [](Round &round) {
        round.server.jobs.add({{"is spooling?", "yes"}});
        const TessaryResult result = round.disturb([&] { return SERVER_isIdle(round.handle, nullptr); });
        EXPECT_EQ(result, round.failed.empty() ? TESSARY_RESULT_BUSY : round.refusal);
        if (round.failed != "JOBM_closeSession") {
            EXPECT_EQ(round.left_behind(), "");
        }
    });
}

TEST(Rename, WritesAllThreeNamesOrReportsWhyNot)
{
    sweep(refusals, {.copied_inputs = true}, [](Round &round) {
        round.server.control.add_samples();
        const TessaryResult result = round.disturb([&] { return SERVER_setServerName(round.handle, "Atlas", nullptr); });
        EXPECT_EQ(result, round.failed.empty() ? 0 : round.refusal);
        const bool written = round.failed.empty() || round.failed == "ATTR_closeSession";
        for (const char *key : {"XJ7_SERVER", "smb_server_name", "dnsresolver_dns_hostname"})
            EXPECT_EQ(round.server.settings.default_of(0, key) == "Atlas", written) << key;
        EXPECT_EQ(round.server.control.information().name == "Atlas", written);
        if (round.failed != "ATTR_closeSession") {
            EXPECT_EQ(round.left_behind(), "");
        }
    });
}

TEST(Rename, ClaimsNoNameThatIsNotWritten)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        round.server.control.add_samples();
        const TessaryResult result = round.run([&](auto ticket) { return SERVER_setServerName(round.handle, "Atlas", ticket); });
        round.expect_whole_work(result, round.server.control.information().name);
    });
}

TEST_F(ServerControl, RenamesInOneWriteWhoseFailureComesFirst)
{
    EXPECT_EQ(SERVER_setServerName(handle, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_TRUE(server.log().empty());

    server.bend("ATTR_setMultipleDefaults", {.answer = Answer::result(-2)});
    server.bend("ATTR_closeSession", {.answer = Answer::result(-3)});
    EXPECT_EQ(SERVER_setServerName(handle, "", nullptr), -2);
    EXPECT_EQ(Attributes::from(server.log("ATTR_setMultipleDefaults").at(0).arguments.at(0)),
              (Attributes{{"XJ7_SERVER", ""}, {"smb_server_name", ""}, {"dnsresolver_dns_hostname", ""}}));
}

} // namespace
