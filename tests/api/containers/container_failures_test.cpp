// What is left when a step of making, changing or dissolving a container fails.
#include <numeric>

#include <sys/resource.h>

#include <zorp10/init.h>

#include "comes_true.h"
#include "container_stage.h"
#include "failing_allocation.h"

namespace {

using Failures = ContainerTest;

// A new source without its new children would be worse than the old one.
TEST_F(Failures, ACancelledUpdateSendsNoSourceToASilentServer)
{
    given("original", {"A", "B"});
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("JOBM_getJobAttribute", {.silent = true, .times = 1}); // that of its type, whose failure doesn't count
    TextArray children{"C"};
    Ticket ticket;
    ASSERT_EQ(JOBM_updateContainerJob(session, children, children, 1, "/jobfile", "X", ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getJobAttribute"));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(server.log("JOBM_updateSourceData"), IsEmpty());
    EXPECT_EQ(listed("X"), "AB");
}

TEST_F(Failures, MissingTextsAreRefusedBeforeAnythingIsSent)
{
    given("batch", {"A"});
    TextArray whole{"A", "B"};
    char *gap[] = {whole[0], nullptr};
    char *made = nullptr;
    for (char **const bad : {gap + 0, static_cast<char **>(nullptr)}) {
        const TessaryResult results[] = {JOBM_assembleContainerJob(session, bad, whole, 2, "", "", "/jobfile", &made, nullptr),
                                         JOBM_assembleContainerJob(session, whole, bad, 2, "", "", "/jobfile", &made, nullptr),
                                         JOBM_newContainerJob(session, bad, 2, "", "", "", &made, nullptr),
                                         JOBM_createBatchListContainerJob(session, bad, 2, "", "", &made, nullptr),
                                         JOBM_updateContainerJob(session, whole, bad, 2, nullptr, "X", nullptr),
                                         JOBM_updateBatchListContainerJob(session, bad, 2, "X", nullptr),
                                         JOBM_lockContainerGroup(session, bad, 2, nullptr, nullptr),
                                         JOBM_unlockContainerGroup(session, bad, 2, nullptr)};
        EXPECT_THAT(results, testing::Each(TESSARY_RESULT_BAD_PARAM));
    }
    EXPECT_EQ(assemble({"A"}, TESSARY_CJTYPE_BATCH_LIST, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_createBatchListContainerJob(session, whole, -1, "", "", &made, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_createBatchListContainerJob(session, whole, 2, "", "", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_newContainerJob(session, whole, 2, "", "", "", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_newContainerJob(session, whole, -1, "", "", "", &made, nullptr), -88);
    EXPECT_THAT(server.log(), IsEmpty());
}

Bend giving(const std::string &text) { return answering(0, text); }

TEST_F(Failures, AJobThatCanBeNoContainerIsDiscarded)
{
    const std::tuple<const char *, Bend, TessaryResult> cases[] = {
        {"DL_openSession", answering(refused), refused},
        {"DL_getJobID", answering(refused), refused},
        {"DL_getJobID", answering(0), TESSARY_RESULT_PROTOCOL_ERROR},
        {"DL_getJobID", giving(std::string(64, 'A')), TESSARY_RESULT_PROTOCOL_ERROR},
        {"JOBM_setJobAttributes", answering(refused), refused}};
    for (const auto &[call, bend, result] : cases) {
        SCOPED_TRACE(call);
        server.bend(call, bend);
        EXPECT_EQ(assemble({"A"}), result);
        EXPECT_EQ(id, "NULL");
        EXPECT_THAT(server.jobs.ids(), ElementsAre("A", "B", "C", "D"));
        server.straighten(call);
    }
    EXPECT_THAT(writes(), IsEmpty());
}

TEST_F(Failures, DataThatDidNotArriveMarksNoChild)
{
    EXPECT_EQ(assemble({"A"}, TESSARY_CJTYPE_MERGE_DOC, "/missing"), TESSARY_RESULT_FILE_NOT_FOUND);
    server.bend("DL_writeRemoteFile", answering(refused)); // of which the close knows nothing
    EXPECT_EQ(assemble({"A"}), refused);
    EXPECT_EQ(id, "NULL");
    EXPECT_EQ(server.log("DL_closeSession").size(), 2U);
    EXPECT_THAT(writes(), IsEmpty());

    const Texts jobs = server.jobs.ids();
    server.bend("DL_writeRemoteFile", answering(TESSARY_RESULT_TIMEOUT));
    EXPECT_EQ(assemble({"A"}), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(server.jobs.ids(), jobs);
}

TEST_F(Failures, OnlyAsManyChildrenAsTagsAndNeverMore)
{
    const auto with_tags = [this](int32 count, Value tags) {
        server.bend("JOBM_createContainerJobFile",
                    {.answer = Answer::with({Value::of(0), Value::of("/jobfile"), Value::of(count), std::move(tags)})});
        return new_container({"A", "B"});
    };
    EXPECT_EQ(with_tags(3, printserver::column(Texts{"a", "b", "c"})), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(with_tags(2, Value::none()), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(with_tags(2, Value::array({Value::of("a"), Value::none()})), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_THAT(server.log("DL_openSession"), IsEmpty());
    EXPECT_EQ(with_tags(1, printserver::column(Texts{"a"})), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("a=A"));
}

TEST_F(Failures, ChildrenKeepWhatTheContainerDidNotGet)
{
    server.jobs.merge("A", {{"staple", "left"}, {"toner saving", "yes"}});
    server.bend("JOBM_setJobAttributes", {.answer = Answer::result(refused), .times = 1});
    EXPECT_EQ(assemble({"A"}), TESSARY_RESULT_OK);
    EXPECT_EQ(value("A", "staple"), "left");

    given("", {});
    server.bend("JOBM_setJobAttributes", {.answer = Answer::result(refused), .after = 1, .times = 1});
    EXPECT_EQ(update({"A"}), refused);
    EXPECT_EQ(value("A", "staple"), "left");
    EXPECT_EQ(value("X", "toner saving"), "yes");
    EXPECT_THAT(marked(), ElementsAre("A"));
}

TEST_F(Failures, AnUnansweredWriteOnAChildEndsTheOperation)
{
    server.bend("JOBM_setJobAttribute", {.answer = Answer::result(TESSARY_RESULT_TIMEOUT), .after = 1, .times = 1});
    EXPECT_EQ(new_batch({"A", "B", "C"}), TESSARY_RESULT_TIMEOUT);
    EXPECT_THAT(marked(), ElementsAre("A"));
    EXPECT_THAT(writes(), ElementsAre("A inContainer", "B inContainer"));
}

TEST_F(Failures, AnUpdateKeepsTheTypeAndTheValuesThatItCannotRead)
{
    given("merge", {"A"});
    for (const TessaryResult without_value : {refused, TESSARY_RESULT_OK}) {
        server.bend("JOBM_getJobAttribute", answering(without_value));
        EXPECT_EQ(update({"B"}), TESSARY_RESULT_OK);
        EXPECT_EQ(value("X", "containerJob"), "merge");
    }

    server.jobs.merge("X", {{"containerJob", ""}, {"toner saving", "the container's"}});
    for (const auto &[child, answer, kept] :
         {std::tuple{"C", refused, "none"}, {"D", TESSARY_RESULT_KEY_NOT_FOUND, "the container's"}}) {
        // After the type, the container's three and one of the child's.
        server.bend("JOBM_getJobAttribute", {.answer = Answer::result(answer), .after = 5, .times = 1});
        EXPECT_EQ(update({child}), TESSARY_RESULT_OK);
        EXPECT_EQ(value(child, "toner saving"), kept);
    }
}

TEST_F(Failures, AnUpdateThatCannotWriteLeavesTheOldChildren)
{
    given("batch", {"A", "B"});
    const std::tuple<const char *, Bend, TessaryResult> cases[] = {
        {"FT_openSession", answering(refused), refused},
        {"JOBM_getSourceFilename", answering(0), TESSARY_RESULT_PROTOCOL_ERROR},
        {"JOBM_getSourceFilename", giving(std::string(512, 'a')), TESSARY_RESULT_PROTOCOL_ERROR},
        {"FT_getFileLength", answering(0), TESSARY_RESULT_PROTOCOL_ERROR},
        {"FT_getFileLength", answering(refused), refused},
        {"JOBM_setJobAttribute", {.answer = Answer::result(refused), .times = 1}, refused},
        {"JOBM_setJobAttributes", {.answer = Answer::result(refused), .times = 1}, refused}};
    for (const auto &[call, bend, result] : cases) {
        SCOPED_TRACE(call);
        server.bend(call, bend);
        EXPECT_EQ(update_batch({"C"}), result);
        EXPECT_THAT(contents(), ElementsAre("0=A", "1=B"));
        EXPECT_THAT(marked(), ElementsAre("A", "B"));
        EXPECT_EQ(source().empty(), !std::string_view(call).starts_with("JOBM_set"));
        server.straighten(call);
    }
}

TEST_F(Failures, TheOldSourceIsCoveredInPiecesHoweverLongItIsSaidToBe)
{
    given("batch", {"A"});
    const auto update_from = [&](int32 length) {
        server.bend("FT_getFileLength", {.answer = Answer::with({Value::of(0), Value::of(length)})});
        return update_batch({"B"});
    };
    const std::string text = "#RUNLIST\n0000\n";
    ASSERT_EQ(update_from(300'000), TESSARY_RESULT_OK);
    EXPECT_TRUE(source() == text + std::string(300'000 - text.size() - 1, '#') + '\n');

    const auto peak_kilobytes = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const auto before = peak_kilobytes();
    server.bend("FT_write", answering(refused));
    EXPECT_EQ(update_from(INT32_MAX), refused);
    EXPECT_LT(peak_kilobytes() - before, 500'000);
}

TEST_F(Failures, ARemovalGoesOnAndTellsTheLastOne)
{
    given("", {"A", "B", "C"});
    server.jobs.remove("B");
    server.bend("JOBM_setJobAttribute", {.answer = Answer::result(refused), .times = 1});
    EXPECT_EQ(JOBM_removeContainer(session, "X", true, nullptr), TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_THAT(server.jobs.ids(), ElementsAre("A", "C", "D"));
    EXPECT_THAT(marked(), IsEmpty());
    EXPECT_EQ(JOBM_removeContainer(session, "X", true, nullptr), TESSARY_RESULT_ACTION_NOT_SUPPORTED);
}

TEST_F(Failures, ARemovalDeletesNothingAfterAStepOfWhichNothingIsKnown)
{
    given("", {"A", "B", "C"});
    server.jobs.remove("B");
    server.bend("JOBM_setJobAttribute", {.answer = Answer::result(TESSARY_RESULT_TIMEOUT), .times = 1});
    EXPECT_EQ(JOBM_removeContainer(session, "X", true, nullptr), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(listed("X"), "ABC");
    EXPECT_THAT(marked(), IsEmpty());
}

TEST_F(Failures, ARemovalWaitsForASilentServerOnlyTwice)
{
    given("", {"A", "B", "C"});
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("JOBM_setJobAttribute", {.silent = true});
    EXPECT_EQ(JOBM_removeContainer(session, "X", true, nullptr), TESSARY_RESULT_TIMEOUT);
    EXPECT_TRUE(server.wait_for("JOBM_setJobAttribute", 4));
    EXPECT_EQ(awaited_calls(server, "JOBM_setJobAttribute"), 2);
}

TEST_F(Failures, ALackOfMemoryLeavesNoHalfContainer)
{
    server.jobs.set("A", "staple", "left");
    for (int allocation = 1; allocation < 500; ++allocation) {
        failing_allocation = allocation;
        const TessaryResult result = assemble({"A", "B"});
        if (std::exchange(failing_allocation, 0) > 0) return;
        if (result == TESSARY_RESULT_OK) server.jobs.remove(id);
        EXPECT_THAT(server.jobs.ids(), ElementsAre("A", "B", "C", "D")) << allocation;
    }
    FAIL() << "it never had enough";
}

const ConnectionOptions lost_for_good{};
const ConnectionOptions coming_back{.automatic = true};

// On purpose, a refusal of a setting, of a write on a child or of the raster's removal leaves just that out.
void expect_whole_work(Round &round, TessaryResult result, const Workbench &bench)
{
    if (round.fault != Fault::refusal) round.expect_whole_work(result, bench.state());
}

TEST(Sweeps, ANewContainerIsWholeOrToldToHaveFailed)
{
    for (const bool is_batch : {false, true})
        sweep(all_faults, coming_back, [=](Round &round) {
            Workbench bench(round);
            round.server.jobs.merge("A", {{"staple", "left"}, {"collate", "by A"}});
            round.server.jobs.merge("B", {{"staple", "right"}});
            TextArray children{"A", "B"};
            const TessaryResult result = bench.create([&](char **made) {
                return round.run([&](TessaryNBTicket *ticket) {
                    return is_batch ? JOBM_createBatchListContainerJob(bench.session, children, 2, "Book", "ann", made, ticket)
                                    : JOBM_newContainerJob(bench.session, children, 2, "<JDF/>", "Book", "ann", made, ticket);
                });
            });
            expect_whole_work(round, result, bench);
            EXPECT_LE(round.server.jobs.ids().size(), 5U);
            if (bench.id == "NULL") {
                EXPECT_EQ(bench.value("A", "inContainer") + " " + bench.value("A", "staple"), "none left");
            } else if (round.fault != Fault::refusal) {
                EXPECT_EQ(bench.value(is_batch ? "A" : bench.id, "staple"), "left");
            }
        });
}

struct Update {
    const char *name;
    const char *type;
    Texts before;
    Texts after;
    const char *source = nullptr;
};

class UpdateSweep : public testing::TestWithParam<Update> {};
INSTANTIATE_TEST_SUITE_P(Of, UpdateSweep,
                         testing::Values(Update{"Original", "", {"A"}, {"B"}}, Update{"FirstChildren", "", {}, {"B"}},
                                         Update{"BatchList", "batch", {"A", "B"}, {"B", "C"}, "another run list"},
                                         Update{"MergedDocument", "merge", {"A"}, {"B"}, "/jobfile"},
                                         Update{"NoChildren", "batch", {"A"}, {}}),
                         [](const auto &one) { return one.param.name; });

TEST_P(UpdateSweep, LeavesTheOldChildrenOrTheNew)
{
    const Update &update = GetParam();
    const auto joined = [](const Texts &ids) { return std::accumulate(ids.begin(), ids.end(), std::string()); };
    const std::string old_list = joined(update.before);
    const std::string new_list = update.after.empty() ? "no list" : joined(update.after);

    sweep(all_faults, coming_back, [&](Round &round) {
        Workbench bench(round);
        bench.given(update.type, update.before,
                    {{"collate", "by X"}, {"staple", "left"}, {"toner saving", "by X"}, {"cached preview image", "/old"}});
        round.server.jobs.set("B", "staple", "right");
        if (round.fault == Fault::gone) INIT_setTimeout(round.handle, 2, nullptr); // its patience outlasts a cancel
        TextArray children(update.after);
        const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
            return JOBM_updateContainerJob(bench.session, children, children, children.count(), update.source, "X", ticket);
        });
        expect_whole_work(round, result, bench);

        if (round.fault == Fault::gone) return; // nothing can be put back
        if (round.is_among(cuts)) {
            EXPECT_EQ(result, TESSARY_RESULT_OK);
        }
        EXPECT_THAT(bench.listed("X"), testing::AnyOf(old_list, new_list));
        if (bench.listed("X") == old_list) {
            EXPECT_EQ(bench.marked(), update.before);
        }
    });
}

TEST(Sweeps, ARemovalIsWholeOrToldToHaveFailed)
{
    sweep(all_faults, coming_back, [](Round &round) {
        Workbench bench(round);
        bench.given("", {"A", "B"});
        const TessaryResult result =
            round.run([&](TessaryNBTicket *ticket) { return JOBM_removeContainer(bench.session, "X", true, ticket); });
        round.expect_whole_work(result, bench.state());
        EXPECT_EQ(result == TESSARY_RESULT_ACTION_NOT_SUPPORTED,
                  round.fault == Fault::refusal && round.failed == "JOBM_getJobAttributes");
    });
}

// An update of a batch list from A and B to C, on a connection that waits for its server without a limit.
class Outages : public testing::Test, public Stage, public Workbench {
protected:
    Outages() : Stage({.automatic = true, .timeout = 0}), Workbench(static_cast<Stage &>(*this)) { given("batch", {"A", "B"}); }

    void cancel_without_server_at(const char *call)
    {
        server.bend(call, {.hold = true, .times = 1});
        ASSERT_EQ(JOBM_updateBatchListContainerJob(session, children, 1, "X", ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for(call));
        server.stop();
        NB_cancel(ticket);
    }
    bool has_ended() { return nb_running_work(ticket) == ZORPCORE_NO_WORK; }

    TextArray children{"C"};
    Ticket ticket;
};

TEST_F(Outages, ACancelEndsAnUpdateThatHasNotTouchedItsList)
{
    cancel_without_server_at("FT_closeSession"); // whose failure doesn't count
    EXPECT_TRUE(comes_true([&] { return has_ended(); }));
    server.start();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(listed("X"), "AB");
}

TEST_F(Outages, AnUpdateThatHasBegunToClearItsListOutlastsACancel)
{
    cancel_without_server_at("JOBM_setJobAttribute");
    std::this_thread::sleep_for(std::chrono::seconds(4)); // longer than any other call would wait
    EXPECT_FALSE(has_ended());
    server.start();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(listed("X"), "C");
    EXPECT_THAT(marked(), ElementsAre("C"));
}

TEST_F(Outages, TheOldListComesBackAlsoAfterASecondRestart)
{
    server.bend("JOBM_setJobAttribute", {.times = 1, .restarts = true});
    // The first write of the old list goes into the lost session, the second into a fresh one.
    server.bend("JOBM_setJobAttributes", {.answer = Answer::only(0), .after = 1, .times = 1, .restarts = true});
    EXPECT_EQ(update_batch({"C"}), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(server.log("JOBM_openSession").size(), 2U);
    EXPECT_EQ(listed("X"), "AB");
}

TEST(Cuts, ThatLastLetNothingSucceedWithUnmarkedChildren)
{
    for (const bool is_new : {true, false})
        sweep(cuts, lost_for_good, [=](Round &round) {
            Workbench bench(round);
            if (!is_new) bench.given("", {"A"});
            const TessaryResult result = round.disturb([&] { return is_new ? bench.new_container({"B"}) : bench.update({"B"}); });
            EXPECT_THAT(result, testing::AnyOf(TESSARY_RESULT_OK, TESSARY_RESULT_CONNECTION_FAILED));
            round.expect_whole_work(result, bench.state());
        });
}

TEST(Cuts, RepeatNoRemovalThatHasBegunToWrite)
{
    Stage stage(coming_back);
    Workbench bench(stage);
    bench.given("", {"A"});
    stage.server.bend("JOBM_performAction", {.cut = Bend::Cut::before_reply, .times = 1});
    EXPECT_EQ(JOBM_removeContainer(bench.session, "X", true, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(stage.connection.comes_back());
}

} // namespace
