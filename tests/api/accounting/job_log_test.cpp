// Reading the job log, and keeping it short.
#include "accounting_stage.h"

using namespace printserver;

namespace {

Attributes entry(int job) { return {{"ID", std::to_string(job)}, {"note"}, {"media", std::nullopt, Attributes{{"size", "A4"}}}}; }

void add_five(JobLog &log)
{
    for (int job = 1; job <= 5; ++job) log.add(entry(job));
}

using JobLogs = AccountingTest;

TEST_F(JobLogs, GiveTheSameEntriesWholeByOffsetAndByIndex)
{
    add_five(log);
    ASSERT_EQ(ACCT_setLimit(session, 3, nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(ACCT_applyLimit(session, nullptr), TESSARY_RESULT_OK);
    int32 length = 0;
    uint64 first = 0;
    EXPECT_EQ(ACCT_getJobLogLength(session, &length, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(ACCT_getFirstIndex(session, &first, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(first, 3U);

    EXPECT_EQ(ACCT_getJobLog(session, &read.array, &read.count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), (Log{entry(3), entry(4), entry(5)}));
    EXPECT_EQ(ACCT_getJobLogPortion(session, &read.array, &read.count, 1, 10, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), (Log{entry(4), entry(5)}));
    EXPECT_EQ(ACCT_getJobLogPortionEx(session, &read.array, &read.count, first + 1, 1, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), Log{entry(4)});

    const AttributeList ids({{"ID"}});
    const Log reduced{{{"ID", "4"}}, {{"ID", "5"}}};
    EXPECT_EQ(ACCT_getJobLogWithSelectedAttributes(session, 1, 2, ids, &read.array, &read.count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), reduced);
    EXPECT_EQ(ACCT_getJobLogWithSelectedAttributesEx(session, 4, 2, ids, &read.array, &read.count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), reduced);

    EXPECT_EQ(ACCT_getJobLogPortion(session, &read.array, &read.count, 3, 1, nullptr), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
    EXPECT_EQ(ACCT_getJobLogPortionEx(session, &read.array, &read.count, 2, 1, nullptr), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
}

TEST_F(JobLogs, ComeWholeDespiteACancel)
{
    add_five(log);
    server.bend("ACCT_getJobLog", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(ACCT_getJobLog(session, &read.array, &read.count, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("ACCT_getJobLog"));
    NB_cancel(ticket);
    server.release("ACCT_getJobLog");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(read.take(), log.entries());
}

TEST_F(JobLogs, AreLimitedTrimmedAndCleared)
{
    add_five(log);
    int32 limit = 0;
    EXPECT_EQ(ACCT_setLimit(session, 4, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(ACCT_setLimit(session, -1, nullptr), TESSARY_RESULT_BAD_LIMIT);
    EXPECT_EQ(ACCT_getLimit(session, &limit, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(limit, 4);
    EXPECT_EQ(ACCT_applyLimit(session, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(ACCT_deleteLastJobs(session, 2, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(log.entries(), (Log{entry(2), entry(3)}));
    EXPECT_EQ(ACCT_clearJobLog(session, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(ACCT_getJobLog(session, &read.array, &read.count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), Log{});
}

TEST_F(JobLogs, HaveCountersForEachDevice)
{
    log.set_page_counters(0, {{"total", "7"}});
    log.set_page_counters(1, {{"total", "9"}});
    AttributeList counters;
    EXPECT_EQ(ACCT_getGlobalPageCounters(session, 1, counters.out(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(counters.read(), (Attributes{{"total", "9"}}));
}

TEST(JobLogRequests, ThatDeleteAreNeverSentTwice)
{
    sweep(cuts + restarts + lost_answers, {.automatic = true}, [](Round &round) {
        AccountingSession session(round.handle);
        const TessaryResult result = round.disturb([&] {
            const TessaryResult deleted = ACCT_deleteLastJobs(session, 2, nullptr);
            return deleted != TESSARY_RESULT_OK ? deleted : ACCT_clearJobLog(session, nullptr);
        });
        const TessaryResult lost = round.fault == Fault::late_reply ? TESSARY_RESULT_TIMEOUT : TESSARY_RESULT_CONNECTION_FAILED;
        EXPECT_EQ(result, round.failed.empty() ? TESSARY_RESULT_OK : lost);
        EXPECT_EQ(round.server.log("ACCT_deleteLastJobs").size(), 1U);
        EXPECT_LE(round.server.log("ACCT_clearJobLog").size(), 1U);
    });
}

} // namespace
