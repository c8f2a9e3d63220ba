// What is left when a step of making, changing or dissolving a container fails.
#include <sys/resource.h>

#include "container_stage.h"
#include "failing_allocation.h"

namespace {

using Failures = ContainerTest;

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

TEST(Cuts, LeaveAtMostOneNewJobAndNoSuccessWithUnmarkedChildren)
{
    for (const auto create : {&Workbench::new_container, &Workbench::new_batch})
        for (const ConnectionOptions &options : {lost_for_good, coming_back})
            sweep({Fault::cut_after_work}, options, [create](Round &round) {
                Workbench bench(round);
                const TessaryResult result = round.disturb([&] { return (bench.*create)({"A"}); });
                EXPECT_THAT(result, testing::AnyOf(TESSARY_RESULT_OK, TESSARY_RESULT_CONNECTION_FAILED));
                EXPECT_LE(round.server.jobs.ids().size(), 5U);
                if (result == TESSARY_RESULT_OK) {
                    EXPECT_THAT(bench.marked(), ElementsAre("A"));
                }
                if (bench.id == "NULL") {
                    EXPECT_EQ(bench.value("A", "inContainer"), "none");
                }
            });
}

TEST(Cuts, LetNoUpdateSucceedWithUnmarkedChildren)
{
    for (const ConnectionOptions &options : {lost_for_good, coming_back})
        sweep(cuts, options, [](Round &round) {
            Workbench bench(round);
            bench.given("batch", {"A", "B"});
            if (round.disturb([&] { return bench.update_batch({"B", "C"}); }) == TESSARY_RESULT_OK) {
                EXPECT_THAT(bench.marked(), ElementsAre("B", "C"));
            }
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
