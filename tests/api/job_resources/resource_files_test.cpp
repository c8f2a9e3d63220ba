// The resource files of a job.
#include <future>

#include <zorp10/ft.h>
#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "server_test.h"

using namespace testing;
using printserver::Answer;
using printserver::Bend;
using Names = std::vector<std::string>;

namespace {

constexpr TessaryResult ok = TESSARY_RESULT_OK;

// An application that works on one job. Its local file holds "new".
struct Application {
    explicit Application(Stage &stage)
        : server(stage.server), session(stage.handle, JOBM_openSession, JOBM_closeSession), file(stage.local / "file")
    {
        fill(file, "new");
        server.forget();
    }

    TessaryResult types()
    {
        return list([&](char ***names, int32 *count) { return JOBM_listJobResourceTypes(session, id, names, count, nullptr); });
    }
    TessaryResult names(const char *type)
    {
        return list(
            [&](char ***names, int32 *count) { return JOBM_listJobResourceNames(session, id, type, names, count, nullptr); });
    }
    TessaryResult get(const char *type, const char *name)
    {
        return JOBM_getJobResourceFile(session, id, type, name, file.c_str(), ticket);
    }
    TessaryResult put(const char *type, const char *name)
    {
        return JOBM_putJobResourceFile(session, id, type, name, file.c_str(), ticket);
    }
    TessaryResult remove(const char *type, const char *name, bool substring = false)
    {
        return JOBM_removeJobResources(session, id, type, name, substring, ticket);
    }
    TessaryResult remove_type(const char *type) { return JOBM_removeJobResourceType(session, id, type, ticket); }

    template <class Call>
    TessaryResult list(Call call)
    {
        char *mine = nullptr;
        char **array = &mine;
        int32 count = -1;
        const TessaryResult result = call(&array, &count);
        listed.clear();
        if (result == TESSARY_RESULT_BAD_PARAM) {
            EXPECT_TRUE(array == &mine && count == -1);
            return result;
        }
        EXPECT_EQ(array == nullptr, count == 0);
        listed.assign(array, array + count);
        freeStringList(array, count);
        return result;
    }

    // Files on the server, by their paths in the job's folder. New ones hold "old".
    void store(const Names &paths) const
    {
        for (const std::string &path : paths) server.files.write(folder + "/" + path, "old");
    }
    Names stored() const
    {
        Names paths;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(server.files.place(folder)))
            if (entry.is_regular_file()) paths.push_back(entry.path().lexically_relative(server.files.place(folder)));
        std::ranges::sort(paths);
        return paths;
    }
    Names requests() const { return new_calls(server); }

    printserver::WholeServer &server;
    OpenSession session;
    std::string file;
    const std::string job = server.jobs.add();
    const std::string folder = printserver::JobResources::folder_of(job);
    const char *id = job.c_str();
    Names listed;
    TessaryNBTicket *ticket = nullptr; // not for the lists
};

// Each operation, and what shows that it has done its work on a job that had only "art/logo".
struct Operation {
    const char *name;
    std::function<TessaryResult(Application &, const char *type)> call;
    std::function<bool(Application &)> is_done;
};
const Operation operations[] = {
    {"types", [](auto &app, auto) { return app.types(); }, [](auto &app) { return app.listed == Names{"art"}; }},
    {"names", &Application::names, [](auto &app) { return app.listed == Names{"logo"}; }},
    {"get", [](auto &app, auto type) { return app.get(type, "logo"); }, [](auto &app) { return contents(app.file) == "old"; }},
    {"put", [](auto &app, auto type) { return app.put(type, "logo"); },
     [](auto &app) { return app.server.files.read(app.folder + "/art/logo") == "new"; }},
    {"remove", [](auto &app, auto type) { return app.remove(type, "logo"); }, [](auto &app) { return app.stored().empty(); }},
    {"remove_type", &Application::remove_type, [](auto &app) { return app.stored().empty(); }},
};

// A listing of plain files.
Bend listing(const std::vector<std::optional<std::string>> &names, TessaryResult result = ok)
{
    const std::vector<int32> attributes(names.size());
    const std::vector<int64> zeros(names.size());
    const auto record = printserver::record(names, attributes, zeros, zeros, static_cast<int32>(names.size()));
    return {.answer = Answer::with(printserver::to_values(result, record))};
}

struct Resources : ServerTest {
    Application app{*this};
};

TEST(ResourcesOverAnyConnection, AreAttachedListedFetchedReplacedAndRemoved)
{
    for (const ConnectionOptions &options : {ConnectionOptions{}, {.encrypted = true, .copied_inputs = true}}) {
        Stage stage(options);
        Application app(stage);
        EXPECT_EQ(app.types(), ok);
        EXPECT_THAT(app.listed, IsEmpty());

        const std::string bytes = sample(300'000);
        fill(app.file, bytes);
        for (const char *name : {"cover", "page1", "page2"}) EXPECT_EQ(app.put("art", name), ok);
        EXPECT_EQ(app.put("fonts", "serif"), ok);
        app.store({"no type", "art/no resource/file"});
        EXPECT_EQ(app.types(), ok);
        EXPECT_THAT(app.listed, ElementsAre("art", "fonts"));
        EXPECT_EQ(app.names("art"), ok);
        EXPECT_THAT(app.listed, ElementsAre("cover", "page1", "page2"));

        fill(app.file, "shorter");
        EXPECT_EQ(app.put("art", "page1"), ok);
        EXPECT_EQ(app.get("art", "cover"), ok);
        EXPECT_TRUE(contents(app.file) == bytes);
        EXPECT_EQ(app.get("art", "page1"), ok);
        EXPECT_EQ(app.get("art", "missing"), TESSARY_RESULT_FILE_NOT_FOUND);
        EXPECT_EQ(contents(app.file), "shorter");

        EXPECT_EQ(app.remove("art", "cover"), ok);
        EXPECT_EQ(app.remove("art", "page", true), ok);
        EXPECT_EQ(app.names("art"), ok);
        EXPECT_THAT(app.listed, IsEmpty());
        EXPECT_EQ(app.remove_type("art"), ok);
        EXPECT_THAT(app.stored(), ElementsAre("fonts/serif", "no type"));
        app.session.close();
        EXPECT_EQ(stage.left_behind(), "");
    }
}

TEST_F(Resources, AnUploadMakesOnlyTheMissingFoldersAndKeepsThem)
{
    app.file = local / "missing";
    const auto steps = [&](const char *type) {
        EXPECT_EQ(app.put(type, "logo"), TESSARY_RESULT_FILE_NOT_FOUND);
        Names all = app.requests();
        std::erase_if(all, [](const auto &name) { return name != "FT_fileExists" && name != "FT_mkdir" && name != "FT_delete"; });
        return all;
    };
    EXPECT_THAT(steps("art"), ElementsAre("FT_fileExists", "FT_mkdir", "FT_mkdir"));
    EXPECT_THAT(steps("fonts"), ElementsAre("FT_fileExists", "FT_fileExists", "FT_mkdir"));
    EXPECT_THAT(steps("art"), ElementsAre("FT_fileExists", "FT_fileExists"));
}

TEST_F(Resources, FirstUploadsAtOnceShareTheirFolders)
{
    server.bend("FT_mkdir", {.hold = true}); // until all have found the job's folder missing
    std::vector<std::future<TessaryResult>> uploads;
    for (const auto &[type, name] : {std::pair("art", "logo"), {"art", "page"}, {"fonts", "serif"}})
        uploads.push_back(std::async(std::launch::async, [this, type, name] { return app.put(type, name); }));
    EXPECT_TRUE(server.wait_for("FT_mkdir", 3));
    server.release("FT_mkdir");
    for (auto &upload : uploads) EXPECT_EQ(upload.get(), ok);
    EXPECT_THAT(app.stored(), ElementsAre("art/logo", "art/page", "fonts/serif"));
}

TEST_F(Resources, ARemovalSelectsFilesByName)
{
    const Names all{"art/cover.pdf", "art/page1.tif", "art/page1/inner", "art/page12.tif"};
    const struct {
        const char *name;
        bool substring;
        Names left;
    } cases[] = {{"ge1", true, {all[0], all[2]}}, {"page1.tif", false, {all[0], all[2], all[3]}},
                 {"page1", false, all},           {"PAGE1", true, all},
                 {"page1/inner", false, all},     {".", true, {all[2]}},
                 {"", false, {all[2]}},           {nullptr, false, {all[2]}}};
    for (const auto &[name, substring, left] : cases) {
        app.store(all);
        EXPECT_EQ(app.remove("art", name, substring), ok);
        EXPECT_EQ(app.stored(), left) << PrintToString(name);
    }
}

TEST_F(Resources, AMissingTypeIsEmpty)
{
    EXPECT_EQ(app.names("art"), ok);
    EXPECT_EQ(app.remove("art", nullptr), ok);
    EXPECT_EQ(app.remove_type("art"), ok);
    EXPECT_THAT(app.requests(), Not(Contains("FT_rmrfdir")));
}

TEST_F(Resources, ATypeIsRemovedUnlessTheServerSaysThatItIsMissing)
{
    for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
        app.store({"art/logo"});
        server.bend("FT_fileExists", {.answer = answer});
        EXPECT_EQ(app.remove_type("art"), ok);
        EXPECT_THAT(app.stored(), IsEmpty());
    }
}

TEST_F(Resources, WrongArgumentsSendNothing)
{
    for (const char *wrong : std::initializer_list<const char *>{nullptr, "", ".", "..", "../other", "art/"}) {
        SCOPED_TRACE(PrintToString(wrong));
        for (const Operation &operation : operations | std::views::drop(1))
            EXPECT_EQ(operation.call(app, wrong), TESSARY_RESULT_BAD_PARAM) << operation.name;
        EXPECT_EQ(app.get("art", wrong), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(app.put("art", wrong), TESSARY_RESULT_BAD_PARAM);
    }
    app.id = nullptr;
    for (const Operation &operation : operations)
        EXPECT_EQ(operation.call(app, "art"), TESSARY_RESULT_BAD_PARAM) << operation.name;
    EXPECT_THAT(app.requests(), IsEmpty());
}

TEST_F(Resources, WithoutTheJobsFolderOnlyTheSessionIsClosed)
{
    const auto expect = [&](TessaryResult result) {
        for (const Operation &operation : operations) {
            EXPECT_EQ(operation.call(app, "art"), result) << operation.name;
            EXPECT_THAT(app.requests(), ElementsAre("FT_openSession", "JOBM_getJobResourcePath", "FT_closeSession"));
        }
    };
    app.id = "unknown";
    expect(TESSARY_RESULT_JOB_NOT_FOUND);
    for (const Answer &answer : {Answer::only(0), Answer::result(0), Answer::with(printserver::to_values(0, ""))}) {
        server.bend("JOBM_getJobResourcePath", {.answer = answer});
        expect(TESSARY_RESULT_PROTOCOL_ERROR);
    }
}

TEST_F(Resources, ALostListingIsAFailureAndARefusedOneIsEmpty)
{
    const auto expect = [&](const Bend &bend, int result) {
        server.bend("FT_dirList", bend);
        EXPECT_EQ(app.types(), result);
        EXPECT_EQ(app.names("art"), result);
        EXPECT_THAT(app.listed, IsEmpty());
        EXPECT_EQ(app.remove("art", nullptr), result);
        EXPECT_THAT(app.requests(), Not(Contains("FT_delete")));
    };
    for (const int lost : {-9, -10, -12, -99, -100, -102}) expect(listing({"logo"}, static_cast<TessaryResult>(lost)), lost);
    expect(listing({"logo"}, TESSARY_RESULT_GENERAL_FAILURE), ok);
    expect({.answer = Answer::result(0)}, ok);
    app.store({"art/logo"});
    expect({.answer = Answer::result(0)}, TESSARY_RESULT_PROTOCOL_ERROR);
    expect({.answer = Answer::only(0)}, TESSARY_RESULT_PROTOCOL_ERROR);

    const std::vector<int64> zero{0};
    const auto without_attributes = printserver::record(Names{"logo"}, std::nullopt, zero, zero, 1);
    expect({.answer = Answer::with(printserver::to_values(0, without_attributes))}, TESSARY_RESULT_PROTOCOL_ERROR);
}

TEST_F(Resources, AListedNameLeadsNoRemovalOutOfItsFolder)
{
    app.store({"art/logo", "fonts/serif"});
    server.bend("FT_dirList", listing({std::nullopt, "..", "../fonts/serif", "gone", "logo"}));
    EXPECT_EQ(app.names("art"), ok);
    EXPECT_THAT(app.listed, ElementsAre("..", "../fonts/serif", "gone", "logo"));
    EXPECT_EQ(app.remove("art", "gone"), ok);
    EXPECT_EQ(app.remove("art", nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_THAT(app.stored(), ElementsAre("fonts/serif"));
}

TEST_F(Resources, ARemovalGoesOnAfterARefusalButNotWithoutTheServer)
{
    // The first deletion is refused, and the second gets this answer.
    for (const TessaryResult second : {TESSARY_RESULT_BAD_PATH, TESSARY_RESULT_CONNECTION_FAILED, TESSARY_RESULT_TIMEOUT}) {
        app.store({"art/a", "art/b", "art/c"});
        server.bend_chosen([second, deletions = 0](const printserver::Received &call) mutable -> std::optional<Bend> {
            if (call.name != "FT_delete" || ++deletions > 2) return std::nullopt;
            return Bend{.answer = Answer::result(deletions == 1 ? TESSARY_RESULT_FILE_LOCKED : second)};
        });
        const bool goes_on = second == TESSARY_RESULT_BAD_PATH;
        EXPECT_EQ(app.remove("art", nullptr), goes_on ? TESSARY_RESULT_FILE_LOCKED : second);
        EXPECT_EQ(app.stored().size(), goes_on ? 2U : 3U);
    }
}

TEST(DisturbedResources, SuccessMeansThatTheWorkIsDone)
{
    for (const Operation &operation : operations)
        sweep(cuts + refusals + lost_answers, {}, [&](Round &round) {
            Application app(round);
            app.store({"art/logo"});
            round.refusal = TESSARY_RESULT_INVALID_HANDLE;
            const TessaryResult result = round.disturb([&] { return operation.call(app, "art"); });
            const bool is_type_removed = round.failed == "FT_fileExists" && std::string_view(operation.name) == "remove_type";
            const bool can_do_without =
                (round.failed == "FT_getFileLength64" || is_type_removed) && round.is_among({Fault::no_reply, Fault::no_outputs});
            const bool is_harmless = round.failed.empty() || round.failed == "FT_closeSession" || can_do_without;
            EXPECT_EQ(result == ok, is_harmless) << operation.name;
            EXPECT_TRUE(result != ok || operation.is_done(app)) << operation.name;
            if (round.fault != Fault::refusal || is_harmless) return;
            app.session.close();
            EXPECT_EQ(round.left_behind(), "") << operation.name;
        });
}

TEST(DisturbedResources, NeitherARestartNorAServerThatHasGoneMakesASuccess)
{
    for (const Operation &operation : operations | std::views::drop(2))
        sweep(restarts + Faults{Fault::gone}, {.automatic = true}, [&](Round &round) {
            Application app(round);
            app.store({"art/logo"});
            const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
                app.ticket = ticket;
                return operation.call(app, "art");
            });
            EXPECT_TRUE(result != ok || operation.is_done(app)) << operation.name;
        });
}

TEST(DisturbedResources, AFirstUploadIsCompletedAfterAReconnection)
{
    sweep(cuts, {.automatic = true}, [](Round &round) {
        Application app(round);
        EXPECT_EQ(round.disturb([&] { return app.put("art", "logo"); }), ok);
        EXPECT_EQ(round.server.files.read(app.folder + "/art/logo"), "new");
    });
}

} // namespace
