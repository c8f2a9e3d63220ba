// The storage that a server's jobs take.
#include <zorp10/server.h>

#include "server_test.h"

using printserver::Answer;
using printserver::job_data;
using printserver::JobMessage;
using testing::ElementsAre;

namespace {

// Those that aren't 0.
std::string totals_in(TessaryStorageInfoEvent &event)
{
    // All keys are gathered, whatever their totals, so every event is held to these six in this
    // order. The returned text leaves out the zeros, and a test names just the totals it expects
    // to differ from 0.
    std::string keys;
    std::string told;
    const Attributes totals = attributes_of(event.storage_info).value();
    for (const auto &total : totals.entries) {
        keys += total.key + " ";
        if (total.value != "0") told += (told.empty() ? "" : ", ") + total.key + " " + total.value.value();
    }
    EXPECT_EQ(keys, "completed active held archived scanned unknown ");
    return told;
}

class Storage : public ServerTest {
protected:
    Storage() : ServerTest({.copied_inputs = true, .dedicated_thread = true}) {}

    void TearDown() override
    {
        ticket.end();
        EXPECT_EQ(left_behind(), "");
    }

    void subscribe() { ASSERT_EQ(SERVER_getStorageInfoEventsEx(handle, reports.take, &reports, ticket), TESSARY_RESULT_OK); }
    void add(const char *status, const char *size) { server.jobs.add({{"status", status}, {"size", size}}); }

    // Until the subscription has ended.
    std::vector<float32> percents()
    {
        // Holding the opening of the job session keeps the subscription from going on before the
        // ticket is watched, so early percents aren't missed. The cancel after the first report is
        // what ends the subscription and completes the list.
        server.bend("JOBM_openSession", {.hold = true});
        subscribe();
        ticket.watch();
        server.release("JOBM_openSession");
        reports.wait_for(1);
        EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
        return ticket.percents;
    }

    Collector<TessaryStorageInfoEvent, std::string> reports{totals_in};
    WatchedTicket ticket;
};

TEST_F(Storage, TheFirstReportSumsUpAllJobsByTheirStatus)
{
    // Each of the 15 statuses gets a job of 5000000000 and one of 1, which is read from " +1 byte"
    // despite the blank, the sign and the word. The last digit of a total thus counts its
    // statuses: 5 active, 4 held, 2 unknown. The large size needs sums of more than 32 bits.
    for (const char *status : {"done printing", "spooling", "waiting to rip", "ripping", "waiting to print", "printing",
                               "done spooling", "done ripping", "printing suspended", "freeform master", "archived", "scanning",
                               "done scanning", "Printing", "printing "})
        for (const char *size : {"5000000000", " +1 byte"}) add(status, size);
    subscribe();
    EXPECT_THAT(reports.wait_for(1), ElementsAre("completed 5000000001, active 25000000005, held 20000000004, "
                                                 "archived 5000000001, scanned 10000000002, unknown 10000000002"));
    int32 count = 0;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    EXPECT_EQ(count, 30);
}

TEST_F(Storage, AReportFollowsEachChangeOfCategoryOrSize)
{
    subscribe();
    std::vector<std::string> expected{""};
    reports.wait_for(1);
    // Null stands for a step that must stay without a report, which differs from a report whose
    // totals are all 0.
    const char *const no_report = nullptr;
    const std::string most = std::to_string(INT64_MAX);
    const std::string unknown_most = "unknown " + most;
    // Sizes that are missing, no number or above INT64_MAX leave the old one, so "a" stays at -4.
    // Job "b" has no size, yet its coming and going are reported with unchanged totals because its
    // category changes; "c", with neither status nor size, brings nothing. Sums wrap: twice
    // INT64_MAX gives -2, and taking "d" away again leaves INT64_MAX.
    const struct {
        JobMessage::Class code;
        const char *id;
        Attributes attributes;
        const char *report;
    } steps[] = {{JobMessage::new_job, "a", {{"size", "10"}}, "unknown 10"},
                 {JobMessage::coalesced, "a", {{"status", "spooling"}}, "active 10"},
                 {JobMessage::coalesced, "a", {{"status", "ripping"}, {"size", "10"}}, no_report},
                 {JobMessage::coalesced, "a", {{"size", "-4"}, {"status", "archived"}}, "archived -4"},
                 {JobMessage::coalesced, "a", {{"size"}, {"size", "none"}, {"size", "9223372036854775808"}}, no_report},
                 {JobMessage::coalesced, "a", {{"status"}}, "unknown -4"},
                 {JobMessage::coalesced, "", {{"size", "1"}}, no_report},
                 {JobMessage::new_job, "b", {{"status", "printing"}}, "unknown -4"},
                 {JobMessage::deleted, "b", {}, "unknown -4"},
                 {JobMessage::deleted, "b", {}, no_report},
                 {JobMessage::new_job, "c", {}, no_report},
                 {JobMessage::deleted, "c", {}, no_report},
                 {JobMessage::deleted, "a", {{"title", "not in the filter"}}, ""},
                 {JobMessage::new_job, "d", {{"size", most}}, unknown_most.c_str()},
                 {JobMessage::new_job, "e", {{"size", most}}, "unknown -2"},
                 {JobMessage::deleted, "d", {}, unknown_most.c_str()}};
    for (const auto &step : steps) {
        ASSERT_TRUE(server.jobs.push({step.code, job_data(step.id, step.attributes)}));
        if (step.report) expected.push_back(step.report);
    }
    // The last step brings a report, so an unwanted one from an earlier step would stand before it
    // and break the comparison.
    EXPECT_EQ(reports.wait_for(expected.size()), expected);
}

TEST_F(Storage, TheTotalsFollowTheServersJobs)
{
    add("done spooling", "100");
    add("done spooling", "20");
    subscribe();
    reports.wait_for(1);
    add("spooling", "3");
    server.jobs.merge("job.1", {{"status", "done printing"}, {"size", "400"}});
    // A title counts for no total, so this change brings no report. The four expected ones belong
    // to the first list, the added job, the merge that moves 100 held to 400 completed, and the
    // removal of the 20.
    server.jobs.set("job.3", "title", "Menu");
    server.jobs.remove("job.2");
    EXPECT_THAT(reports.wait_for(4),
                ElementsAre("held 120", "active 3, held 120", "completed 400, active 3, held 20", "completed 400, active 3"));
}

TEST_F(Storage, TheListFillsTheProgressUpTo98)
{
    for (int i = 0; i < 5; ++i) add("archived", "1");
    // The count promises 4 jobs while 5 are listed. Each job is worth 98 / 4 = 24.5 percent, and
    // the fifth must not push the progress past 98.
    server.bend("JOBM_getNumJobs", {.answer = Answer::with({printserver::Value::of(0), printserver::Value::of(4)}), .times = 1});
    EXPECT_THAT(percents(), ElementsAre(24.5, 49, 73.5, 98, 99, 100));
}

TEST_F(Storage, WithoutACountOnlyTheProgressIsMissing)
{
    add("archived", "1");
    server.bend("JOBM_getNumJobs", {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 1});
    EXPECT_THAT(percents(), ElementsAre(99, 100));
    EXPECT_THAT(reports.all(), ElementsAre("archived 1"));
}

TEST_F(Storage, ACancelDuringTheListStillBringsItsReport)
{
    add("archived", "1");
    server.bend("JOBM_getJobListWithAttributes", {.hold = true});
    subscribe();
    // The cancel has to meet a list call that is already under way. NB_cancel must return while
    // that call is still held, since the release comes after it.
    ASSERT_TRUE(server.wait_for("JOBM_getJobListWithAttributes"));
    EXPECT_EQ(NB_cancel(ticket), TESSARY_RESULT_OK);
    server.release("JOBM_getJobListWithAttributes");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(reports.all(), ElementsAre("archived 1"));
}

TEST_F(Storage, ItEndsWithWhatKeepsItFromFollowingTheJobs)
{
    // Limited to one time, so that the second subscription below gets its session. Without a
    // ticket, the call itself returns how the subscription ended.
    server.bend("JOBM_openSession", {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 1});
    EXPECT_EQ(SERVER_getStorageInfoEventsEx(handle, reports.take, &reports, nullptr), TESSARY_RESULT_BUSY);
    EXPECT_THAT(reports.all(), ElementsAre());

    // The job subscription has started by then, and ends over it.
    const auto without_memory = [](TessaryStorageInfoEvent *, void *) { throw std::bad_alloc(); };
    // An exception from the callback must come back as a result and not escape through the
    // library's call.
    EXPECT_EQ(SERVER_getStorageInfoEventsEx(handle, without_memory, nullptr, nullptr), TESSARY_RESULT_SYSTEM_ERROR);
}

} // namespace
