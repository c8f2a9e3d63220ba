// Jobs and containers into archives.
#include <fcntl.h>

#include <zorp10/init.h>

#include "archive_stage.h"
#include "comes_true.h"

// While it is empty, syncing succeeds. It outlives the test that sets it, and the functions put
// here refer to local variables, so it has to be emptied before those go out of scope.
static std::function<int(const std::string &)> sync_path; // gives the error, or 0

// It stands in front of the system's, and refuses a file that is open for reading only, as some shares do.
[[gnu::visibility("default")]] int fsync(int descriptor)
{
    // Linux shows each open descriptor as a link to its file, which turns the bare number back
    // into a path.
    const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
    // A directory can't be opened for writing, so it is exempt. The mask leaves just the access
    // mode of the descriptor's flags.
    const bool is_refused = !fs::is_directory(path) && (fcntl(descriptor, F_GETFL) & O_ACCMODE) == O_RDONLY;
    // errno is set after the calls above, which may change it themselves. A refused file doesn't
    // reach sync_path, so tests that record paths there see the ones that were open for writing.
    errno = is_refused ? EACCES : sync_path ? sync_path(path) : 0;
    return errno ? -1 : 0;
}

namespace {

using Archiving = ArchiveTest;

TEST_F(Archiving, AClientArchiveHasItsLayout)
{
    server.jobs.merge(add_job(server, "menu", sample(300'000)),
                      {{"title", "a/b\nK\xE4se"}, {"username", "ann"}, {"notes2", "2"}});
    const auto [result, name] = archive("menu");
    ASSERT_EQ(result, TESSARY_RESULT_OK);
    // The slash and the line break can't stay in a directory's name and become underscores, and
    // the single byte E4 becomes C3 A4.
    EXPECT_THAT(name, MatchesRegex("Ovu-a_b_K\xC3\xA4se-[0-9a-f]{5}"));
    const std::string directory = local / name + '/';
    EXPECT_THAT(names_in(directory), ElementsAre("00000000.000", "00000000.004", "deadf33d.010", "lastfile.000"));
    EXPECT_TRUE(contents(directory + "00000000.000") == sample(300'000));
    // Inside the file the title keeps its slash and line break and is just converted. A field
    // without a value leaves an empty line, so the position of the others doesn't shift.
    EXPECT_EQ(contents(directory + "00000000.004"), "a/b\nK\xC3\xA4se\nann\n\n2\n\n");
    EXPECT_EQ(fs::status(directory).permissions(), fs::perms::owner_all);
    EXPECT_EQ(server.jobs.value("menu", "UTF8 archive path"), "\xEF\xBB\xBF" + directory); // as the server converts it
    // The session has to be closed before the check for leftovers, as it may still hold something
    // until then.
    jobs.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(Archiving, AServerThatSpeaksUtf8HasItsTitlesTakenAsTheyAre)
{
    server.jobs.set(add_job(server, "menu"), "title", "K\xC3\xA4se");
    server.set_features({{"UTF8_VERSION", "2", ""}});
    tessary_get_tshx(handle)->utf8_connection = 1;
    // The operation is a parameter because both variants take the same arguments. The full flag is
    // 0, so one job can be archived three times.
    const auto name_with = [&](auto *operation, bool utf8_path) {
        return made([&](char **name) { return operation(jobs, "menu", 0, 0, 1, folder.c_str(), name, 0, utf8_path, nullptr); })
            .text;
    };
    EXPECT_THAT(name_with(JOBM_archiveJob2_s, false), testing::StartsWith("Ovu-K\xC3\xA4se-"));
    // Told that the path is UTF-8, this variant converts the title although it is UTF-8 already:
    // C3 and A4 are each taken for a character and become C3 83 and C2 A4. The plain variant on
    // the next line leaves it alone.
    EXPECT_THAT(name_with(JOBM_archiveJob2_s, true), testing::StartsWith("Ovu-K\xC3\x83\xC2\xA4se-"));
    EXPECT_THAT(name_with(JOBM_archiveJob2, true), testing::StartsWith("Ovu-K\xC3\xA4se-"));
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty()); // none of them was a full one

    archive("menu");
    // The title changes after the archive was made, and restoring must not bring the old one back
    // over it.
    server.jobs.set("menu", "utf8title", "renamed");
    EXPECT_EQ(server.jobs.value(restore("menu").text, "utf8title"), "renamed");
}

TEST_F(Archiving, TheWorkaroundKeepsACopyOnTheServer)
{
    // The run with the workaround has to come first, since forcing the other behaviour acts on the
    // handle that both share.
    for (const bool workaround : {true, false}) {
        const std::string job = add_job(server, workaround ? "with" : "without");
        if (!workaround) INIT_forceUnsafeArchiveBehaviour(handle);
        server.forget();
        const std::string directory = local / archive(job).text + '/';
        const auto finalize = server.log("JOBM_finalizeArchive").at(0).arguments;
        EXPECT_EQ(finalize[0].text, directory);
        EXPECT_EQ(finalize[1].number, !workaround);
        // The bool counts as 1 or 0: the workaround performs one action, and forcing the other
        // behaviour performs none.
        EXPECT_EQ(server.log("JOBM_performAction").size(), workaround);
        EXPECT_EQ(server.log("JOBM_setJobAttribute").size(), workaround ? 3 : 1);
        // The first round leaves one entry on the server and the second adds none, so the number
        // is 1 both times.
        EXPECT_EQ(names_in(server.files.place("/archive")).size(), 1);
        EXPECT_EQ(server.jobs.value(job, "archive path"), directory);
        EXPECT_EQ(server.jobs.value(job, "is archived on client?"), "yes");
    }
}

TEST_F(Archiving, ATitleThatWillNotDoGivesWay)
{
    // A missing title leaves its place empty between the two hyphens. With 300 or 3000 characters
    // the name would exceed the 255 bytes that common file systems allow, so the title is dropped
    // together with its hyphens.
    const std::pair<std::optional<std::string>, const char *> cases[] = {{std::nullopt, "Ovu--[0-9a-f]{5}"},
                                                                         {std::string(300, 't'), "Ovu[0-9a-f]{5}"},
                                                                         {std::string(3000, 't'), "Ovu[0-9a-f]{5}"}};
    for (const auto &[title, name] : cases) {
        list_files({}, title);
        const Made archived = archive(add_job(server, std::to_string(server.jobs.ids().size())), true, false);
        EXPECT_THAT(archived.text, MatchesRegex(name));
        // The server listed no files, so these two are the ones that the client writes by itself.
        EXPECT_THAT(names_in(local / archived.text), ElementsAre("00000000.004", "lastfile.000"));
    }
}

TEST_F(Archiving, ATitleStaysWhenItsConversionFails)
{
    // The failing answer also carries an empty text, which must not replace the title. The file's
    // first line keeps it unconverted.
    server.bend("LOCL_decodeString", {.answer = Answer::with(printserver::to_values(-11, "")), .times = 1});
    EXPECT_THAT(contents(copy_of(add_job(server, "menu")) + "00000000.004"), testing::StartsWith("menu\n"));
}

TEST_F(Archiving, ATextSessionThatTheServerHasLostIsNoRefusal)
{
    server.jobs.set(add_job(server, "menu"), "title", "K\xE4se");
    // The parameter after is the number of calls that still succeed, so 0 hits the first and 1 the
    // second. Just one call fails.
    const auto lose = [&](const char *call, int after) {
        server.bend(call, {.answer = Answer::result(TESSARY_RESULT_LOCL_INVALID_HANDLE), .after = after, .times = 1});
        return archive("menu");
    };
    EXPECT_EQ(lose("LOCL_decodeString", 0).result, TESSARY_RESULT_INVALID_HANDLE); // and not 0 with a garbled title

    // By then the job is archived, and needs the way to its archive.
    for (const char *const call : {"LOCL_decodeString", "LOCL_closeSession"}) {
        const auto [result, name] = lose(call, 1);
        // The failure is reported, yet the name is handed out and the job's attribute leads to the
        // archive.
        EXPECT_EQ(result, TESSARY_RESULT_INVALID_HANDLE);
        EXPECT_EQ(server.jobs.value("menu", "archive path"), local / name + '/') << call;
    }
}

TEST_F(Archiving, NothingIsFinalizedWithoutAWholeDirectory)
{
    add_job(server, "menu");
    // None of these can name a file inside the archive: they lead out of it, stand for a
    // directory, are empty or are missing. The good name before them doesn't save the archive.
    for (const auto &name : std::vector<std::optional<std::string>>{"../out", "", ".", "..", std::nullopt}) {
        list_files({"good", name});
        EXPECT_THAT(archive("menu"), testing::FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, "NULL"));
    }
    server.bend("JOBM_prepareArchiveEx", {.answer = Answer::only(0)});
    for (const bool to_client : {true, false}) EXPECT_EQ(archive("menu", to_client).result, TESSARY_RESULT_PROTOCOL_ERROR);
    list_files({"short"});
    // The file holds the 5 bytes of its text while its length is given as 6, so the download can't
    // be complete.
    server.bend("FT_getFileLength64", {.answer = Answer::with(printserver::to_values(0, int64{6})), .times = 1});
    EXPECT_THAT(archive("menu"), testing::FieldsAre(TESSARY_RESULT_PROTOCOL_ERROR, "NULL"));

    // The missing folder shows at different steps: with a file to fetch as a path that can't be
    // accessed, and without one as a system error.
    folder = local / "missing";
    list_files({"good"});
    EXPECT_EQ(archive("menu").result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    list_files({});
    EXPECT_EQ(archive("menu").result, TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_THAT(names_in(local.path()), IsEmpty());
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty());

    server.forget();
    // An empty folder and one of 1014 characters are refused before anything is sent, as is a
    // missing place for the name. The log was cleared above, so its being empty proves that.
    for (const std::string &bad : {std::string(), std::string(1014, 'f')}) {
        folder = bad;
        EXPECT_EQ(archive("menu").result, TESSARY_RESULT_BAD_PARAM);
    }
    EXPECT_EQ(JOBM_archiveJob(jobs, "menu", 1, 1, 0, "/archive", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_THAT(server.log(), IsEmpty());
}

TEST_F(Archiving, TheOnlyCopyIsOnTheDiskBeforeTheServerMayDropTheJob)
{
    add_container(server, "box", {"a"});
    Texts synced; // behind the number of jobs that had been finalized
    sync_path = [&](const std::string &path) {
        // An entry such as 1/Ovu-box-12345 says that this path was synced after one finalization.
        // Cutting off the folder leaves an empty path for the folder itself.
        synced.push_back(std::to_string(server.log("JOBM_finalizeArchive").size()) + path.substr(folder.size()));
        if (path.ends_with("ctnrlist.000")) return EIO;
        // An EINVAL for a directory has to be tolerated, or no archive could be finished on such a
        // file system. The failure that the test expects comes from the list alone.
        return fs::is_directory(path) ? EINVAL : 0; // as where only files can be synced
    };
    // An archive that isn't full leaves the job on the server, so there is no need to wait for the
    // disk.
    archive("a", true, false);
    EXPECT_THAT(synced, IsEmpty());
    const auto [result, name] = archive("box");
    sync_path = nullptr;
    EXPECT_EQ(result, TESSARY_RESULT_SYSTEM_ERROR); // without its list the container isn't whole, but nothing is removed

    // In sorted order the child's directory comes third: its capital O stands behind the two names
    // that begin with 0 and before the small letters of the rest.
    const std::string box = '/' + name, child = box + '/' + names_in(folder + box).at(2);
    // First the folder and the box are synced, then the box is finalized. The box and the child in
    // it follow before the second finalization, and the box again with its list after that. Each
    // one's files are synced before its own finalization.
    Texts expected{"0", "0" + box, "1" + box, "1" + child, "2" + box, "2" + box + "/ctnrlist.000"};
    for (const std::string &directory : {"0" + box, "1" + child})
        for (const char *const file : {"00000000.000", "00000000.004", "deadf33d.010", "lastfile.000"})
            expected.push_back(directory + '/' + file);
    // The order within a stage is left open, as the leading number already says which syncs came
    // before which finalization.
    EXPECT_THAT(synced, testing::UnorderedElementsAreArray(expected));
}

TEST_F(Archiving, AJobStaysAsItIsWhenItsArchiveDoesNotReachTheDisk)
{
    add_job(server, "menu");
    // An error of 0 stands for a cancel.
    const auto archive_with = [&](const std::string &entry, int error) {
        char *name = nullptr;
        Ticket ticket;
        sync_path = [&](const fs::path &path) {
            // Other files and directories sync without an error, so a failure comes from the entry
            // under test.
            if (path.filename() != entry) return 0;
            // The cancel arrives from inside the sync, which then succeeds. That places it behind
            // the download and before the finalization.
            if (error == 0) NB_cancel(ticket);
            return error;
        };
        JOBM_archiveJob(jobs, "menu", 1, 1, 1, folder.c_str(), &name, ticket);
        // The result has to be waited for before sync_path is emptied, as the operation may still
        // be calling it.
        const TessaryResult result = ticket.result();
        sync_path = nullptr;
        return std::pair(result, taken(name));
    };
    // The folder that receives the archive is synced as well, because the entry of the new
    // directory is stored there.
    const std::string parent = fs::path(folder).filename();
    EXPECT_THAT(archive_with("00000000.000", ENOSPC), testing::Pair(TESSARY_RESULT_DISK_FULL, "NULL"));
    // For a file EINVAL is a real failure, although it is tolerated for a directory.
    EXPECT_THAT(archive_with("lastfile.000", EINVAL), testing::Pair(TESSARY_RESULT_SYSTEM_ERROR, "NULL"));
    EXPECT_THAT(archive_with(parent, EIO), testing::Pair(TESSARY_RESULT_SYSTEM_ERROR, "NULL"));
    EXPECT_THAT(archive_with(parent, 0), testing::Pair(TESSARY_RESULT_CANCELED, "NULL"));
    EXPECT_THAT(names_in(folder), IsEmpty());
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty());
}

TEST_F(Archiving, OnlyTheLastLengthDecides)
{
    add_job(server, "menu");
    const Answer refusal = Answer::result(TESSARY_RESULT_FILE_LOCKED);
    // Refusing the first query alone does no harm. With after set to 1 the first one succeeds and
    // those behind it are refused, and then the archive fails with the refusal's own result.
    server.bend("FT_getFileLength", {.answer = refusal, .times = 1});
    EXPECT_EQ(archive("menu", true, false).result, TESSARY_RESULT_OK);
    server.bend("FT_getFileLength", {.answer = refusal, .after = 1});
    EXPECT_EQ(archive("menu", true, false).result, TESSARY_RESULT_FILE_LOCKED);
}

TEST_F(Archiving, ACancelledDownloadLeavesNothing)
{
    add_job(server, "menu", sample(400'000));
    char *name = nullptr;
    Ticket ticket;
    server.bend("FT_read64", {.hold = true, .after = 4}); // in the middle of the second file
    ASSERT_EQ(JOBM_archiveJob(jobs, "menu", 1, 1, 1, folder.c_str(), &name, ticket), TESSARY_RESULT_OK);
    // The fifth read has to have arrived, so that the cancel falls into a transfer that is under
    // way.
    ASSERT_TRUE(server.wait_for("FT_read64", 5));
    float32 percent = 0;
    // The comma runs the check for its new percentage and then compares it. The progress may lag
    // behind the server's log, so it is polled.
    EXPECT_TRUE(comes_true([&] { return NB_checkTicket(ticket, &percent, nullptr, nullptr), percent > 64; }));
    EXPECT_LT(percent, 65);
    NB_cancel(ticket);
    // The held read is released after the cancel. The other way round, the download could finish
    // first.
    server.release("FT_read64");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(name, nullptr);
    EXPECT_THAT(names_in(folder), IsEmpty());
    EXPECT_EQ(describe(server, "menu"), "menu?");
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty());
}

// None of the steps behind the finalization would be waited for.
TEST_F(Archiving, ACancelBeforeASilentServerLeavesTheJobAsItIs)
{
    add_job(server, "menu");
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("FT_closeSession", {.silent = true, .times = 1}); // whose failure doesn't count
    char *name = nullptr;
    Ticket ticket;
    ASSERT_EQ(JOBM_archiveJob(jobs, "menu", 1, 1, 1, folder.c_str(), &name, ticket), TESSARY_RESULT_OK);
    // Closing the file session follows the last download and precedes the finalization. Waiting
    // for it places the cancel exactly between the two.
    ASSERT_TRUE(server.wait_for("FT_closeSession"));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(names_in(folder), IsEmpty());
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty());
}

TEST_F(Archiving, AServerArchiveShowsTheServersProgressAndCanBeCancelled)
{
    add_job(server, "menu");
    char *name = nullptr;
    Ticket ticket;
    server.bend("JOBM_prepareArchiveEx", {.hold = true, .percent = 50});
    ASSERT_EQ(JOBM_archiveJob(jobs, "menu", 1, 1, 0, "/archive", &name, ticket), TESSARY_RESULT_OK);
    float32 percent = 0;
    // The server's 50 percent shows as 49.5 on the ticket. That value has an exact binary form, so
    // it can be compared with ==.
    EXPECT_TRUE(comes_true([&] { return NB_checkTicket(ticket, &percent, nullptr, nullptr), percent == 49.5F; }));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(server.log("JOBM_finalizeArchive"), IsEmpty());
}

TEST_F(Archiving, AServerArchiveCanBeMadeAgain)
{
    const std::string without_data = server.jobs.add();
    // The second pass finds the job as the first one left it, and has to succeed as well.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(archive(without_data, false).result, TESSARY_RESULT_OK);
}

TEST_F(Archiving, AContainerKeepsItsChild)
{
    add_container(server, "box", {"a"});
    EXPECT_EQ(archive("a", true, false).result, TESSARY_RESULT_OK);
    // A copy that isn't full takes nothing away from the job, so no duplicate was needed and there
    // are still two jobs.
    EXPECT_EQ(server.jobs.ids().size(), 2);
    EXPECT_EQ(archive("a").result, TESSARY_RESULT_OK);
    // The full archive was made of a duplicate, which stands beside the container as a job of its
    // own. The child in the box is untouched.
    EXPECT_THAT(describe(server), ElementsAre("a", "a?(stray)", "box[a]"));

    server.forget();
    // The duplicate's id is checked before use: it may be missing, be the child's own, or be too
    // long with its 73 characters. Going on with the child's own id would archive the child
    // itself.
    for (const Answer &answer : {Answer::only(0), Answer::with(printserver::to_values(0, "a")),
                                 Answer::with(printserver::to_values(0, "box" + std::string(70, 'x')))}) {
        server.bend("JOBM_duplicateJob", {.answer = answer});
        EXPECT_EQ(archive("a").result, TESSARY_RESULT_PROTOCOL_ERROR);
    }
    for (const char *const read : {"JOBM_getJobAttribute", "JOBM_getJobAttributes"}) {
        // A reply that is cut short must not be read as a job without a container, or the child
        // would be archived directly.
        server.bend(read, {.truncate = 1});
        EXPECT_EQ(archive("a").result, TESSARY_RESULT_PROTOCOL_ERROR);
        server.bend(read, {.answer = Answer::result(TESSARY_RESULT_SYSTEM_ERROR)}); // as the client's own lack of memory looks
        EXPECT_EQ(archive("a").result, TESSARY_RESULT_SYSTEM_ERROR);
    }
    // Each of these attempts ended before the server was asked to prepare an archive.
    EXPECT_THAT(server.log("JOBM_prepareArchiveEx"), IsEmpty());
}

TEST_F(Archiving, ARefusedListHidesNoChildren)
{
    add_container(server, "box", {"a"}, "");
    server.bend("JOBM_getJobAttributes", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    // Without its list the container can't be told from a job without children, so archiving and
    // restoring stop with the server's own result. A plain job goes through under the same
    // refusal.
    EXPECT_EQ(archive("box").result, TESSARY_RESULT_BUSY);
    EXPECT_EQ(restore("box").result, TESSARY_RESULT_BUSY);
    EXPECT_EQ(archive(add_job(server, "menu")).result, TESSARY_RESULT_OK);
    EXPECT_THAT(describe(server), ElementsAre("a", "box[a]", "menu?"));
}

TEST_F(Archiving, AChildThatStandsTwiceIsArchivedOnceAndATagWithoutAValueIsNone)
{
    printserver::Attribute list = enlist(server, "box", {add_job(server, "a"), add_job(server, "b"), "a"}, "batch");
    // An entry with a tag and no value names no child and is skipped.
    list.nested->entries.push_back({"3"});
    server.jobs.merge(add_job(server, "box"), {list});
    INIT_forceUnsafeArchiveBehaviour(handle);
    const std::string path = local / archive("box").text;
    // Three finalizations for the box, a and b. The second a adds none, yet both restores bring it
    // back in its place.
    EXPECT_EQ(server.log("JOBM_finalizeArchive").size(), 3);
    EXPECT_EQ(describe(server, restore("box").text), "box[a b a]");
    EXPECT_EQ(describe(server, restore_from(path).text), "box[a b a]");
}

TEST_F(Archiving, AContainerRunsToItsEndAlsoAfterACancel)
{
    add_container(server, "box", {"a", "b"});
    server.jobs.set("b", "title", "b and c");
    // A slash at the end of the folder must not disturb the paths that are built from it.
    folder += '/';
    char *name = nullptr;
    Ticket ticket;
    // The first child passes and the container's second prepare is held, so the operation stands
    // in the middle of its work.
    server.bend("JOBM_prepareArchiveEx", {.hold = true, .after = 1});
    ASSERT_EQ(JOBM_archiveJobEx(jobs, "box", 1, 0, 1, folder.c_str(), &name, false, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_prepareArchiveEx", 2));
    float32 percent = 0;
    int32 count = 0;
    NB_checkTicket(ticket, &percent, &count, nullptr);
    // One of three archives is done, which shows as 33 percent and a count of 1.
    EXPECT_THAT(std::tuple(percent, count), testing::FieldsAre(33, 1));
    EXPECT_EQ(server.jobs.value("box", "container action pending"), "archive");
    NB_cancel(ticket);
    server.release("JOBM_prepareArchiveEx");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    // Both children are listed although the cancel came before b was ready. A line is the child's
    // id, a blank and the directory's name. The name may contain blanks itself, as that of b does,
    // so the id ends at the first one.
    EXPECT_THAT(contents(local / taken(name) + "/ctnrlist.000"), MatchesRegex("a Ovu-a-.{5}\nb Ovu-b and c-.{5}\n"));
    EXPECT_EQ(server.jobs.value("box", "container action pending"), std::nullopt);
    for (const auto &prepare : server.log("JOBM_prepareArchiveEx")) {
        // The first argument is the last one logged, so rbegin is the session and the next one the
        // job. The thumbnail and raster flags follow, and the children get them just as the caller
        // gave them.
        const auto job = prepare.arguments.rbegin() + 1; // they travel last first
        EXPECT_THAT(std::tuple(job[1].number, job[2].number), testing::FieldsAre(1, 0))
            << "thumbnail and raster of " << job->text;
    }
}

TEST_F(Archiving, AContainerThatCannotBeWholeGetsNoChildList)
{
    // The child list separates id and name by a blank, so an id with a blank couldn't be read
    // back. The container is refused before anything is written.
    EXPECT_EQ(archive(add_container(server, "odd", {"with blank"})).result, TESSARY_RESULT_GENERAL_FAILURE);
    EXPECT_THAT(names_in(folder), IsEmpty());

    add_container(server, "box", {"a", "b", "c"});
    server.jobs.remove("b");
    INIT_forceUnsafeArchiveBehaviour(handle); // so the client has the only copies
    const auto [result, name] = archive("box");
    EXPECT_EQ(result, TESSARY_RESULT_JOB_NOT_FOUND);
    // Five entries are the container's own four files and the directory of a. The run stops at the
    // missing b, so c isn't fetched, and there is no list that would make the archive look
    // complete.
    EXPECT_THAT(names_in(local / name), testing::AllOf(testing::SizeIs(5), testing::Not(testing::Contains("ctnrlist.000"))));
    EXPECT_EQ(describe(server, "c"), "c");
    EXPECT_EQ(server.jobs.value("box", "container action pending"), std::nullopt);

    // A second attempt has nothing left to archive, and doesn't pass for a whole one.
    add_job(server, "b");
    EXPECT_EQ(archive("box").result, TESSARY_RESULT_ITEM_NOT_FOUND);
    // The failed second attempt leaves no directory of its own, and the first one, with what may
    // be the only copies, stays.
    EXPECT_THAT(names_in(folder), ElementsAre(name));
}

TEST(ArchivingDisturbed, AContainerLosesItsMarkAlsoWhenTheConnectionBreaks)
{
    Stage stage({.automatic = true});
    Archiver archiver(stage);
    stage.server.bend("JOBM_finalizeArchive", {.cut = printserver::Bend::Cut::before_reply});
    // The delay keeps the new connection from being ready at once, so removing the mark has to
    // wait for it.
    stage.server.bend("FEAT_getFeatureList", {.delay = std::chrono::milliseconds(300)}); // it isn't back at once
    EXPECT_EQ(archiver.archive(add_container(stage.server, "box", {"a"})).result, TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(stage.server.jobs.value("box", "container action pending"), std::nullopt);
}

constexpr ConnectionOptions disturbed{.automatic = true, .encrypted = true, .copied_inputs = true};

// The session belongs to the local archiver, so it is closed on return, after the round has
// finished with the ticket.
Made archive_in(Round &round, const char *job, bool to_client)
{
    Archiver archiver(round);
    const char *const path = to_client ? archiver.folder.c_str() : "/archive";
    return made_in(round, [&](char **name, TessaryNBTicket *ticket) {
        return JOBM_archiveJob(archiver.jobs, job, 1, 1, to_client, path, name, ticket);
    });
}

// The sources in the archives below the folder, sorted.
Texts sources_in(const fs::path &folder)
{
    Texts sources;
    // The search goes down into subdirectories, because the children's archives lie inside their
    // container's. The order of such an iteration is unspecified, so the result is sorted to be
    // comparable.
    for (const auto &entry : fs::recursive_directory_iterator(folder))
        if (entry.path().filename() == "00000000.000") sources.push_back(contents(entry.path()));
    std::ranges::sort(sources);
    return sources;
}

void expect_data_somewhere(Round &round, const std::string &job)
{
    // The server's copy is enough. If it is gone or differs, the same bytes have to be in an
    // archive on the client.
    if (round.server.printing.data(job) == data_for(job)) return;
    EXPECT_THAT(sources_in(round.local.path()), testing::Contains(data_for(job)));
}

// As a restore finds it that comes later, over a connection of its own.
std::string restored_later(Round &round, const std::function<Made(Archiver &)> &restore)
{
    // A server that is gone has to run again first. The fresh connection then carries nothing over
    // from the disturbed one.
    if (round.fault == Fault::gone) round.server.start();
    const Connection connection(round.server);
    Archiver archiver(round, connection);
    return describe(round.server, restore(archiver).text);
}

TEST(ArchivingDisturbed, TheJobIsWholeSomewhereAndArchivedOnceAtMost)
{
    sweep(all_faults, disturbed, [](Round &round) {
        round.server.jobs.set(add_job(round.server, "menu", data_for("K\xE4se")), "title", "K\xE4se");
        const Made archived = archive_in(round, "menu", true);
        const Texts archives = names_in(round.local.path());
        // A finalization that was repeated after a lost answer could act on a job that has already
        // been dropped.
        EXPECT_LE(round.server.log("JOBM_finalizeArchive").size(), 1);
        // Without an archive on the client the operation must have failed, and the job must still
        // be complete on the server.
        if (archives.empty()) {
            EXPECT_NE(archived.result, TESSARY_RESULT_OK);
            EXPECT_EQ(describe(round.server, "menu"), "K\xE4se");
            return;
        }
        // Even a failed operation has to hand out the name if a directory is left, or the caller
        // couldn't find the copy.
        ASSERT_THAT(archives, ElementsAre(archived.text));
        const std::string path = round.local / archived.text + '/';
        EXPECT_EQ(restored_later(round, [&](Archiver &later) { return later.restore_from(path); }), "K\xE4se");

        const bool knows_the_way = round.server.jobs.value("menu", "archive path") == path;
        // A lost answer about the conversion of texts is no reason to leave the job without its
        // path.
        if (round.failed.starts_with("LOCL_") && round.is_among(lost_answers)) {
            EXPECT_TRUE(knows_the_way);
        }

        // A title or a path that the server won't convert stays as it is.
        const bool may_stay = round.failed.starts_with("LOCL_") && round.is_among({Fault::refusal, Fault::no_outputs});
        // The value is true if the conversion is there or was refused in this round, so a refused
        // conversion doesn't make the end state differ from an undisturbed one.
        const bool is_converted = archived.text.starts_with("Ovu-K\xC3\xA4se-") &&
                                  round.server.jobs.value("menu", "UTF8 archive path") == "\xEF\xBB\xBF" + path;
        round.expect_whole_work(archived.result, std::tuple(may_stay || is_converted, names_in(path), knows_the_way,
                                                            round.server.jobs.value("menu", "is archived on client?"),
                                                            names_in(round.server.files.place("/archive")).size()));
    });
}

// The mark "container action pending" only informs, so it may be left.
TEST(ArchivingDisturbed, AContainerKeepsItsChildren)
{
    sweep(all_faults, disturbed, [](Round &round) {
        INIT_forceUnsafeArchiveBehaviour(round.handle); // so the client has the only copies
        add_container(round.server, "box", {"a"}, "");
        const Made archived = archive_in(round, "box", true);
        for (const char *const job : {"box", "a"}) expect_data_somewhere(round, job);
        // The pattern accepts both jobs with or without the question mark, but no box that has
        // lost its child.
        EXPECT_THAT(describe(round.server, "box"), MatchesRegex(R"(box\??\[a\??\])"));
        // After a failure it is enough that the data exists somewhere. A reported success has to
        // restore the whole container from the client's folder.
        if (archived.result != TESSARY_RESULT_OK) return;
        EXPECT_EQ(restored_later(round, [&](Archiver &later) { return later.restore_from(round.local / archived.text); }),
                  "box[a]");
    });
}

TEST(ArchivingDisturbed, AChildStaysInItsContainer)
{
    sweep(all_faults, disturbed, [](Round &round) {
        add_container(round.server, "box", {"a"});
        const TessaryResult result = archive_in(round, "a", false).result;
        // This holds whatever the result was: the archive is made of a duplicate, and a
        // disturbance on the way must not reach the child in the box.
        EXPECT_EQ(describe(round.server, "box"), "box[a]");
        round.expect_whole_work(result, std::pair(describe(round.server), sources_in(round.server.files.folder())));
    });
}

} // namespace
