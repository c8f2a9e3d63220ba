// What services of the print server, and tests against it, are made of.
#include "server_test.h"

#include "connecting.h"
#include "layers.h"

extern "C" {
#include "examples/print_server.h"
}

using namespace printserver;
using testing::ElementsAre;

namespace {

// Keeps one list for each of its sessions.
struct Lists : Service {
    explicit Lists(PrintServer &server) : Service(server, TESSARY_RESULT_BUSY)
    {
        Sessions &sessions = server.sessions();
        teach("JOBM_openSession", [&](const Request &call) { return reply(sessions.open(call, std::optional<Attributes>())); });
        teach("JOBM_setJobAttributes", [&](const Request &call) {
            sessions.state<std::optional<Attributes>>(call.session()) = call.attributes("attributes");
        });
        teach("JOBM_getJobAttributes",
              [&](const Request &call) { return reply(sessions.state<std::optional<Attributes>>(call.session())); });
    }
    ~Lists() override { server.shut_down(); }
};

using Services = ServerTest;

TEST_F(Services, KeepAttributeListsAsTheyCameForEachSession)
{
    const Lists lists(server);
    OpenSession one(handle, JOBM_openSession, JOBM_closeSession), other(handle, JOBM_openSession, JOBM_closeSession);
    const Attributes list{{"none"}, {"empty", "", Attributes{}}, {"media", "A4", Attributes{{"tray", "2", std::nullopt, true}}}};
    EXPECT_EQ(testing::PrintToString(list), R"({"none", "empty" = "" {}, "media" = "A4" {"tray" = "2" (locked)}})");

    AttributeList got;
    ASSERT_EQ(JOBM_setJobAttributes(one, "1", AttributeList(list), nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(JOBM_getJobAttributes(one, "1", got.out(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got.read(), list);
    ASSERT_EQ(JOBM_getJobAttributes(other, "1", got.out(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got.read(), std::nullopt);

    OpenSession foreign(handle, FT_openSession, FT_closeSession);
    EXPECT_EQ(JOBM_getJobAttributes(foreign, "1", got.out(), nullptr), TESSARY_RESULT_INVALID_HANDLE);
    one.close();
    EXPECT_EQ(JOBM_getJobAttributes(one, "1", got.out(), nullptr), TESSARY_RESULT_BUSY);
}

TEST_F(Services, ShareTheirUsers)
{
    server.set_users({{"ann", "secret"}});
    TessarySessionHandle refused{};
    EXPECT_EQ(FT_openSession(handle, &refused, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    const Connection ann(server, {.encrypted = true, .copied_inputs = true, .username = "ann", .password = "secret"});
    OpenSession files(ann, FT_openSession, FT_closeSession);
    EXPECT_EQ(FT_mkdir(files, "/folder", nullptr), TESSARY_RESULT_OK);
}

TEST_F(Services, TellWhatIsLeftBehind)
{
    constexpr std::int32_t drive_changed = 69000;
    OpenSession files(handle, FT_openSession, FT_closeSession);
    Collector<TessaryFTDriveEvent, std::string> drives{[](auto &event) { return event.drivename; }};
    {
        Ticket ticket;
        ASSERT_EQ(FT_getDriveEvents(files, drives.take, &drives, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for_interest(drive_changed));
        const std::string name = "USB 1";
        server.push(drive_changed, 0, 1, 0, &name);
        EXPECT_THAT(drives.wait_for(1), ElementsAre(name));
        EXPECT_EQ(left_behind(), "a session of FT_openSession; an interest in 69000; ");
    }
    files.close();
    EXPECT_EQ(left_behind(), "");
}

TEST(TheProgram, TakesNoSessionOfAnotherStartForItsOwn)
{
    TessaryServerHandle *servers[2]{};
    TessarySessionHandle jobs[2]{};
    for (const int start : {0, 1}) {
        ASSERT_EQ(Connect{.port = start_print_server()}(&servers[start]), TESSARY_RESULT_OK);
        ASSERT_EQ(DL_openSession(servers[start], "hold", "Menu", "ann", &jobs[start], nullptr), TESSARY_RESULT_OK);
    }
    TessarySessionHandle old{jobs[0].session_id, servers[1]};
    EXPECT_EQ(DL_cancel(&old, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(DL_closeSession(&jobs[1], nullptr), TESSARY_RESULT_OK);
    for (TessaryServerHandle *const server : servers) INIT_disconnect(server, nullptr);
}

TEST(Sweeps, FailEachRequestOnceAndNeverDamageATransfer)
{
    const std::string data = sample(300000);
    Collector<std::pair<std::string, Fault>> failures;
    sweep(cuts + refusals, {.automatic = true}, [&](Round &round) {
        OpenSession files(round.handle, FT_openSession, FT_closeSession);
        const std::string sent = round.local / "sent", back = round.local / "back";
        fill(sent, data);
        const TessaryResult result = round.disturb([&] {
            const TessaryResult put = FT_putFile(files, sent.c_str(), "/file", nullptr);
            return put == TESSARY_RESULT_OK ? FT_getFile(files, "/file", back.c_str(), nullptr) : put;
        });
        EXPECT_TRUE(result == TESSARY_RESULT_OK ? contents(back) == data : round.fault == Fault::refusal) << result;
        files.close();
        EXPECT_EQ(round.left_behind(), "");
        failures.add({round.failed, round.fault});
    });
    for (const Fault fault : cuts + refusals)
        EXPECT_EQ(std::ranges::count(failures.all(), std::pair(std::string("FT_write64"), fault)), 3);
}

TEST(Sweeps, CutBeforeOrAfterTheWork)
{
    sweep(cuts + refusals, {}, [](Round &round) {
        OpenSession files(round.handle, FT_openSession, FT_closeSession);
        const TessaryResult result = round.disturb([&] { return FT_mkdir(files, "/folder", nullptr); });
        EXPECT_EQ(result == TESSARY_RESULT_OK, round.fault == Fault::none);
        EXPECT_EQ(exists(round.server.files.place("/folder")),
                  round.fault == Fault::none || round.fault == Fault::cut_after_work);
    });
}

} // namespace
