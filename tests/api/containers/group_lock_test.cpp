#include <future>

#include "container_stage.h"

namespace {

TessaryResult claim(TessarySessionHandle *session, TextArray group, const char *container = nullptr)
{
    return JOBM_lockContainerGroup(session, group, group.count(), container, nullptr);
}

TessaryResult unlock(TessarySessionHandle *session, TextArray group)
{
    return JOBM_unlockContainerGroup(session, group, group.count(), nullptr);
}

class GroupLock : public ContainerTest {
protected:
    std::string flagged()
    {
        std::string jobs;
        for (const std::string &job : server.jobs.ids())
            if (server.job_locks.flags(job).contains("container")) jobs += job;
        return jobs;
    }
};

TEST_F(GroupLock, TakesAllOrNoneAndLeavesOtherClaimsAlone)
{
    ASSERT_EQ(claim(session, {"B", "C"}), TESSARY_RESULT_OK);
    EXPECT_EQ(claim(session, {"A", "B", "D"}), TESSARY_RESULT_BUSY);
    EXPECT_EQ(claim(session, {"B", "gone", "C", "A"}), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(flagged(), "BC");
    EXPECT_EQ(unlock(session, {"gone", "B", "C"}), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_lockContainerGroup(session, nullptr, -1, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(flagged(), "");
}

TEST_F(GroupLock, TakesAChildOnlyForItsOwnContainer)
{
    given("", {"A"});
    server.jobs.set("B", "inContainer", "");
    EXPECT_EQ(claim(session, {"A", "B"}), TESSARY_RESULT_BUSY);
    EXPECT_EQ(claim(session, {"A", "B"}, "Y"), TESSARY_RESULT_BUSY);
    EXPECT_EQ(claim(session, {"A", "B"}, "X"), TESSARY_RESULT_OK);
}

TEST_F(GroupLock, FailsWhereTheServerDoesNotTell)
{
    ASSERT_EQ(claim(session, {"D"}), TESSARY_RESULT_OK);
    for (const char *const call : {"JOBM_testAndSetLockFlag", "JOBM_getJobAttribute"}) {
        server.bend(call, {.answer = Answer::result(refused), .after = 1, .times = 1});
        EXPECT_EQ(claim(session, {"A", "B", "C"}), refused);
        server.bend(call, {.answer = Answer::result(refused), .times = 1});
        EXPECT_EQ(claim(session, {"A", "D"}), TESSARY_RESULT_BUSY);
        EXPECT_EQ(flagged(), "D");
    }
    server.bend("JOBM_getJobAttribute", answering(TESSARY_RESULT_ITEM_NOT_FOUND));
    EXPECT_EQ(claim(session, {"A"}), TESSARY_RESULT_OK);
}

TEST_F(GroupLock, IsKeptAgainstAnotherClient)
{
    std::atomic<int> holders = 0;
    const auto compete = [&](const Texts &group) {
        Connection client(server);
        OpenSession own(client, JOBM_openSession, JOBM_closeSession);
        for (int held = 0; held < 30;) {
            if (claim(own, group) != TESSARY_RESULT_OK) continue;
            ++held;
            EXPECT_EQ(++holders, 1);
            EXPECT_EQ(claim(own, {"B"}), TESSARY_RESULT_BUSY);
            --holders;
            unlock(own, group);
        }
    };
    auto other = std::async(std::launch::async, compete, Texts{"A", "B"});
    compete({"B", "C"});
}

TEST(GroupLockOverAReconnection, IsNotRepeated)
{
    Stage stage({.automatic = true});
    Workbench bench(stage);
    stage.server.bend("JOBM_testAndSetLockFlag", {.cut = Bend::Cut::before_reply, .times = 1});
    EXPECT_EQ(claim(bench.session, {"A"}), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(stage.connection.comes_back());
}

} // namespace
