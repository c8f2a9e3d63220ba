// Two clients that share a server: lock flags, the system lock, ownership and groups.
#include "job_stage.h"

using namespace std::string_literals;
using printserver::JobLocks;

namespace {

struct Locks : testing::Test, JobStage {
    // The lock's result, and who held it before.
    std::string context_lock(decltype(JOBM_clearContextLock) change, OpenSession &client, const char *context, boolean force)
    {
        TessaryLockResult result = TESSARY_LOCK_RESULT_ERROR;
        char *previous = nullptr;
        EXPECT_EQ(change(client, context, nullptr, "press", force, &result, &previous, nullptr), 0);
        return std::to_string(result) + ' ' + taken(previous);
    }
    void hear_flags()
    {
        ASSERT_EQ(JOBM_getGlobalLockEvents(session, flags.take, &flags, subscription), 0);
        ASSERT_TRUE(server.wait_for_interest(JobLocks::flag_message));
    }
    void hear_system_lock()
    {
        ASSERT_EQ(JOBM_getSystemLockEvents(session, system.take, &system, subscription), 0);
        ASSERT_TRUE(server.wait_for_interest(JobLocks::system_lock_message));
    }

    OpenSession other{handle, JOBM_openSession, JOBM_closeSession};
    const std::string job = add();
    Collector<TessaryLockFlagEvent, std::string> flags{[this](auto &event) {
        EXPECT_EQ(event.server_handle, client);
        return event.flagname + "|"s + event.context_tag + '|' + std::to_string(event.forced);
    }};
    Collector<TessarySystemLockEvent, std::string> system{[this](auto &event) {
        EXPECT_EQ(event.server_handle, client);
        return std::to_string(event.event_type) + '|' + event.action + '|' + event.appname + '|' +
               std::to_string(event.client_uid);
    }};
    Ticket subscription;
};

TEST_F(Locks, AFlagKeepsTheOtherClientOffAJob)
{
    EXPECT_EQ(JOBM_testAndSetLockFlag(session, "gone", "editing", nullptr), -15);
    EXPECT_EQ(JOBM_testAndSetLockFlag(session, job.c_str(), "editing", nullptr), 0);
    EXPECT_EQ(JOBM_testAndSetLockFlag(other, job.c_str(), "editing", nullptr), -6);

    char **names = nullptr;
    char **holders = nullptr;
    int32 count = 0;
    char *own = nullptr;
    ASSERT_EQ(JOBM_readJobLockFlags(other, job.c_str(), &names, &holders, &count, nullptr), 0);
    ASSERT_EQ(JOBM_getSessionContext(session, &own, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("editing"));
    EXPECT_THAT(taken(holders, count), ElementsAre(taken(own)));

    EXPECT_EQ(JOBM_clearLockFlag(session, job.c_str(), "editing", nullptr), 0);
    EXPECT_EQ(JOBM_testAndSetLockFlag(other, job.c_str(), "editing", nullptr), 0);
}

TEST_F(Locks, ContextsContendForAFlagAndAreHeardOf)
{
    hear_flags();
    for (OpenSession *const client : {&session, &other}) ASSERT_EQ(JOBM_addLockContext(*client, "desk", nullptr, nullptr), 0);
    EXPECT_EQ(context_lock(JOBM_testAndSetContextLock, session, "context.1", false), "0 NULL");
    EXPECT_EQ(context_lock(JOBM_testAndSetContextLock, session, "context.1", false), "1 context.1");
    EXPECT_EQ(context_lock(JOBM_clearContextLock, other, "context.2", false), "-1 context.1");
    EXPECT_EQ(context_lock(JOBM_testAndSetContextLock, other, "context.2", true), "2 context.1");
    EXPECT_EQ(JOBM_removeLockContext(other, "context.2", nullptr), 0);
    EXPECT_THAT(server.job_locks.flags(), IsEmpty());
    EXPECT_THAT(flags.wait_for(3), ElementsAre("press|context.1|0", "press|context.2|1", "press||0"));
}

TEST_F(Locks, AFlagMessageIsSplitAtItsFirstSlashAndNotCounted)
{
    hear_flags();
    server.push(JobLocks::flag_message, 0, 0, 0);
    for (const std::string &data : {""s, "none"s, "a\0/b"s, "a/b/c"s, "/b\0c"s})
        server.push(JobLocks::flag_message, 0, 256, 0, &data);
    EXPECT_THAT(flags.wait_for(2), ElementsAre("a|b/c|1", "|b|1"));
    int32 count = -1;
    NB_checkTicket(subscription, nullptr, &count, nullptr);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(subscription.cancel(), -103);
    EXPECT_THAT(server.interests(), testing::Not(testing::Contains(JobLocks::flag_message)));
}

TEST_F(Locks, TheSystemLockKeepsActionsOutAndIsHeardOf)
{
    hear_system_lock();
    const auto hold = [&](OpenSession &client) {
        return JOBM_performActionForSingleJob(client, TESSARY_JOBACTION_HOLD, job.c_str(), nullptr);
    };
    int32 ready = 0;
    EXPECT_EQ(JOBM_setSystemLock(other, "backup", 0, &ready, nullptr), 0);
    EXPECT_EQ(ready, 1);
    EXPECT_EQ(JOBM_setSystemLock(session, "desk", 0, &ready, nullptr), -63);
    EXPECT_EQ(hold(session), -63);
    EXPECT_EQ(hold(other), 0);
    EXPECT_EQ(JOBM_releaseSystemLock(other, "backup", 0, nullptr), 0);
    EXPECT_EQ(hold(session), 0);
    EXPECT_THAT(system.wait_for(4), ElementsAre("0|JOBM_setSystemLock|backup|1", "2|JOBM_setSystemLock|desk|2",
                                                "4|JOBM_performAction|backup|2", "1|JOBM_releaseSystemLock|backup|1"));
}

TEST_F(Locks, ASystemLockMessageIsCountedWhateverTextsItLacks)
{
    hear_system_lock();
    server.push(JobLocks::system_lock_message, 0, 0, 0);
    for (const std::string &data : {"cut"s, "print\0"s, "print\0de"s})
        server.push(JobLocks::system_lock_message, 0, 9, 17, &data);
    EXPECT_THAT(system.wait_for(3), ElementsAre("9|cut||17", "9|print||17", "9|print|de|17"));
    int32 count = 0;
    NB_checkTicket(subscription, nullptr, &count, nullptr);
    EXPECT_EQ(count, 3);
}

TEST_F(Locks, SilenceGrantsNothingButAReplyNeedsNoOutputs)
{
    const std::pair<const char *, std::function<TessaryResult()>> requests[] = {
        {"JOBM_testAndSetLockFlag", [&] { return JOBM_testAndSetLockFlag(session, "job", "flag", nullptr); }},
        {"JOBM_testAndSetContextLock",
         [&] { return JOBM_testAndSetContextLock(session, "", "", "", 0, nullptr, nullptr, nullptr); }},
        {"JOBM_acquireOwnership", [&] { return JOBM_acquireOwnership(session, "desk", nullptr, nullptr); }},
        {"JOBM_setSystemLock", [&] { return JOBM_setSystemLock(session, "desk", 0, nullptr, nullptr); }}};
    for (const auto &[call, request] : requests) {
        server.bend(call, {.answer = Answer::only(0)});
        EXPECT_EQ(request(), -10) << call;
        server.bend(call, answering(0));
        EXPECT_EQ(request(), 0) << call;
    }
}

TEST_F(Locks, OneClientOwnsTheServerAtATime)
{
    char *token = nullptr;
    EXPECT_EQ(JOBM_acquireOwnership(session, "desk", &token, nullptr), 0);
    EXPECT_NE(taken(token), "NULL");
    EXPECT_EQ(JOBM_acquireOwnership(other, "backup", nullptr, nullptr), -6);
    EXPECT_EQ(JOBM_releaseOwnership(session, nullptr), 0);
    EXPECT_EQ(JOBM_acquireOwnership(other, "backup", nullptr, nullptr), 0);
}

TEST_F(Locks, ClientsFindEachOthersJobsByGroup)
{
    const std::string second = add();
    ASSERT_EQ(JOBM_setJobGroup(session, job.c_str(), "order", "17", nullptr), 0);
    ASSERT_EQ(JOBM_setJobGroup(other, second.c_str(), "order", "18", nullptr), 0);

    char **found = nullptr;
    char **values = nullptr;
    int32 count = 0;
    ASSERT_EQ(JOBM_findJobsByGroup(other, "order", "17", &found, &count, nullptr), 0);
    EXPECT_THAT(taken(found, count), ElementsAre(job));
    ASSERT_EQ(JOBM_getJobGroups(session, second.c_str(), &found, &values, &count, nullptr), 0);
    EXPECT_THAT(taken(found, count), ElementsAre("order"));
    EXPECT_THAT(taken(values, count), ElementsAre("18"));

    TessaryJobGroupInfo **groups = nullptr;
    ASSERT_EQ(JOBM_getGroupInfo(session, &groups, &count, nullptr), 0);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(groups[0]->name, "order");
    EXPECT_THAT(Texts(groups[0]->vals, groups[0]->vals + groups[0]->n_vals), ElementsAre("17", "18"));
    JOBM_freeGroupInfo(groups[0]);
    tessary_free(groups);
}

} // namespace
