// Saving and restoring the server's configuration, and its report.
#include <zorp10/ft.h>
#include <zorp10/misc.h>
#include <zorp10/sysconf.h>

#include "comes_true.h"
#include "server_test.h"
#include "services/call.h"

using namespace testing;
using printserver::Answer;
using printserver::Bend;
using Categories = printserver::Configuration::Categories;

namespace {

// The two configurations differ in every category, so each value on the server tells which of them
// it came from. The 300,000 characters make an archive of the first too large for one piece of a
// download.
const Categories first{{"colour", "coated"}, {"fonts", sample(300'000)}, {"network", "dhcp"}};
const Categories second{{"colour", "plain"}, {"fonts", "none"}, {"network", "fixed"}};
constexpr char kept_archive[] = "/not-scsi0/tmp/kept";

// The arguments of an application's calls. The server has the second configuration; the local file and an archive on the server
// hold the first.
struct Application {
    explicit Application(Stage &stage) : server(stage.server), handle(stage.handle), file(stage.local / "archive")
    {
        // The archive has to be written while the first configuration is set. With the second on
        // the server afterwards, a restore of the file changes the server, and a save changes the
        // file.
        server.configuration.set(first);
        server.configuration.save_to(kept_archive);
        server.configuration.set(second);
        fill(file, server.files.read(kept_archive));
    }
    // Frees what the last call handed out. A test that lets results point at its own memory must
    // therefore take it back first.
    ~Application() { ask_for({}); }

    void ask_for(std::vector<const char *> categories)
    {
        tessary_free(std::exchange(results, nullptr));
        tessary_free(std::exchange(server_file, nullptr));
        wanted = std::move(categories);
        // The calls read the number of names from count and write the number of statuses back, so
        // it is set anew for each call. After the reply of saved(), two names have become a count
        // of 1.
        count = static_cast<int32>(wanted.size());
    }
    char **names() { return const_cast<char **>(wanted.data()); }
    // Without results the range runs from null to null and is empty, whatever count says.
    std::vector<int> statuses() const { return {results, results + (results ? count : 0)}; }
    bool file_is_untouched() const { return contents(file) == server.files.read(kept_archive); }
    auto temporary_files() const
    {
        // The kept archive lies there from the start and is taken off: with one upload beside it
        // there are two entries, and the answer is 1.
        return std::distance(std::filesystem::directory_iterator(server.files.place("/not-scsi0/tmp")), {}) - 1;
    }

    // Like the calls below, this one runs to its end if ticket is null. With a ticket it returns
    // once the work is under way, and the outputs must stay in place until the ticket has a
    // result.
    TessaryResult save_all() { return SYSCONF_saveConfiguration(handle, file.c_str(), ticket); }
    TessaryResult save() { return SYSCONF_saveConfigByCategories(handle, names(), &results, counted, file.c_str(), ticket); }
    TessaryResult save_there()
    {
        return SYSCONF_saveConfigByCategoriesEx(handle, names(), &results, counted, &server_file, ticket);
    }
    TessaryResult restore_all() { return SYSCONF_restoreConfiguration(handle, file.c_str(), ticket); }
    TessaryResult restore()
    {
        return SYSCONF_restoreConfigByCategories(handle, names(), &results, counted, file.c_str(), ticket);
    }
    TessaryResult restore_there()
    {
        return SYSCONF_restoreConfigByCategoriesEx(handle, names(), &results, counted, there, ticket);
    }
    TessaryResult report()
    {
        return SYSCONF_getSystemConfiguration(handle, SYSCONF_ECS_FLAG_PRINTER_INFO, SYSCONF_ECS_XML_FILE, "de", file.c_str(),
                                              &report_status, ticket);
    }
    TessaryResult print() { return SYSCONF_printSystemConfiguration(handle, nullptr, &report_status, ticket); }

    printserver::WholeServer &server;
    TessaryServerHandle *handle;
    std::string file;
    std::vector<const char *> wanted{"colour", "fonts"};
    int32 count = 2;
    // An Application must not be copied: the copy would point at the original's count and free the
    // same outputs again.
    int32 *counted = &count;
    TessarySaveRestoreStatus *results = nullptr;
    char *server_file = nullptr;
    // Not owned. A test that points it at its own string must keep that string until the call has
    // ended.
    const char *there = kept_archive;
    // Starts as an error, so that TESSARY_ECS_OK has to come from a call.
    TessaryEcsStatus report_status = TESSARY_ECS_ERR;
    TessaryNBTicket *ticket = nullptr;
};

// A call and the name under which the server logs and bends it. The Ex calls send the same request
// as the plain ones but transfer no file. Tests also go by the name: they compare it with
// save.name, look for the prefix "restore" and use it as a test's suffix.
struct Operation {
    const char *name;
    TessaryResult (Application::*call)();
    const char *request;

    TessaryResult operator()(Application &application) const { return (application.*call)(); }
};
const Operation save_all{"save_all", &Application::save_all, "SYSCONF_saveConfiguration"};
const Operation save{"save", &Application::save, "SYSCONF_saveConfigByCategories"};
const Operation save_there{"save_there", &Application::save_there, "SYSCONF_saveConfigByCategories"};
const Operation restore_all{"restore_all", &Application::restore_all, "SYSCONF_restoreConfiguration"};
const Operation restore{"restore", &Application::restore, "SYSCONF_restoreConfigByCategories"};
const Operation restore_there{"restore_there", &Application::restore_there, "SYSCONF_restoreConfigByCategories"};
const Operation report{"report", &Application::report, "SYSCONF_getSystemConfiguration"};
const Operation print{"print", &Application::print, "SYSCONF_printSystemConfiguration"};

// The reply of a save by categories, with one status.
Bend saved(TessaryResult result, std::optional<std::string> path)
{
    // The order is result, path, number of statuses, statuses, and the 1 must match the vector's
    // length. The -5 differs from the 0, -1 and -2 of the server's real replies.
    return {.answer = Answer::with(printserver::to_values(result, path, 1, std::vector{-5}))};
}

// As the base of the fixture, the Stage is built before app and taken down after it.
struct Configuration : ServerTest {
    Application app{*this};
};

TEST(ConfigurationOverAnyConnection, ARestoreBringsBackWhatWasSaved)
{
    for (const ConnectionOptions &options :
         {ConnectionOptions{}, {.encrypted = true, .copied_inputs = true}, {.dedicated_thread = true}}) {
        Stage stage(options);
        Application app(stage);
        auto &configuration = stage.server.configuration;
        ASSERT_EQ(app.save_all(), 0);
        configuration.set(first);
        // The file held the first configuration until save_all wrote the second over it, so the
        // second is what comes back.
        ASSERT_EQ(app.restore_all(), 0);
        EXPECT_EQ(configuration.categories(), second);

        for (const auto &[saving, restoring] : {std::pair(save, restore), {save_there, restore_there}}) {
            SCOPED_TRACE(saving.name);
            configuration.set(first);
            // The server has no "trays". It gets a status of -1 in its own place, and the call
            // still succeeds.
            app.ask_for({"fonts", "trays", "colour"});
            ASSERT_EQ(saving(app), 0);
            EXPECT_THAT(app.statuses(), ElementsAre(0, -1, 0));
            // Copied, because the next ask_for frees server_file. After a plain save it is empty,
            // and restore doesn't read app.there.
            const std::string left = app.server_file ? app.server_file : "";
            app.there = left.c_str();

            configuration.set(second);
            app.ask_for({"network", "fonts"});
            ASSERT_EQ(restoring(app), 0);
            // The save didn't ask for "network", so the archive lacks it and its status is -2. The
            // fonts alone change.
            EXPECT_THAT(app.statuses(), ElementsAre(-2, 0));
            EXPECT_TRUE(configuration.categories() ==
                        Categories({{"colour", "plain"}, {"fonts", first.at("fonts")}, {"network", "fixed"}}));
            // A plain save removes its archive from the server after the download. The one that
            // save_there names is left for the caller.
            EXPECT_EQ(app.temporary_files(), left.empty() ? 0 : 1);
        }
        EXPECT_EQ(stage.left_behind(), "");
    }
}

TEST_F(Configuration, ListsItsCategoriesAndReports)
{
    char **names = nullptr;
    int32 count = 0;
    ASSERT_EQ(SYSCONF_listServerCategories(handle, &names, &count, nullptr), 0);
    EXPECT_THAT(std::vector<std::string>(names, names + count), ElementsAre("colour", "fonts", "network"));
    freeStringList(names, count);

    ASSERT_EQ(app.report(), 0);
    EXPECT_THAT(contents(app.file), HasSubstr("network: fixed"));
    EXPECT_EQ(app.report_status, TESSARY_ECS_OK);
    const auto sent = server.log(report.request).at(0).arguments;
    // In the request the language stands at index 2 with two numbers after it, unlike the order of
    // the call's arguments.
    EXPECT_EQ(std::tuple(sent.at(2).text, sent.at(3).number, sent.at(4).number), std::tuple("de", 2, 16));
}

TEST_F(Configuration, TheCategoriesOfAFileAreNotTold)
{
    char *mine = nullptr;
    char **names = &mine;
    int32 count = 7;
    // The call succeeds without a handle or an existing file and writes to neither output, so its
    // result says nothing about the file.
    EXPECT_EQ(SYSCONF_getFileCategories(nullptr, &names, &count, "missing", nullptr), 0);
    EXPECT_EQ(std::pair(names, count), std::pair(&mine, 7));
}

TEST_F(Configuration, WrongArgumentsSendNothing)
{
    // Each name is null or lacks "/not-scsi0" or "/tmp/". Both parts are needed, but not in this
    // order, as PathsAreTranslatedWhole shows.
    for (const char *name : {"/scsi0/tmp/kept", "/not-scsi0/kept", "/not-scsi0/tmp", static_cast<const char *>(nullptr)}) {
        app.there = name;
        EXPECT_EQ(app.restore_there(), TESSARY_RESULT_BAD_PARAM);
    }
    app.there = kept_archive;
    app.count = -1;
    EXPECT_EQ(app.save(), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(app.save_there(), -88);
    EXPECT_EQ(app.restore_there(), -88);
    app.counted = nullptr;
    for (const Operation &operation : {save, save_there, restore, restore_there})
        EXPECT_EQ(operation(app), TESSARY_RESULT_BAD_PARAM) << operation.name;
    // counted is still null here, so this also shows that the handle is checked before the count.
    app.handle = nullptr;
    for (const Operation &operation : {save_all, save, save_there, restore_all, restore, restore_there, report})
        EXPECT_EQ(operation(app), TESSARY_RESULT_INVALID_HANDLE) << operation.name;
    EXPECT_THAT(server.log(), IsEmpty());
}

TEST_F(Configuration, PathsAreTranslatedWhole)
{
    const auto last_path = [&](const char *call) { return server.log(call).back().arguments.at(0).text; };
    const std::string long_name(5000, 'n');
    // save fetches and deletes what follows from the first "tmp" in the given path, while
    // save_there looks for the first "tmp/". So /tmpfs/tmp/c becomes /not-scsi0/tmpfs/tmp/c for
    // one and /not-scsi0/tmp/c for the other, and /a/tmpfile gives save_there no name. The 5,000
    // letters would show a path that is cut off.
    const struct {
        std::string given, downloaded, named;
    } saves[] = {{"/a/tmp/b/tmp/c", "/not-scsi0/tmp/b/tmp/c", "/not-scsi0/tmp/b/tmp/c"},
                 {"/tmpfs/tmp/c", "/not-scsi0/tmpfs/tmp/c", "/not-scsi0/tmp/c"},
                 {"/a/tmpfile", "/not-scsi0/tmpfile", "none"},
                 {"tmp/" + long_name, "/not-scsi0/tmp/" + long_name, "/not-scsi0/tmp/" + long_name}};
    for (const auto &[given, downloaded, named] : saves) {
        server.bend(save.request, saved(TESSARY_RESULT_OK, given));
        app.ask_for({"colour"});
        // The result doesn't matter, since the server needn't have a file of that name. The
        // deletion shows which path was used.
        app.save();
        EXPECT_EQ(last_path("FT_delete"), downloaded);
        app.ask_for({"colour"});
        EXPECT_EQ(app.save_there(), 0);
        EXPECT_EQ(app.server_file ? app.server_file : "none", named);
    }
    // The other way round, everything before the first "/tmp/" gives way to "/scsi0". A
    // "/not-scsi0" further on belongs to the name and stays.
    for (const auto &[given, sent] : {std::pair<std::string, std::string>("/not-scsi0/a/tmp/b", "/scsi0/tmp/b"),
                                      {"/x/tmp/y/not-scsi0/z", "/scsi0/tmp/y/not-scsi0/z"},
                                      {"/not-scsi0/tmp/" + long_name, "/scsi0/tmp/" + long_name}}) {
        app.there = given.c_str();
        app.ask_for({"colour"});
        app.restore_there();
        EXPECT_EQ(last_path(restore.request), sent);
    }
}

TEST_F(Configuration, NothingIsFetchedWithoutAPathAndSuccess)
{
    // Without a usable path the result is FILE_NOT_FOUND even if the server said BUSY. Its own
    // error comes through only together with a path, and "/elsewhere" has no "tmp" to go by.
    const struct {
        TessaryResult answered;
        std::optional<std::string> path;
        TessaryResult result;
    } cases[] = {{TESSARY_RESULT_OK, std::nullopt, TESSARY_RESULT_FILE_NOT_FOUND},
                 {TESSARY_RESULT_OK, "/elsewhere", TESSARY_RESULT_FILE_NOT_FOUND},
                 {TESSARY_RESULT_BUSY, std::nullopt, TESSARY_RESULT_FILE_NOT_FOUND},
                 {TESSARY_RESULT_BUSY, "/scsi0/tmp/kept", TESSARY_RESULT_BUSY}};
    for (const auto &[answered, path, result] : cases) {
        server.bend(save.request, saved(answered, path));
        app.ask_for({"colour", "fonts"});
        EXPECT_EQ(app.save(), result);
        // A failed save still hands out the statuses of its reply: count has gone from 2 to 1.
        EXPECT_THAT(app.statuses(), ElementsAre(-5));
    }
    server.bend(save_all.request, {.answer = Answer::with(printserver::to_values(0, std::string()))});
    EXPECT_EQ(app.save_all(), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_THAT(server.log("FT_openSession"), IsEmpty());
}

TEST_F(Configuration, AReplyWithoutStatusesIsNoSuccess)
{
    // One reply lacks even its result, the other has a result of 0 and nothing more. Taken for
    // success, either would send the caller to statuses that aren't there.
    for (const Operation &operation : {save, save_there, restore, restore_there})
        for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
            SCOPED_TRACE(operation.name);
            server.bend(operation.request, {.answer = answer});
            app.ask_for({"colour", "fonts"});
            // save looks for its path before the statuses, so it reports the missing file instead.
            const bool lacks_its_file = std::string_view(operation.name) == save.name;
            EXPECT_EQ(operation(app), lacks_its_file ? TESSARY_RESULT_FILE_NOT_FOUND : TESSARY_RESULT_PROTOCOL_ERROR);
            EXPECT_EQ(app.results, nullptr);
        }
}

TEST_F(Configuration, AFileThatIsNamedWithoutItsStatusesIsNotMissing)
{
    const std::string path = "/scsi0/tmp/kept";
    const std::optional<std::string> absent;
    // The number of statuses and the statuses are absent, but the path is there. In the report's
    // reply the status comes before the path.
    server.bend(save.request, {.answer = Answer::with(printserver::to_values(0, path, absent, absent))});
    server.bend(report.request, {.answer = Answer::with(printserver::to_values(0, absent, path))});
    // save_there has to be last: another ask_for would free the name that is checked below.
    for (const Operation &operation : {save, report, save_there}) {
        app.ask_for({"colour"});
        EXPECT_EQ(operation(app), TESSARY_RESULT_PROTOCOL_ERROR) << operation.name;
    }
    EXPECT_STREQ(app.server_file, kept_archive); // for the caller to delete
}

TEST_F(Configuration, APieceWithoutItsCountIsNotTheArchivesEnd)
{
    server.configuration.set(first);
    // The first read goes through; the second brings a result without a count. Taken for zero, it
    // would end the download and pass off part of the archive as the whole. The first
    // configuration is set because its archive needs more than one read.
    server.bend("FT_read64", {.answer = Answer::result(0), .after = 1});
    EXPECT_EQ(app.save_all(), TESSARY_RESULT_PROTOCOL_ERROR);
}

TEST_F(Configuration, AFileThatEndsEarlyIsNotSavedButOneWithoutALengthIs)
{
    const std::pair<Answer, TessaryResult> lengths[] = {
        {Answer::with(printserver::to_values(0, int64{400'000})), TESSARY_RESULT_PROTOCOL_ERROR}, // more than will come
        {Answer::result(0), TESSARY_RESULT_OK}};
    for (const auto &[answer, result] : lengths) {
        server.bend("FT_getFileLength64", {.answer = answer});
        for (const Operation &operation : {save_all, save, report}) {
            app.ask_for({"colour"});
            EXPECT_EQ(operation(app), result) << operation.name;
        }
    }
}

TEST_F(Configuration, OutputsMayBeLeftOut)
{
    EXPECT_EQ(SYSCONF_saveConfigByCategoriesEx(handle, app.names(), nullptr, &app.count, nullptr, nullptr), 0);
    EXPECT_EQ(SYSCONF_restoreConfigByCategoriesEx(handle, app.names(), nullptr, &app.count, kept_archive, nullptr), 0);
    EXPECT_EQ(app.count, 2);
}

TEST_F(Configuration, AnUploadOutlivesTheCallThatStartsIt)
{
    OpenSession files{handle, FT_openSession, FT_closeSession};
    // The deletion is part of the upload. While it is held, the work can't end, yet the call has
    // to return.
    server.bend("FT_delete", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(sysconf_upload_file(files, app.file.c_str(), &app.server_file, ticket), 0);
    // The name is known before the file is complete. It is in the server's form with /scsi0, not
    // in the /not-scsi0 form that the SYSCONF calls hand out.
    EXPECT_STREQ(app.server_file, "/scsi0/tmp/finalEncryptedZip");
    server.release("FT_delete");
    EXPECT_EQ(ticket.result(), 0);
    EXPECT_TRUE(server.files.read("/not-scsi0/tmp/finalEncryptedZip") == contents(app.file));
}

TEST(ConfigurationProgress, RisesWithinItsWindows)
{
    // A step may be over before its relay begins, so only the ends of the windows are certain to show. A download reports
    // nothing before its first piece, which is 43 percent of the file.
    const struct {
        Operation operation;
        const char *first_request;
        // The first step may show up to first_end, and nothing may follow below next_at_least: for
        // save, no number between 69 and 82.5. Where both are 99 any number passes that check, and
        // the order and the 99 are what counts.
        float32 first_end, next_at_least, last;
    } cases[] = {{save_all, save_all.request, 99, 99, 99}, {save, save.request, 69, 82.5, 100},
                 {save_there, save.request, 99, 99, 99},   {restore_all, "FT_openSession", 50, 50, 99},
                 {restore, "FT_openSession", 29, 30, 100}, {restore_there, restore.request, 99, 99, 99},
                 {report, report.request, 79, 88.5, 100}};
    for (const auto &[operation, first_request, first_end, next_at_least, last] : cases) {
        SCOPED_TRACE(operation.name);
        Stage stage;
        Application app(stage);
        stage.server.configuration.set(first);
        // Held so that the ticket is watched before the first step can report its end.
        stage.server.bend(first_request, {.hold = true});
        WatchedTicket ticket;
        app.ticket = ticket;
        ASSERT_EQ(operation(app), 0);
        ticket.watch();
        stage.server.release(first_request);
        ASSERT_EQ(ticket.result(), 0);
        ticket.end();
        EXPECT_TRUE(std::ranges::is_sorted(ticket.percents));
        EXPECT_THAT(ticket.percents, AllOf(Contains(first_end), Contains(last)));
        EXPECT_THAT(ticket.percents, Each(AnyOf(Le(first_end), Ge(next_at_least))));
    }
}

TEST(ConfigurationCancel, BetweenTwoStepsChangesNothing)
{
    // At FT_openSession the server has already written the file of a save or report, while a
    // restore has uploaded nothing yet. FT_checkError comes later in a restore, but before the
    // configuration changes.
    const std::pair<Operation, const char *> cases[] = {{save_all, "FT_openSession"},   {save, "FT_openSession"},
                                                        {report, "FT_openSession"},     {restore, "FT_openSession"},
                                                        {restore_all, "FT_checkError"}, {restore, "FT_checkError"}};
    for (const auto &[operation, held] : cases) {
        SCOPED_TRACE(std::string(operation.name) + " at " + held);
        Stage stage;
        Application app(stage);
        stage.server.bend(held, {.hold = true});
        Ticket ticket;
        app.ticket = ticket;
        ASSERT_EQ(operation(app), 0);
        ASSERT_TRUE(stage.server.wait_for(held));
        // The request must have arrived before the cancel and be released after it, or the cancel
        // would not fall between the two steps.
        NB_cancel(ticket);
        stage.server.release(held);
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
        EXPECT_EQ(stage.server.configuration.categories(), second);
        EXPECT_TRUE(app.file_is_untouched());
        // What is already on the server, whether an archive to fetch or an uploaded one, is
        // removed in spite of the cancel.
        EXPECT_EQ(app.temporary_files(), 0);
        EXPECT_EQ(stage.left_behind(), "");
    }
}

TEST_F(Configuration, ACancelReachesAServerStepThatReportsNothing)
{
    server.bend(restore_all.request, {.hold = true});
    Ticket ticket;
    app.ticket = ticket;
    ASSERT_EQ(app.restore_all(), 0);
    ASSERT_TRUE(server.wait_for(restore_all.request));
    // This ends the call for the application but doesn't call the server off, which still restores
    // after the release.
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(app.temporary_files(), 1); // the server has yet to read it
    server.release(restore_all.request);
    // No call waits for the server any more, so the test has to ask until the change shows.
    EXPECT_TRUE(comes_true([&] { return server.configuration.categories() == first; }));
}

TEST_F(Configuration, AnArchiveThatTheServerMayStillReadStaysUntilTheNextRestore)
{
    for (const Operation &operation : {restore_all, restore}) {
        SCOPED_TRACE(operation.name);
        // After a timeout the server may still be reading, so the upload stays. The bend holds for
        // one call; the second restore succeeds and leaves no upload behind.
        server.bend(operation.request, {.answer = Answer::result(TESSARY_RESULT_TIMEOUT), .times = 1});
        app.ask_for({"colour"});
        EXPECT_EQ(operation(app), TESSARY_RESULT_TIMEOUT);
        EXPECT_EQ(app.temporary_files(), 1);
        app.ask_for({"colour"});
        EXPECT_EQ(operation(app), TESSARY_RESULT_OK);
        EXPECT_EQ(app.temporary_files(), 0);
    }
}

TEST(ConfigurationFaults, ARefusalShowsAndLeavesNothingBehind)
{
    for (const Operation &operation : {save_all, save, report, restore_all, restore})
        sweep(refusals, {}, [&](Round &round) {
            SCOPED_TRACE(operation.name);
            Application app(round);
            const TessaryResult result = round.disturb([&] { return operation(app); });
            const bool restores = std::string_view(operation.name).starts_with("restore");
            // A refusal while tidying up doesn't spoil work that is already done.
            const bool tidies = round.failed.empty() || round.failed == "FT_delete" || round.failed == "FT_closeSession";
            // In these cases the server's reason is lost and FILE_NOT_FOUND takes its place: a
            // restore can't open its session, or the main request of a save or report is refused.
            // Other refusals come through as they are.
            const bool hidden = round.failed == (restores ? "FT_openSession" : operation.request);
            EXPECT_EQ(result, tidies ? TESSARY_RESULT_OK : hidden ? TESSARY_RESULT_FILE_NOT_FOUND : round.refusal);
            // The file holds the first configuration, so the server differs from the second
            // exactly when a restore has succeeded.
            EXPECT_EQ(round.server.configuration.categories() != second, restores && result == 0);
            if (round.failed != "FT_closeSession") {
                EXPECT_EQ(round.left_behind(), "");
            }
            if (round.failed != "FT_delete") {
                // Without a session nothing can be deleted, so a save or report leaves the one
                // file that the server has written. A restore has uploaded nothing by then.
                EXPECT_EQ(app.temporary_files(), !restores && round.failed == "FT_openSession");
            }
        });
}

struct DisturbedConfiguration : TestWithParam<Operation> {};

TEST_P(DisturbedConfiguration, SuccessMeansThatTheWorkIsDone)
{
    sweep(restarts + lost_answers + Faults{Fault::gone}, {.automatic = true}, [](Round &round) {
        Application app(round);
        const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
            app.ticket = ticket;
            return GetParam()(app);
        });
        const std::hash<std::string> digest;
        const std::string left_there = app.server_file ? round.server.files.read(app.server_file) : "";
        // The tuple gathers what the operations can change, so an operation with a new output
        // needs it added here, or its loss would go unnoticed. The archive left on the server
        // counts by its content, not its name.
        round.expect_whole_work(result, std::tuple(digest(PrintToString(round.server.configuration.categories())),
                                                   digest(contents(app.file)), left_there, app.statuses(), app.report_status));
    });
}
INSTANTIATE_TEST_SUITE_P(, DisturbedConfiguration, Values(save_all, save, save_there, report, restore_all, restore),
                         [](const auto &tested) { return tested.param.name; });

struct ConfigurationCut : TestWithParam<Operation> {};

TEST_P(ConfigurationCut, NeitherARestoreNorAPrintIsSentTwice)
{
    const Operation &operation = GetParam();
    sweep(cuts, {.automatic = true}, [&](Round &round) {
        Application app(round);
        const TessaryResult result = round.disturb([&] { return operation(app); });
        // A cut elsewhere is bridged by the automatic reconnection. After a cut in the operation's
        // own request the server may have acted already, so the failure is reported and nothing is
        // sent again.
        EXPECT_EQ(result, round.failed == operation.request ? TESSARY_RESULT_CONNECTION_FAILED : TESSARY_RESULT_OK);
        EXPECT_THAT(round.server.log(operation.request), SizeIs(1));
    });
}
INSTANTIATE_TEST_SUITE_P(, ConfigurationCut, Values(restore_all, restore, restore_there, print),
                         [](const auto &tested) { return tested.param.name; });

TEST_F(Configuration, ASaveThatLosesItsConnectionKeepsNoStatuses)
{
    server.bend("FT_openSession", {.cut = Bend::Cut::before_reply});
    TessarySaveRestoreStatus mine{};
    // Not null, to show that the call clears the pointer and doesn't just leave it alone.
    app.results = &mine;
    EXPECT_EQ(app.save(), TESSARY_RESULT_CONNECTION_FAILED);
    // Taken out of app whatever it is, because the destructor would pass a leftover pointer to the
    // local variable to tessary_free.
    EXPECT_EQ(std::exchange(app.results, nullptr), nullptr);
    EXPECT_EQ(app.count, 0);
}

TEST(ConfigurationFaults, ASaveOutlastsACut)
{
    sweep(cuts, {.automatic = true}, [](Round &round) {
        Application app(round);
        ASSERT_EQ(round.disturb([&] { return app.save(); }), 0);
        EXPECT_THAT(app.statuses(), ElementsAre(0, 0));
        EXPECT_THAT(contents(app.file), AllOf(HasSubstr("plain"), HasSubstr("none")));
    });
}

// A call that is under way waits for the connection itself. Only a loss between two calls makes the whole save start again.
TEST(ConfigurationFaults, ASaveThatStartsAgainAsksForAllItsCategories)
{
    Stage stage({.automatic = true, .encrypted = true, .copied_inputs = true});
    Application app(stage);
    Bend first_reply = saved(TESSARY_RESULT_OK, "/scsi0/tmp/kept");
    // Holding the reply leaves time to register the callback. It is given once, so the repeated
    // request gets the server's real answer.
    first_reply.hold = true;
    first_reply.times = 1;
    stage.server.bend(save.request, first_reply);
    std::atomic<bool> has_stopped = false;
    Ticket ticket;
    app.ticket = ticket;

    auto stop_after_first_step = [&] {
        float32 percent = 0;
        NB_checkTicket(app.ticket, &percent, nullptr, nullptr);
        // Below 69 the first step is still running. has_stopped keeps a later report from stopping
        // the server after its restart.
        if (percent < 69 || has_stopped) return;
        stage.server.stop();
        has_stopped = true;
        // The loss has to be noted before the next call begins. Otherwise that call would wait for
        // the connection itself, and the save would not start again.
        EXPECT_TRUE(comes_true([&] { return zorp10::read(tessary_get_tshx(stage.handle)->fubar) != 0; }));
    };
    ASSERT_EQ(app.save(), 0);
    NB_registerProgressCallback(ticket, 1, 0, &stop_after_first_step,
                                [](char *stop) { (*reinterpret_cast<decltype(stop_after_first_step) *>(stop))(); });
    stage.server.release(save.request);
    const auto has_gone_on = [&] { return zorp10::read(stage.handle->last_call) == std::string_view("FT_openSession"); };
    // Started too early, the server could be back before the client has met the loss.
    // FT_openSession as the last call shows that the client has gone on to its second step.
    EXPECT_TRUE(comes_true([&] { return has_stopped && has_gone_on(); }));
    stage.server.start();

    EXPECT_EQ(ticket.result(), 0);
    // stop_after_first_step is destroyed before ticket, so the ticket has to be finished with it
    // here.
    ticket.end();
    EXPECT_THAT(stage.server.log(save.request), SizeIs(2));
    // The first reply had set count to 1 with a status of -5. Two zeros show that the second
    // request asked for both categories and didn't go by that count.
    EXPECT_THAT(app.statuses(), ElementsAre(0, 0));
    EXPECT_THAT(contents(app.file), AllOf(HasSubstr("plain"), HasSubstr("none")));
    EXPECT_EQ(stage.left_behind(), "");
}

} // namespace
