// Finding the entries of one job.
#include "accounting_stage.h"

using namespace printserver;

namespace {

constexpr const char *portion_read = "ACCT_getJobLogPortion";

// Gives the entries of job "7": the first, the last, and those on both sides of a portion's end.
Log fill(JobLog &log, int length)
{
    Log of_job;
    for (int offset = 0; offset < length; ++offset) {
        const bool matches = offset % 1000 == 0 || offset % 1000 == 999 || offset == length - 1;
        const Attributes entry{{"place", std::to_string(offset)}, {"ID", matches ? "7" : "8"}};
        log.add(entry);
        if (matches) of_job.push_back(entry);
    }
    return of_job;
}

// With one entry of the job among absent ones, which are quickly sent.
Answer full_portion(const char *job)
{
    std::vector entries(1000, Value::none());
    entries[500] = Attributes{{"ID", job}}.to_value();
    return reply_of(TESSARY_RESULT_OK, 1000, std::move(entries));
}

class LogSearch : public AccountingTest {
protected:
    TessaryResult search(const char *job, TessaryNBTicket *ticket = nullptr)
    {
        return ACCT_searchLogByJobID(session, job, &read.array, &read.count, ticket);
    }
    TessaryResult find_latest(const char *job)
    {
        return ACCT_getLatestLogEntryWithSelectedID(session, job, latest.out(), nullptr);
    }

    AttributeList latest;
};

TEST_F(LogSearch, GivesAJobsEntriesInOrderAndTheLatest)
{
    for (const int length : {1, 999, 1000, 2500}) {
        SCOPED_TRACE(length);
        ACCT_clearJobLog(session, nullptr);
        const Log expected = fill(log, length);
        server.forget();
        EXPECT_EQ(search("7"), TESSARY_RESULT_OK);
        EXPECT_EQ(read.take(), expected);
        EXPECT_EQ(std::ssize(server.log()), length / 1000 + 1);
        EXPECT_EQ(find_latest("7"), TESSARY_RESULT_OK);
        EXPECT_EQ(latest.read(), expected.back());
    }
}

TEST_F(LogSearch, GoesByTheFirstIdAsAText)
{
    EXPECT_EQ(search("7"), TESSARY_RESULT_ITEM_NOT_FOUND); // an empty log
    for (const Attributes &other : Log{{{"ID", "8"}, {"ID", "7"}},
                                       {{"ID"}, {"ID", "7"}},
                                       {{"inner", std::nullopt, Attributes{{"ID", "7"}}}},
                                       {{"id", "7"}},
                                       {{"ID", "07"}},
                                       {{"ID", "70"}},
                                       {}})
        log.add(other);
    EXPECT_EQ(search("7"), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(search(""), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(find_latest("7"), TESSARY_RESULT_ITEM_NOT_FOUND);

    log.add({{"ID", ""}});
    EXPECT_EQ(search(""), TESSARY_RESULT_OK);
    EXPECT_EQ(read.count, 1);
}

TEST_F(LogSearch, PassesOverWhatIsAbsent)
{
    const auto list = [](auto keys, auto values) { return record(keys, values, std::nullopt, std::nullopt, 2); };
    using Texts = std::vector<const char *>;
    server.bend(portion_read,
                {.answer = reply_of(TESSARY_RESULT_OK, 4,
                                    {Value::none(), list(std::nullopt, Texts{"7", "7"}), list(Texts{"ID", "ID"}, std::nullopt),
                                     list(Texts{nullptr, "ID"}, Texts{"8", "7"})})});
    EXPECT_EQ(search("7"), TESSARY_RESULT_OK);
    EXPECT_EQ(read.take(), (Log{{{"", "8"}, {"ID", "7"}}}));
}

TEST_F(LogSearch, SucceedsOnlyWhenItHasSeenTheLogsEnd)
{
    fill(log, 1500);
    const Value match = Attributes{{"ID", "7"}}.to_value();
    const struct {
        const char *what;
        Answer second_portion;
        TessaryResult result;
        std::size_t found;
    } cases[] = {
        {"empty", reply_of(TESSARY_RESULT_OK, 0, {}), TESSARY_RESULT_OK, 2},
        {"the end, with an entry", reply_of(TESSARY_RESULT_OFFSET_OUT_OF_RANGE, 1, {match}), TESSARY_RESULT_OK, 3},
        {"a failure, with an entry", reply_of(TESSARY_RESULT_BUSY, 1, {match}), TESSARY_RESULT_BUSY, 0},
        {"no reply", Answer::only(0), TESSARY_RESULT_PROTOCOL_ERROR, 0},
        {"neither count nor array", Answer::result(0), TESSARY_RESULT_PROTOCOL_ERROR, 0},
        {"an absent array, which is an empty one", Answer::with(to_values(0, 0, std::nullopt)), TESSARY_RESULT_OK, 2},
        {"only a count", Answer::with(to_values(0, 500, std::nullopt)), TESSARY_RESULT_PROTOCOL_ERROR, 0},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.what);
        server.bend(portion_read, {.answer = one.second_portion, .after = 1});
        read.count = 99;
        EXPECT_EQ(search("7"), one.result);
        EXPECT_EQ(read.array != nullptr, one.found > 0);
        EXPECT_EQ(read.count, static_cast<int32>(one.found));
        read.take();

        server.bend(portion_read, {.answer = one.second_portion, .after = 1});
        EXPECT_EQ(find_latest("7"), one.result);
        EXPECT_EQ(latest.read().has_value(), one.found > 0);
    }
}

TEST_F(LogSearch, GivesUpOnAServerThatIgnoresTheOffset)
{
    server.bend(portion_read, {.answer = full_portion("7"), .times = 500});
    EXPECT_EQ(search("7"), TESSARY_RESULT_PROTOCOL_ERROR);
}

TEST_F(LogSearch, ReadsALongLogByPortionsAloneHoweverEqualTheyAre)
{
    constexpr int portions = 102;
    for (const int with_the_job : {99, 101}) {
        SCOPED_TRACE(with_the_job);
        server.teach(portion_read, [=](const Received &call) {
            const int64 portion = call.arguments.at(1).number / 1000;
            if (portion >= portions) return Answer::result(TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
            return full_portion(portion == with_the_job ? "7" : "8");
        });
        server.forget();
        EXPECT_EQ(search("7"), TESSARY_RESULT_OK);
        EXPECT_EQ(read.take().size(), 1U);
        const int in_doubt = with_the_job >= 100; // after a hundred equal ones
        EXPECT_EQ(std::ssize(server.log(portion_read)), portions + 1 + in_doubt);
        EXPECT_EQ(server.log().size(), server.log(portion_read).size());
    }
}

TEST_F(LogSearch, FindsNothingInALogThatIsSaidToBeEmpty)
{
    server.bend(portion_read, {.answer = reply_of(TESSARY_RESULT_OFFSET_OUT_OF_RANGE, 1, {Attributes{{"ID", "7"}}.to_value()})});
    EXPECT_EQ(search("7"), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(read.array, nullptr);
}

TEST_F(LogSearch, RefusesNullWithoutARequest)
{
    server.forget();
    read.count = 99;
    EXPECT_EQ(search(nullptr), TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(ACCT_searchLogByJobID(session, "7", nullptr, &read.count, nullptr), TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(ACCT_searchLogByJobID(session, "7", &read.array, nullptr, nullptr), TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(read.count, 99);

    TessaryAttributes stale{};
    TessaryAttributes *found = &stale;
    EXPECT_EQ(ACCT_getLatestLogEntryWithSelectedID(session, "7", nullptr, nullptr), TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(ACCT_getLatestLogEntryWithSelectedID(session, nullptr, &found, nullptr), TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(found, nullptr);
    EXPECT_THAT(server.log(), testing::IsEmpty());
}

TEST_F(LogSearch, RunsToItsEndDespiteACancel)
{
    const Log expected = fill(log, 1500);
    server.bend(portion_read, {.hold = true});
    Ticket ticket;
    ASSERT_EQ(search("7", ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for(portion_read));
    NB_cancel(ticket);
    server.release(portion_read);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(read.take(), expected);
}

TEST(LogSearches, FindAllOrNothingAndStartAgainAfterALostConnection)
{
    sweep(all_faults, {.automatic = true, .encrypted = true, .copied_inputs = true}, [](Round &round) {
        const Log all = fill(round.server.job_log, 2001);
        AccountingSession session(round.handle);
        EntriesRead read;
        const TessaryResult result =
            round.run([&](auto *ticket) { return ACCT_searchLogByJobID(session, "7", &read.array, &read.count, ticket); });
        EXPECT_EQ(read.take(), result == TESSARY_RESULT_OK ? all : Log{});
        if (!round.failed.empty() && !round.is_among(cuts)) return;
        EXPECT_EQ(result, TESSARY_RESULT_OK);
        EXPECT_EQ(round.server.log(portion_read).size(), 3 + (round.failed.empty() ? 0 : round.requests.size()));
    });
}

} // namespace
