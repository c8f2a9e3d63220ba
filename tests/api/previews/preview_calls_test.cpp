// The first page's preview, the two subscriptions, and the calls that stand alone.
#include "preview_stage.h"

using namespace std::string_literals;

namespace {

std::string first_page(PreviewJob &job, bool prefer_cache)
{
    char *path = nullptr;
    int32 rotation = -1;
    const TessaryResult result = JOBM_previewFirstPage2(job.session, job.id.c_str(), prefer_cache, &path, &rotation, nullptr);
    std::string shown = taken(path);
    if (shown.starts_with("/previews")) shown = job.download(shown);
    return std::to_string(result) + ' ' + shown + ' ' + std::to_string(rotation);
}

TEST_F(PreviewTest, AServerWithTheCallDecidesAboutTheFirstPage)
{
    set({{"cached preview image", "/cached"}, {"cached preview format", "3"}});
    EXPECT_EQ(first_page(*this, true), "0 page 1 in CMYK 90");
    refuse("JOBM_previewFirstPage2", TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(first_page(*this, true), "-15 NULL -1");
    EXPECT_THAT(server.log("JOBM_getJobAttribute"), IsEmpty());
}

TEST_F(PreviewTest, WithoutTheCallTheFirstPageComesFromRasterOrCache)
{
    // Even that answer may bring a path.
    server.bend("JOBM_previewFirstPage2", {.answer = Answer::with({Value::of(-100), Value::of(7), Value::of("/stray"s)})});
    const struct {
        const char *raster, *format;
        bool prefer_cache;
        const char *outcome;
    } cases[] = {{"yes", "3", false, "0 page 1 in CMYK 90"},
                 {"yes", "6", true, "0 page 1 in CMYK 90"},
                 {"yes", " 3x", true, "0 /cached 180"},
                 {"Yes", "3", false, "0 /cached 180"},
                 {"no", "jpg", false, "-100 NULL 0"}};
    set({{"cached preview image", "/cached"}, {"cached preview rotation", "180"}});
    for (const auto &one : cases) {
        set({{"has disk raster?", one.raster}, {"cached preview format", one.format}});
        EXPECT_EQ(first_page(*this, one.prefer_cache), one.outcome) << one.raster << one.format;
    }

    set({{"has disk raster?", "yes"}, {"cached preview format", "3"}});
    refuse("JOBM_getPreviewFilename2", TESSARY_RESULT_BUSY);
    EXPECT_EQ(first_page(*this, false), "-6 NULL 0");
    refuse("JOBM_getPreviewFilename2", 0);
    EXPECT_EQ(first_page(*this, false), "-10 NULL 0");
    EXPECT_EQ(JOBM_previewFirstPage(session, id.c_str(), nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST(FirstPage, ALostReadIsNoMissingAttribute)
{
    sweep(cuts + restarts + lost_answers + Faults{Fault::gone}, {.automatic = true}, [](Round &round) {
        PreviewJob job(round);
        job.set({{"cached preview image", "/cached"}, {"cached preview format", "3"}, {"cached preview rotation", "180"}});
        round.server.teach("JOBM_previewFirstPage2", [](const Received &) { return Answer::result(-100); });
        char *path = nullptr;
        int32 rotation = -1;
        const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
            return JOBM_previewFirstPage2(job.session, job.id.c_str(), true, &path, &rotation, ticket);
        });
        const std::pair found(taken(path), rotation);
        if (round.failed != "JOBM_previewFirstPage2") round.expect_whole_work(result, found); // its answer is passed on as it is
        EXPECT_NE(result, TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
        EXPECT_TRUE(result == 0 || !round.is_among(cuts));
    });
}

TEST_F(PreviewTest, AnOldOrSilentServerIsAskedForAThumbnail)
{
    server.bend("JOBM_previewFirstPage2", {.not_offered = true});
    set({{"has disk raster?", "yes"}});
    const auto version = Answer::version;
    for (const Answer &answer : {version(3, 56), version(2, 99), Answer::only(0), version(3, 57), version(4, 0)}) {
        server.bend("JOBM_query_api_version", {.answer = answer});
        char *path = nullptr;
        EXPECT_EQ(JOBM_previewFirstPage(session, id.c_str(), &path, nullptr), 0);
        tessary_free(path);
    }
    EXPECT_THAT(size_codes(), ElementsAre(0, 0, 0, 4, 4));
}

TEST_F(PreviewTest, ThumbnailsComeUntilTheCancelAndMalformedOnesAreDropped)
{
    Collector<TessaryPreviewEvent, std::string> thumbnails{[&](TessaryPreviewEvent &event) {
        EXPECT_EQ(event.server_handle, handle);
        return event.JobID + ('|' + std::to_string(event.page_number)) + '|' + std::string(event.image_data, event.image_size);
    }};
    Ticket ticket;
    ASSERT_EQ(JOBM_getPreviewEvents(session, thumbnails.take, &thumbnails, ticket), 0);
    ASSERT_TRUE(server.wait_for_interest(server.previews.thumbnail_message));

    const std::string longest(127, 'j');
    for (const std::string &bytes : {"a\0b\0id"s, "no NUL"s, ""s, "\0"s, "a\0j"s + longest, "a\0"s + longest})
        server.push(server.previews.thumbnail_message, 0, 7, 0, &bytes);
    server.push(server.previews.thumbnail_message, 0, 7, 0);
    first_page(*this, false);
    EXPECT_THAT(thumbnails.wait_for(4), ElementsAre("id|7|a\0b"s, "|7|", longest + "|7|a", id + "|1|page 1 in CMYK"));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(server.interests(), testing::Not(testing::Contains(server.previews.thumbnail_message)));

    ticket.end();
    refuse("JOBM_sendThumbnailEvents", TESSARY_RESULT_BUSY);
    ASSERT_EQ(JOBM_getPreviewEvents(session, thumbnails.take, &thumbnails, ticket), 0);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_BUSY);
}

TEST(Thumbnails, ACancelEndsTheSubscriptionWhenTheServerHasGone)
{
    sweep({Fault::gone}, {.automatic = true}, [](Round &round) {
        PreviewJob job(round);
        const auto ignore = [](TessaryPreviewEvent *, void *) {};
        const auto start = [&](TessaryNBTicket *ticket) { return JOBM_getPreviewEvents(job.session, ignore, nullptr, ticket); };
        const auto listens = [&](TessaryNBTicket *) {
            return std::ranges::count(round.server.interests(), round.server.previews.thumbnail_message) > 0;
        };
        EXPECT_EQ(round.run(start, listens), TESSARY_RESULT_CANCELED);
    });
}

TEST_F(PreviewTest, TheEndOfAnInvisibleRipIsDeliveredAlsoWithoutAJob)
{
    Collector<TessaryInvisibleRipEvent, std::string> ends{
        [](TessaryInvisibleRipEvent &event) { return std::to_string(event.result) + (event.JobID ? event.JobID : "NULL"); }};
    Ticket ticket;
    ASSERT_EQ(JOBM_getInvisibleRipEvents(session, ends.take, &ends, ticket), 0);
    ASSERT_TRUE(server.wait_for_interest(server.previews.invisible_rip_message));
    for (const std::string &bytes : {"ended\0"s, "unended"s})
        server.push(server.previews.invisible_rip_message, 0, -11, 0, &bytes);
    server.push(server.previews.invisible_rip_message, 0, 0, 0);
    EXPECT_THAT(ends.wait_for(3), ElementsAre("-11ended", "-11unended", "0NULL"));
}

TEST_F(PreviewTest, OnlyAServerWithoutTheCallIsTakenToDuplicate)
{
    const std::pair<Bend, std::pair<int, int>> cases[] = {{{.answer = Answer::with({Value::of(0), Value::of(false)})}, {0, 0}},
                                                          {{.not_offered = true}, {0, 1}},
                                                          {{.answer = Answer::result(-15)}, {-15, 7}}};
    for (const auto &[bend, outcome] : cases) {
        server.bend("JOBM_checkRipDuplication", bend);
        boolean flag = 7;
        EXPECT_EQ(JOBM_checkRipDuplication(handle, &flag, nullptr), outcome.first);
        EXPECT_EQ(flag, outcome.second);
    }
}

TEST_F(PreviewTest, APreflightResultIsFetchedAndItsPathIsNeverCut)
{
    char path[512] = "";
    EXPECT_EQ(JOBM_getPreflightResultFile(session, false, id.c_str(), path, nullptr), TESSARY_RESULT_ITEM_NOT_FOUND);
    ASSERT_EQ(JOBM_getPreflightResultFile(session, true, id.c_str(), path, nullptr), 0);
    EXPECT_EQ(download(path), id + ": no faults");

    server.bend("JOBM_getPreflightResultFile", {.answer = Answer::with({Value::of(0), Value::of(std::string(512, 'p'))})});
    EXPECT_EQ(JOBM_getPreflightResultFile(session, true, id.c_str(), path, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
}

TEST(PageRanges, AnEditWhoseReplyIsLostIsNotMadeTwice)
{
    PreviewStage stage({.automatic = true});
    const char *const id = stage.id.c_str();
    for (const char *call : {"JOBM_insertPageRange", "JOBM_deletePageRange"})
        stage.server.bend(call, {.cut = Bend::Cut::before_reply});
    EXPECT_EQ(JOBM_insertPageRange(stage.session, id, 1, 3, id, 1, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    ASSERT_TRUE(stage.connection.comes_back());
    EXPECT_EQ(JOBM_deletePageRange(stage.session, id, 2, 3, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(stage.server.jobs.value(id, "num pages"), "4");
}

} // namespace
