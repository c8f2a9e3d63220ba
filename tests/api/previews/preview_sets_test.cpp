// Making, reusing and retrieving sets of previews.
#include "comes_true.h"
#include "failing_allocation.h"
#include "preview_stage.h"
#include "protocol.h"

using namespace std::string_literals;

namespace {

const std::string first_tag = "preview-15180:000000"; // the server's clock stands still
const std::string second_tag = "preview-15180:000001";
const std::string page_request = "JOBM_getPreviewFilename2";
const Attributes gray{{"OvColorMode", "Gray"}};
const Texts gray_pages{"page 1 in Gray", "page 2 in Gray", "page 3 in Gray"};
constexpr int rip = TESSARY_JOBACTION_RIP, stop = TESSARY_JOBACTION_CANCEL_PROCESSING, deletion = TESSARY_JOBACTION_DELETE;

// A generation in the background.
struct Generating : PreviewStage {
    using PreviewStage::PreviewStage;

    void start()
    {
        ASSERT_EQ(JOBM_generatePagePreviews(session, id.c_str(), 400, TESSARY_IMAGE_FORMAT_PNG, nullptr, &tag, ticket), 0);
    }
    void start_rip(Ending ending)
    {
        server.previews.end_rips(ending);
        start();
        ASSERT_TRUE(server.wait_for("JOBM_performAction"));
    }
    void expect_failure(TessaryResult result)
    {
        EXPECT_EQ(ticket.result(), result);
        EXPECT_EQ(tag, nullptr);
        EXPECT_EQ(sets(), Attributes());
    }

    char *tag = nullptr;
    WatchedTicket ticket;
};

TEST(PreviewSets, ASetIsMadeOnADuplicateAndRecordedWithTheJob)
{
    for (const ConnectionOptions &options :
         {ConnectionOptions{}, {.encrypted = true, .copied_inputs = true, .dedicated_thread = true}}) {
        PreviewStage stage(options);
        stage.set({{"OvScale", "50"}});
        const Attributes settings{{"OvColorMode", "Gray"}, {".note", "mine"}};
        ASSERT_EQ(stage.generate(settings), first_tag);
        int32 rotation = 0;
        EXPECT_EQ(stage.images(first_tag, &rotation), gray_pages);
        EXPECT_EQ(rotation, 90);

        Attributes set = *stage.sets()[first_tag].nested;
        set["images"].nested.reset();
        EXPECT_EQ(set, (Attributes{{"size", "400"},
                                   {"format", "6"},
                                   {"rotation", "90"},
                                   {"images", "3"},
                                   {"settings", "", settings},
                                   {"properties", "", Attributes{{"OvScale", "50"}}}}));
        EXPECT_EQ(stage.server.jobs.value(stage.id, "OvColorMode"), std::nullopt);
        EXPECT_THAT(stage.actions(), ElementsAre(rip, deletion));
        EXPECT_THAT(stage.server.jobs.ids(), ElementsAre(stage.id));
        stage.session.close();
        EXPECT_EQ(stage.left_behind(), "");
    }
}

TEST(PreviewSets, EachPageIsReported)
{
    Generating stage;
    stage.set({{"num pages", "4"}});
    stage.start_rip(Ending::late);
    stage.ticket.watch();
    ASSERT_TRUE(comes_true([&] { return stage.server.previews.finish_rips(), !stage.server.log(page_request).empty(); }));
    EXPECT_EQ(stage.ticket.result(), 0);
    stage.ticket.percents.resize(4);
    EXPECT_THAT(stage.ticket.percents, ElementsAre(24.75F, 49.5F, 74.25F, 99));
    tessary_free(stage.tag);
}

TEST_F(PreviewTest, ASetIsReusedWhileSizeAndTheKeysOfTheRipAgree)
{
    ASSERT_EQ(generate(gray), first_tag);
    set({{"title", "Menu"}});
    EXPECT_EQ(generate({{"OvColorMode", "CMYK"}, {"OvColorMode", "Gray"}, {"OvScale", "100"}, {"copies", "2"}}), first_tag);
    set(gray);
    EXPECT_EQ(generate(), first_tag);
    EXPECT_THAT(actions(), ElementsAre(rip, deletion));

    EXPECT_EQ(generate({}, 200), second_tag);
    EXPECT_EQ(generate({{"OvColorMode"}}), "preview-15180:000002");
    set({{"OvScale", "50"}});
    EXPECT_EQ(generate(), "preview-15180:000003");
    EXPECT_EQ(images(first_tag), gray_pages);
    EXPECT_THAT(images("preview-15180:000002"), testing::Contains("page 1 in CMYK"));
}

TEST(PreviewSets, NothingIsReusedOnAGuess)
{
    const std::tuple<const char *, Answer, bool> cases[] = {
        {"ATTR_openSession", Answer::result(-11), false},
        {"ATTR_getAttributeKeys", Answer::result(-11), false},
        {"ATTR_getAttributeKeys", Answer::only(0), false},
        {"ATTR_getAttributeKeys", Answer::result(0), false},
        {"ATTR_getAttributeKeys", Answer::result(TESSARY_RESULT_NO_SUCH_SCOPE), true}};
    for (const auto &[call, answer, reused] : cases) {
        PreviewStage stage;
        stage.generate({{"OvScale", "50"}});
        stage.set(gray);
        stage.server.bend(call, {.answer = answer});
        const std::string tag = stage.generate();
        EXPECT_EQ(tag, reused ? first_tag : second_tag) << call;

        // Nor does a set that was made without the keys pass for another.
        stage.server.straighten(call);
        EXPECT_NE(stage.generate({{"OvColorMode", "CMYK"}}), tag);
    }
}

TEST_F(PreviewTest, AnImageThatIsNotReadyIsAskedForFiveTimes)
{
    server.bend(page_request, {.answer = Answer::result(TESSARY_RESULT_ITEM_NOT_FOUND), .after = 1, .times = 6});
    EXPECT_THAT(images(generate(gray)), ElementsAre(gray_pages[0], "none", gray_pages[2]));
    EXPECT_THAT(arguments(page_request, 7), ElementsAre(1, 2, 2, 2, 2, 2, 3, 3));
}

TEST_F(PreviewTest, AFailedSaveLeavesNoPathWhateverItBrings)
{
    server.bend("JOBM_saveTempfile", {.answer = Answer::with({Value::of(-11), Value::of("/stray"s)}), .after = 2});
    EXPECT_THAT(images(generate(gray)), ElementsAre(gray_pages[0], gray_pages[1], "none"));
}

TEST(PreviewSets, AnAnswerThatCannotBeUsedEndsTheGeneration)
{
    const auto giving = [](Value output) { return Answer::with({Value::of(0), std::move(output)}); };
    const std::tuple<std::string, Answer, const char *> cases[] = {
        {"JOBM_getJobAttributes", Answer::result(0), "-10 NULL"},
        {"JOBM_duplicateInvisible", Answer::result(0), "-10 NULL"},
        {"JOBM_duplicateInvisible", giving(Value::of("job.1"s)), "-10 NULL"},
        {"JOBM_getNumPages", Answer::result(0), "-10 NULL"},
        {"JOBM_getNumPages", giving(Value::of(-1)), "-10 NULL"},
        {"JOBM_getNumPages", giving(Value::of(INT32_MAX)), "-11 NULL"},
        {page_request, Answer::result(0), "-10 NULL"},
        {page_request, Answer::with({Value::of(0), Value::none(), Value::of("/no rotation"s)}), "-10 NULL"},
        {"JOBM_setJobAttributes", Answer::result(-3), "-3 NULL"},
        {"JOBM_saveTempfile", Answer::result(-102), "-102 NULL"}};
    for (const auto &[call, answer, outcome] : cases) {
        PreviewStage stage;
        stage.server.bend(call, {.answer = answer});
        EXPECT_EQ(stage.generate(), outcome) << call;
        EXPECT_THAT(stage.server.jobs.ids(), ElementsAre(stage.id)) << call;
    }
}

TEST_F(PreviewTest, ASetWithoutPagesIsRecordedButNotFound)
{
    set({{"num pages", "0"}});
    ASSERT_EQ(generate(), first_tag);
    EXPECT_EQ((*sets()[first_tag].nested)["images"], (printserver::Attribute{"images", "0"}));
    EXPECT_THAT(images(first_tag), ElementsAre("-15"));
}

TEST_F(PreviewTest, PagesAreRetrievedByTheirKeys)
{
    for (const char *name : {"/1", "/3"}) server.files.write(name, name);
    const Attributes pages{{"page_3", "/3"}, {"page_4", "/4"}, {"page_1", "/1"}};
    const auto set_of = [&](const char *count) {
        return printserver::Attribute{count, std::nullopt, Attributes{{"images", count, pages}}};
    };
    set({{"pagePreviews", std::nullopt, Attributes{set_of("3"), set_of("4"), set_of("many")}}});
    int32 rotation = 7;
    EXPECT_THAT(images("3", &rotation), ElementsAre("/1", "none", "/3"));
    EXPECT_EQ(rotation, 7);
    for (const char *tag : {"4", "many", "unknown"}) EXPECT_THAT(images(tag), ElementsAre("-15")) << tag;
    EXPECT_EQ(JOBM_retrievePagePreviews(session, id.c_str(), "3", nullptr, &rotation, nullptr, nullptr),
              TESSARY_RESULT_BAD_PARAM);
    server.bend("JOBM_getJobAttributes", {.answer = Answer::only(0)});
    EXPECT_THAT(images("3"), ElementsAre("-10"));
}

TEST(PreviewSets, WhicheverRequestFailsThereIsASoundSetOrNoneAndNoDuplicate)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        PreviewJob job(round);
        job.set({{"num pages", "2"}, {"OvPixelHeightOutputAttr", "9000"}, {"OvPixelWidthOutputAttr", "9000"}});
        const std::string in_colour = job.generate({}, 1000);
        round.server.forget();
        const AttributeList settings(gray);
        char *given = nullptr;
        const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
            return JOBM_generatePagePreviews_auto(job.session, job.id.c_str(), 1000, TESSARY_IMAGE_FORMAT_PNG, settings, &given,
                                                  ticket);
        });
        const std::string tag = taken(given);
        EXPECT_NE(tag, in_colour);
        if (round.fault == Fault::gone) { // a request that isn't repeated may fail before the cancel comes
            EXPECT_THAT(result, testing::AnyOf(TESSARY_RESULT_CANCELED, TESSARY_RESULT_CONNECTION_FAILED));
        }
        if (round.is_among(cuts) && result != 0) {
            EXPECT_EQ(result, TESSARY_RESULT_CONNECTION_FAILED);
        }

        // A write that isn't answered may have recorded the set all the same.
        Attributes sets = job.sets();
        sets.erase(in_colour);
        const bool is_recorded = !sets.entries.empty();
        const bool may_be_recorded = round.failed == "JOBM_setJobAttributes" && round.fault != Fault::refusal;
        EXPECT_TRUE(is_recorded == (result == 0) || (is_recorded && may_be_recorded));
        if (is_recorded) {
            EXPECT_EQ(tag, result == 0 ? sets.entries[0].key : "NULL");
            Attributes &set = *sets.entries[0].nested;
            Texts images;
            for (const auto &page : set["images"].nested->entries)
                if (page.value) images.push_back(round.server.files.read(*page.value));
            EXPECT_THAT(images, testing::IsSubsetOf(gray_pages));
            // A refusal may cost the resolution or one page. Without the keys of the RIP, all of the job's are "properties".
            if (round.fault == Fault::refusal)
                EXPECT_GE(images.size(), round.failed == page_request || round.failed == "JOBM_saveTempfile" ? 1U : 2U);
            else
                round.expect_whole_work(TESSARY_RESULT_OK,
                                        std::tuple(images, set["rotation"], set["settings"], job.size_codes().back()));
        }
        EXPECT_LE(round.server.log("JOBM_duplicateInvisible").size(), 1U);

        // Nobody has learnt its ID; the deletion is refused or has no session or server; or the RIP's connection has taken over
        // 1.5 seconds to come back.
        const bool may_stay = round.failed == "JOBM_duplicateInvisible" ||
                              (round.fault == Fault::refusal && round.failed == "JOBM_performAction" && result == 0) ||
                              round.is_among(restarts + Faults{Fault::gone}) ||
                              (result == TESSARY_RESULT_CONNECTION_FAILED && round.server.log("JOBM_getNumPages").empty());
        EXPECT_LE(round.server.previews.duplicates().size(), may_stay ? 1U : 0U);
    });
}

// The first is held up before it has chosen its tag, or before it has recorded its set. The other runs from start to end
// meanwhile.
TEST(PreviewSets, GenerationsThatOverlapGetDifferentTags)
{
    for (const auto &[held, after, tag_of_held, other_tag] : {std::tuple("JOBM_getNumPages", 0, second_tag, first_tag),
                                                              std::tuple("JOBM_setJobAttributes", 1, first_tag, second_tag)}) {
        Generating stage;
        stage.server.bend(held, {.hold = true, .after = after, .times = 1});
        stage.start();
        ASSERT_TRUE(stage.server.wait_for(held, after + 1));
        EXPECT_EQ(stage.generate(gray), other_tag);
        stage.server.release(held);
        EXPECT_EQ(stage.ticket.result(), 0);
        EXPECT_EQ(taken(stage.tag), tag_of_held);
        EXPECT_EQ(stage.images(other_tag), gray_pages);
    }
}

TEST(InvisibleRip, OnlyTheDuplicatesOwnEventEndsTheWait)
{
    Generating stage;
    stage.start_rip(Ending::never);
    const auto end = [&](const std::string *job, int result) {
        stage.server.push(stage.server.previews.invisible_rip_message, 0, result, 0, job);
    };
    end(nullptr, 0);
    end(&stage.id, 0);
    end(&stage.server.previews.duplicates().at(0), TESSARY_RESULT_DISK_FULL);
    stage.expect_failure(TESSARY_RESULT_DISK_FULL);
    EXPECT_THAT(stage.actions(), ElementsAre(rip, deletion));
}

TEST(InvisibleRip, ItIsNotAskedForUnlessItsEndWouldBeHeard)
{
    PreviewStage stage;
    stage.server.bend(std::string(zorpcore::protocol::interest_call), {.answer = Answer::only(-11)});
    EXPECT_THAT(stage.generate(), testing::EndsWith(" NULL"));
    EXPECT_THAT(stage.actions(), ElementsAre(deletion));
}

TEST(InvisibleRip, ACancelStopsItAlsoWhenTheServerNeverSaysSo)
{
    for (const Ending ending : {Ending::late, Ending::never}) {
        Generating stage({.timeout = 3});
        stage.start_rip(ending);
        stage.ticket.cancel();
        stage.expect_failure(TESSARY_RESULT_CANCELED);
        EXPECT_THAT(stage.actions(), ElementsAre(rip, stop, deletion));
    }
}

TEST(InvisibleRip, TheWaitEndsWithItsConnection)
{
    for (const bool automatic : {false, true}) {
        Generating stage({.automatic = automatic});
        stage.start_rip(Ending::never);
        stage.server.cut_connections();
        stage.expect_failure(TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(stage.server.log("JOBM_duplicateInvisible").size(), 1U);
    }
}

TEST(InvisibleRip, AfterACancelTheDeletionOutlastsAnOutage)
{
    Generating stage({.automatic = true});
    stage.start_rip(Ending::never);
    NB_cancel(stage.ticket);
    ASSERT_TRUE(stage.server.wait_for("JOBM_performAction", 2));
    stage.server.stop();
    EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(stage.ticket, nullptr, 4), TESSARY_RESULT_TIMEOUT); // beyond the usual grace
    stage.server.start();
    stage.expect_failure(TESSARY_RESULT_CANCELED);
    EXPECT_THAT(stage.server.previews.duplicates(), IsEmpty());
}

TEST(PreviewSets, ACancelTakesEffectAtTheNextPageOrAfterTheLast)
{
    for (const int page : {1, 3}) {
        Generating stage;
        stage.server.bend(page_request, {.hold = true, .after = page - 1});
        stage.start();
        ASSERT_TRUE(stage.server.wait_for(page_request, page));
        NB_cancel(stage.ticket);
        stage.server.release(page_request);
        stage.expect_failure(TESSARY_RESULT_CANCELED);
        EXPECT_EQ(std::ssize(stage.server.log(page_request)), page);
        EXPECT_THAT(stage.server.previews.duplicates(), IsEmpty());
    }
}

TEST(PreviewSets, ACancelledCallGivesNoTagThoughItHasOne)
{
    Generating stage;
    ASSERT_EQ(stage.generate(), first_tag);
    stage.server.forget();
    stage.server.bend("JOBM_getJobAttributes", {.hold = true});
    stage.start();
    ASSERT_TRUE(stage.server.wait_for("JOBM_getJobAttributes"));
    NB_cancel(stage.ticket);
    stage.server.release("JOBM_getJobAttributes");
    EXPECT_EQ(stage.ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(taken(stage.tag), "NULL");
}

TEST_F(PreviewTest, ALackOfMemoryIsAGeneralFailureAndLeavesNoDuplicate)
{
    for (int allocation = 1;; ++allocation) {
        char *tag = nullptr;
        failing_allocation = allocation;
        const TessaryResult result =
            JOBM_generatePagePreviews_auto(session, id.c_str(), 400, TESSARY_IMAGE_FORMAT_PNG, nullptr, &tag, nullptr);
        const bool lacked = std::exchange(failing_allocation, 0) == 0;
        ASSERT_EQ(std::to_string(result) + ' ' + taken(tag), lacked ? "-11 NULL" : "0 " + first_tag) << allocation;
        ASSERT_THAT(server.previews.duplicates(), IsEmpty()) << allocation;
        if (!lacked) break;
    }
}

} // namespace
