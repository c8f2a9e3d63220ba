// Jobs and containers out of archives, new sources, and the deletion of archives.
#include <future>

#include <sys/stat.h>
#include <unistd.h>

#include <zorp10/ft.h>
#include <zorp10/init.h>

#include "archive_stage.h"
#include "comes_true.h"
#include "foreign_share.h"

// It stands in front of the system's, which finds nothing when a call removes its directory in that moment.
[[gnu::visibility("default")]] char *realpath(const char *path, char *)
{
    // Must not call realpath(), which would be this function again.
    if (!std::strstr(path, "/impose.")) return canonicalize_file_name(path);
    errno = ENOENT;
    return nullptr;
}

namespace {

using namespace std::string_literals;
using testing::FieldsAre;

// Adds to the archive fixture a session for files, which deletions need beside the one for jobs,
// and helpers for the two calls that only these tests use: deleting a job's archive and making a
// new job from a new source.
class Restoring : public ArchiveTest {
protected:
    struct Deleted {
        TessaryResult result;
        int32 syscode;
    };
    Deleted delete_archive(const std::string &job)
    {
        // Neither 0 nor -1, the values that the tests expect, so a call that leaves it alone is
        // noticed.
        int32 syscode = 7;
        const Made path =
            made([&](char **out) { return JOBM_deleteArchivePath(jobs, files, job.c_str(), out, &syscode, nullptr); });
        // The path is handed out whether or not the deletion succeeds, so this holds for refused
        // paths too. "NULL" stands for a null pointer.
        EXPECT_EQ(path.text, server.jobs.value(job, "archive path").value_or("NULL"));
        return {path.result, syscode};
    }
    Made replace(const char *job, const std::string &source)
    {
        return made(
            [&](char **id) { return JOBM_duplicateAndReplaceSource2(jobs, job, source.c_str(), folder.c_str(), id, nullptr); });
    }

    // As a member of the derived class it is closed before anything in the base class is
    // destroyed.
    OpenSession files{handle, FT_openSession, FT_closeSession};
};

TEST_F(Restoring, JobsAndContainersComeBackFromBothKindsOfArchive)
{
    for (const bool on_client : {true, false}) {
        SCOPED_TRACE(on_client);
        // The second round uses the same ids again, so the jobs of the first have to go.
        for (const std::string &id : server.jobs.ids()) server.jobs.remove(id);
        for (const std::string &job : {add_job(server, "menu"), add_container(server, "box", {"a", "b"})})
            ASSERT_EQ(archive(job, on_client).result, TESSARY_RESULT_OK);
        EXPECT_THAT(describe(server), ElementsAre("a?", "b?", "box?[a? b?]", "menu?"));
        EXPECT_EQ(describe(server, restore("menu").text), "menu");
        EXPECT_EQ(describe(server, restore("box").text), "box[a b]");
        EXPECT_EQ(describe(server, restore("a").text), "a");
        // This form brings the child back as "a(stray)", where restore() gave a plain "a", so the
        // two cannot stand in for each other with children.
        const Made child = made([&](char **id) { return JOBM_unarchiveJob_s(jobs, "a", id, nullptr); });
        EXPECT_EQ(describe(server, child.text), "a(stray)");
        EXPECT_EQ(describe(server, restore_from(*server.jobs.value("menu", "archive path"), on_client).text), "menu");

        EXPECT_THAT(delete_archive("menu"), FieldsAre(TESSARY_RESULT_OK, 0));
        EXPECT_NE(restore("menu").result, TESSARY_RESULT_OK);
        // Works on the client's disk alone and takes the children's directories along, so the
        // folder is empty after both rounds.
        EXPECT_EQ(JOBM_deleteLocalArchiveDir(jobs, "box", nullptr), on_client ? 0 : TESSARY_RESULT_ACTION_NOT_SUPPORTED);
        EXPECT_THAT(names_in(folder), IsEmpty());
    }
    // Uploads pass through temporary directories on the server, and none may outlive its call.
    EXPECT_THAT(names_in(server.files.folder()), testing::Not(testing::Contains(testing::StartsWith("tmp-"))));
}

TEST_F(Restoring, TheServerListsItsArchives)
{
    const std::string name = archive(add_job(server, "menu"), false).text;
    char **titles = nullptr, **paths = nullptr;
    uint64 *times = nullptr;
    int32 count = 0;
    // The paths come back with the folder in front and a slash behind, in the form that the jobs'
    // own attribute has.
    ASSERT_EQ(JOBM_getRemoteArchiveList(jobs, "/archive", &titles, &times, &paths, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(taken(titles, count), ElementsAre("menu"));
    EXPECT_THAT(taken(times, count), ElementsAre(testing::Gt(0U)));
    EXPECT_THAT(taken(paths, count), ElementsAre("/archive/" + name + '/'));
}

TEST_F(Restoring, AJobGetsTheTitleThatItHasNow)
{
    archive(add_job(server, "menu"));
    // The archive was written under "menu", so the new title can only come from the archived job
    // that is still on the server.
    server.jobs.set("menu", "title", "renamed");
    EXPECT_EQ(server.jobs.value(restore("menu").text, "title"), "renamed");
}

TEST_F(Restoring, AMergedDocumentIsMergedAgain)
{
    const std::string path = copy_of(add_container(server, "box", {"a", "b"}, "merge"));
    server.forget();
    char *id = nullptr;
    Ticket ticket;
    ASSERT_EQ(JOBM_unarchiveFromPath2(jobs, true, path.c_str(), &id, true, ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    int32 count = 0;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    // As many as the jobs that were made: the box and its two children.
    EXPECT_EQ(count, 3);
    EXPECT_EQ(describe(server, taken(id)), "box?[a b]");
    const auto before = server.log("JOBM_updateMergedDocumentJob").at(0).arguments.at(2).items;
    EXPECT_THAT(before, ElementsAre(testing::Field(&Value::text, "b"), testing::Field(&Value::text, "a"))); // the tree's order
    // The list of children is read on the client to find their directories; it is not one of the
    // job's files.
    for (const auto &write : server.log("FT_write64"))
        EXPECT_THAT(write.arguments.at(3).text, Not(testing::EndsWith("ctnrlist.000")));

    // A server without this call still gets its container back, only not merged.
    server.bend("JOBM_updateMergedDocumentJob", {.not_offered = true});
    EXPECT_EQ(restore_from(path).result, TESSARY_RESULT_OK);
    for (const char *const call : {"JOBM_updateMergedDocumentJob", "JOBM_setJobAttributes", "JOBM_setJobAttribute"}) {
        server.bend(call, {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 1});
        // The job exists by the time one of these calls fails, so its id is handed out along with
        // the error. Otherwise the caller could not find the job that was left behind.
        EXPECT_THAT(restore_from(path), FieldsAre(TESSARY_RESULT_BUSY, testing::StartsWith("job."))) << call;
    }
}

TEST_F(Restoring, ChildrenKeepAnOrderThatTheirTagsDoNotTell)
{
    for (const std::string type : {"", "batch", "merge"}) {
        // By name they would come as back, cover, inside, so sorting cannot give the right order
        // by chance. The type in each name keeps the three rounds apart, as their jobs stay on the
        // server.
        const Texts children{"cover" + type, "inside" + type, "back" + type};
        const std::string box = add_container(server, "box" + type, {children[0], children[1]}, type.c_str());
        server.jobs.merge(box, {{"containerJob", {}, Attributes{{"9", add_job(server, children[2])}}}}); // behind a gap
        archive(box);
        const std::string path = *server.jobs.value(box, "archive path");
        const Made with_action = made([&](char **id) {
            return JOBM_unarchiveFromClientWithAction(jobs, path.c_str(), TESSARY_JOBACTION_HOLD, id, nullptr);
        });
        // Three ways to the same archive: by its path, by its path with an action, and by the
        // job's id. Each has to read the order from the archive and pass it on.
        for (const std::string &id : {restore_from(path).text, with_action.text, restore(box).text}) {
            Texts titles;
            const Attributes job = server.jobs.attributes(id);
            for (const auto &child : job.find("containerJob")->nested->entries)
                titles.push_back(*server.jobs.value(*child.value, "title"));
            EXPECT_EQ(titles, children);
        }
    }
}

TEST_F(Restoring, ABusyServerIsNotWaitedForAtEachChildThatIsSetFree)
{
    archive(add_container(server, "box", {"a", "b"}), false);
    server.forget();
    // Two requests succeed, for the children, and the third, for the box, is refused. Both
    // children then have to be set free, and the server keeps the first of those calls waiting.
    server.bend("JOBM_unarchiveJob", {.answer = Answer::result(TESSARY_RESULT_BUSY), .after = 2});
    server.bend("JOBM_setJobAttribute", {.hold = true});
    handle->timeout_seconds = 1;
    // The refusal is reported, not the timeout that follows it while cleaning up. One request in
    // the log for two children shows that the second of waiting is not spent on each.
    EXPECT_EQ(restore("box").result, TESSARY_RESULT_BUSY);
    EXPECT_EQ(server.log("JOBM_setJobAttribute").size(), 1);
    server.release("JOBM_setJobAttribute");
}

TEST_F(Restoring, ABadChildListRestoresNoContainer)
{
    const std::string outside = archive(add_job(server, "outside"), true, false).text;
    const std::string path = copy_of(add_container(server, "box", {"a", "b"}));
    // The list has a line for each child, with its id and its directory. Without the first line,
    // "second" names b alone.
    const std::string list = contents(path + "ctnrlist.000"), second = list.substr(list.find('\n') + 1);
    for (const std::string &id : server.jobs.ids()) server.jobs.remove(id);

    // One line too few, one too many, and a last line that is cut short. Then come directories
    // that lead out of the box, one with a zero byte behind the dots, an empty one and none at
    // all. Each is found before any job is made.
    for (const std::string &bad : {second, list + second, list.substr(0, list.size() - 1), second + "a ../" + outside + '\n',
                                   second + "a ..\n", second + "a ..\0x\n"s, second + "a \n", second + "a\n"}) {
        fill(path + "ctnrlist.000", bad);
        EXPECT_THAT(restore_from(path), FieldsAre(TESSARY_RESULT_GENERAL_FAILURE, "NULL")) << bad;
    }
    fs::remove(path + "ctnrlist.000");
    EXPECT_EQ(restore_from(path).result, TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_THAT(describe(server), IsEmpty());

    // The number of lines is right, so this passes the first check, and b is restored. Only then
    // does a turn out to have no directory. No container is made, and b stays as a job of its own.
    fill(path + "ctnrlist.000", second + second);
    EXPECT_THAT(restore_from(path), FieldsAre(TESSARY_RESULT_ITEM_NOT_FOUND, "NULL"));
    EXPECT_THAT(describe(server), ElementsAre("b"));
}

TEST_F(Restoring, NothingIsSentForAJobWithoutAnId)
{
    const std::string box = copy_of(add_container(server, "box", {"a"})), child = copy_of("a");
    const std::string single = copy_of(add_job(server, "menu"));
    server.forget();
    // An answer of 0 alone lacks the id that belongs to it, which is a protocol error even for a
    // single job.
    server.bend("JOBM_unarchiveFromPath", {.answer = Answer::only(0)});
    EXPECT_EQ(restore_from(single).result, TESSARY_RESULT_PROTOCOL_ERROR);
    // Now the id is there but null. A single job needs no further call, so this passes as success.
    // The box, its child and a job with an action do need one, and without an id they have to
    // stop.
    server.bend("JOBM_unarchiveFromPath", {.answer = Answer::result(0)});
    EXPECT_THAT(restore_from(single), FieldsAre(TESSARY_RESULT_OK, "NULL"));
    for (const std::string &path : {box, child}) EXPECT_EQ(restore_from(path).result, TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(JOBM_unarchiveFromClientWithAction(jobs, single.c_str(), TESSARY_JOBACTION_PRINT, nullptr, nullptr),
              TESSARY_RESULT_PROTOCOL_ERROR);
    for (const char *const call : {"JOBM_setJobAttribute", "JOBM_setJobAttributes", "JOBM_performAction"})
        EXPECT_THAT(server.log(call), IsEmpty()) << call;
}

TEST_F(Restoring, ADirectoryThatCannotBeListedWholeIsNotUploaded)
{
    const std::string path = copy_of(add_job(server, "menu"));
    // A link to nothing cannot be examined. Passing over it would restore a job that lacks a file
    // without a word.
    fs::create_symlink("nowhere", path + "raster");
    EXPECT_EQ(restore_from(path).result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(JOBM_unarchiveFromPath_s(jobs, true, (path + "missing").c_str(), nullptr, nullptr), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(JOBM_unarchiveFromPath_s(jobs, true, "", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_THAT(server.log("FT_write64"), IsEmpty());
}

TEST_F(Restoring, NothingIsSentOfAnArchiveThatHasMoreThanItsOwnFiles)
{
    // The archive that the links below lead to. If one were followed, its title or its data would
    // turn up on the server.
    const std::string other = copy_of(add_job(server, "private"));
    const std::string box = local / archive(add_container(server, "box", {"a"})).text;
    // The attribute ends in a slash, so parent_path() takes off just that. Renaming and linking
    // need the name without it.
    const std::string child = fs::path(*server.jobs.value("a", "archive path")).parent_path();
    fs::create_directory_symlink(box, local / "link");

    // A file that is another archive's file, a file that is a directory, a pipe that would block
    // its reader, a child's file, and a child's whole directory.
    const std::pair<std::string, std::optional<std::string>> cases[] = {
        {box + "/00000000.000", other + "00000000.000"},
        {box + "/deadf33d.010", other + "00000000.000"},
        {box + "/00000000.000", other},
        {box + "/00000000.004", other},
        {box + "/lastfile.000", std::nullopt}, // a pipe
        {child + "/00000000.000", other + "00000000.000"},
        {child, other},
    };
    for (const auto &[entry, target] : cases) {
        SCOPED_TRACE(entry);
        // The true entry waits aside and returns at the end of the round, so each case changes one
        // thing in an otherwise whole archive.
        fs::rename(entry, local / "aside");
        ASSERT_EQ(target ? symlink(target->c_str(), entry.c_str()) : mkfifo(entry.c_str(), 0600), 0);
        server.forget();
        EXPECT_THAT(restore_from(box), FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, "NULL"));
        // Not one request, so the whole tree, children included, is checked before the server
        // hears of it. The next call goes by the job's id and has to ask the server for the path,
        // so the log is looked at first.
        EXPECT_THAT(server.log(), IsEmpty());
        EXPECT_THAT(restore("box"), FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, "NULL"));
        EXPECT_THAT(server.jobs.ids({{"title", "private"}}), ElementsAre("private"));
        fs::remove(entry);
        fs::rename(local / "aside", entry);
    }
    // A link that the caller names himself is followed; only links inside an archive are refused.
    EXPECT_EQ(describe(server, restore_from(local / "link").text), "box[a]");
}

TEST_F(Restoring, ALinkThatComesAfterTheCheckIsNotFollowedEither)
{
    const std::string other = copy_of(add_job(server, "private"));
    add_container(server, "box", {"a"});
    // The first request of the upload. Held here, the call has checked the local files but not
    // sent them.
    const char *const call = "FT_mktmpdir";
    // The child's directory gives way to a link, and then its source does.
    const std::pair<std::string, TessaryResult> cases[] = {{"", TESSARY_RESULT_OK},
                                                           {"/00000000.000", TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH}};
    for (const auto &[name, result] : cases) {
        // The child's directory is third in the sorted names: two files with 00000000 come before
        // it, and its capital O comes before the small letters of the rest.
        const std::string box = copy_of("box"), entry = box + names_in(box).at(2) + name;
        server.forget();
        server.bend(call, {.hold = true, .times = 1});
        char *id = nullptr;
        Ticket ticket;
        ASSERT_EQ(JOBM_unarchiveFromPath(jobs, true, box.c_str(), &id, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for(call));
        fs::rename(entry, local / "aside");
        fs::create_symlink(other + name, entry);
        server.release(call);
        EXPECT_EQ(ticket.result(), result);
        // With the directory exchanged, the box still holds a itself and not the private job, so
        // the directory that was checked is the one that is read. With the file exchanged, the
        // whole call fails and leaves no job.
        EXPECT_EQ(describe(server, taken(id)), result == TESSARY_RESULT_OK ? "box[a]" : "no job");
        fs::remove_all(local / "aside");
    }
}

TEST_F(Restoring, FilesThatTheServerMayStillReadStay)
{
    const std::string path = copy_of(add_job(server, "menu"));
    // After a timeout the request may still be at work on the server, so the uploaded files have
    // to stay. The other three results end the matter, and the files are deleted.
    for (const auto &[result, stay] : {std::pair(TESSARY_RESULT_TIMEOUT, true),
                                       {TESSARY_RESULT_INVALID_HANDLE, false},
                                       {TESSARY_RESULT_SYSTEM_ERROR, false},
                                       {TESSARY_RESULT_PROTOCOL_ERROR, false}}) {
        server.bend("JOBM_unarchiveFromPath", {.answer = Answer::result(result), .times = 1});
        EXPECT_EQ(restore_from(path).result, result);
        EXPECT_EQ(exists(server.files.place(server.log("JOBM_unarchiveFromPath").back().arguments.at(1).text)), stay);
    }
}

TEST_F(Restoring, AnActionFollowsAndACancelledCallCleansUp)
{
    const std::string path = copy_of(add_job(server, "menu"));
    // Takes a plain number, so that 99, which is no action, can be passed too.
    const auto restore_and = [&](int action) {
        return made([&](char **id) {
            return JOBM_unarchiveFromClientWithAction(jobs, path.c_str(), static_cast<TessaryJobAction>(action), id, nullptr);
        });
    };
    EXPECT_EQ(server.jobs.value(restore_and(TESSARY_JOBACTION_HOLD).text, "status"), "held");
    // The action comes after the restoring, so even a bad one leaves a new job, and its id is
    // handed out.
    EXPECT_THAT(restore_and(99), FieldsAre(TESSARY_RESULT_BAD_PARAM, testing::StartsWith("job.")));
    server.forget();
    // The job is not finished when this call fails, so it must not go on to be printed.
    server.bend("JOBM_setJobAttribute", {.answer = Answer::result(TESSARY_RESULT_INVALID_HANDLE), .times = 1});
    EXPECT_THAT(restore_and(TESSARY_JOBACTION_PRINT), FieldsAre(TESSARY_RESULT_INVALID_HANDLE, testing::StartsWith("job.")));
    EXPECT_THAT(server.log("JOBM_performAction"), IsEmpty());

    server.forget();
    server.bend("FT_write64", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(JOBM_unarchiveFromClientWithAction(jobs, path.c_str(), TESSARY_JOBACTION_HOLD, nullptr, ticket), TESSARY_RESULT_OK);
    // Only now is the temporary directory sure to exist on the server. Cancelling earlier might
    // leave nothing to clean up, and the one FT_rmrfdir below would prove nothing.
    ASSERT_TRUE(server.wait_for("FT_write64"));
    NB_cancel(ticket);
    server.release("FT_write64");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(server.log("FT_rmrfdir").size(), 1);
}

TEST_F(Restoring, AServersPathReachesNothingButArchives)
{
    fs::create_directory(local / "letters");
    fill(local / "letters/private", "text");
    // Has the beginning of an archive's name, but is a link to a directory that is none.
    fs::create_directory_symlink("letters", local / "Ovu-link");
    fs::create_directory(local / "Ovu-real");
    add_job(server, "menu");
    // All of these come from the server, which the client must not take at its word: a plain
    // directory, a file, a link, ways out through a true archive directory, and paths with no
    // usable name at their end.
    for (const std::string &path : {local / "letters/", local / "letters/private", local / "Ovu-link/",
                                    local / "Ovu-real/../letters", local / "Ovu-real/..", "////"s, "/ab"s}) {
        SCOPED_TRACE(path);
        server.jobs.merge("menu", {{"archive path", path}, {"is archived on client?", "yes"}});
        EXPECT_EQ(restore("menu").result, TESSARY_RESULT_ITEM_NOT_FOUND);
        EXPECT_EQ(JOBM_deleteLocalArchiveDir(jobs, "menu", nullptr), TESSARY_RESULT_ACTION_NOT_SUPPORTED);
        EXPECT_THAT(delete_archive("menu"), FieldsAre(TESSARY_RESULT_ACTION_NOT_SUPPORTED, 0));
    }
    EXPECT_EQ(contents(local / "letters/private"), "text");

    // Nothing is there, so there is nothing to delete, and that counts as success in both calls.
    server.jobs.set("menu", "archive path", local / "gone");
    EXPECT_EQ(JOBM_deleteLocalArchiveDir(jobs, "menu", nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(delete_archive("menu"), FieldsAre(TESSARY_RESULT_OK, 0));
    // Without a value it is unknown on which side the archive lies, so even a proper directory is
    // left alone.
    server.jobs.merge("menu", {{"archive path", local / "Ovu-real"}, {"is archived on client?"}});
    EXPECT_EQ(delete_archive("menu").result, TESSARY_RESULT_ACTION_NOT_SUPPORTED);
    // No name is left behind the folder. The call succeeds, but no FT_rmrfdir may go out, since it
    // would take the folder with all its archives.
    server.jobs.merge("menu", {{"archive path", "/archive//"}, {"is archived on client?", "no"}});
    EXPECT_EQ(delete_archive("menu").result, TESSARY_RESULT_OK);
    EXPECT_THAT(server.log("FT_rmrfdir"), IsEmpty());
}

TEST_F(Restoring, OnlyTwoOfTheDeletionsTakeAContainersChildren)
{
    const std::string name = archive(add_container(server, "box", {"a"})).text;
    // Removes one level only, so the children's directories stop it, with -1 as the system's code.
    // The child's own archive is still whole afterwards, as the next line shows.
    EXPECT_THAT(delete_archive("box"), FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, -1));
    EXPECT_EQ(describe(server, restore("a").text), "a");
    EXPECT_EQ(JOBM_deleteClientArchivePath(nullptr, "", nullptr), TESSARY_RESULT_BAD_PARAM);
    // Would delete the folder around the archive.
    EXPECT_EQ(JOBM_deleteClientArchivePath((local / name).c_str(), "..", nullptr), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(JOBM_deleteClientArchivePath(folder.c_str(), name.c_str(), nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(names_in(folder), IsEmpty());
}

TEST_F(Restoring, ANewSourceMakesANewJob)
{
    // The number returns in the name of the server's directory, jobmarch17, which has to be gone
    // at the end.
    server.jobs.set(add_job(server, "menu"), "PQM ID", "17");
    fill(local / "new", sample(300'000));
    // Left over from an earlier call, under the name that the new call uses for its own directory.
    // The link in it has the name of the job's source file; writing through it would make a file
    // "victim" in the folder.
    fs::create_directory(local / "impose.menu");
    fill(local / "impose.menu/leftover", "old");
    fs::create_symlink("../victim", local / "impose.menu/00000000.000");
    const auto [result, id] = replace("menu", local / "new");
    ASSERT_EQ(result, TESSARY_RESULT_OK);
    EXPECT_TRUE(server.printing.data(id) == sample(300'000));
    EXPECT_THAT(describe(server), ElementsAre("menu", "menu?"));
    EXPECT_EQ(server.log("FT_delete").size(), 3); // one before each upload
    // Neither the old directory nor a "victim" is there, so the leftovers were removed and not
    // written through.
    EXPECT_THAT(names_in(folder), ElementsAre("new"));
    EXPECT_FALSE(exists(server.files.place("/not-scsi0/jobmarch17")));

    // The older form is given no folder and takes the current one, so "new" is found and the work
    // is done here.
    fs::current_path(folder); // where the older form works
    const Made second = made([&](char **out) { return JOBM_duplicateAndReplaceSource(jobs, "menu", "new", out, nullptr); });
    // Leaves the scratch folder before it is deleted.
    fs::current_path("/");
    ASSERT_EQ(second.result, TESSARY_RESULT_OK);
    EXPECT_TRUE(server.printing.data(second.text) == sample(300'000));
    EXPECT_THAT(names_in(folder), ElementsAre("new"));
}

TEST_F(Restoring, JobsOfTwoServersWithOneIdKeepTheirFilesApart)
{
    Stage other;
    OpenSession others_jobs(other.handle, JOBM_openSession, JOBM_closeSession);
    // The same folder spelled in another way, so comparing the two texts would not show that both
    // calls want one directory.
    const std::string source = local / "new", same_folder = folder + '/';
    fill(source, "text");
    for (printserver::WholeServer *const one : {&server, &other.server}) add_job(*one, "menu");
    // Stops the first call while it is fetching the job's files, with its directory in use.
    server.bend("FT_read64", {.hold = true});
    char *id = nullptr, *others_id = nullptr;
    Ticket ticket, others_ticket;
    ASSERT_EQ(JOBM_duplicateAndReplaceSource2(jobs, "menu", source.c_str(), folder.c_str(), &id, ticket), 0);
    ASSERT_TRUE(server.wait_for("FT_read64"));
    ASSERT_EQ(
        JOBM_duplicateAndReplaceSource2(others_jobs, "menu", source.c_str(), same_folder.c_str(), &others_id, others_ticket), 0);
    // The second call has not even asked its server to prepare the files, so it waits for the
    // first and does not fail. Once the first goes on, both succeed.
    EXPECT_FALSE(other.server.wait_for("JOBM_prepareArchiveEx", 1, std::chrono::milliseconds(300)));
    server.release("FT_read64");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(others_ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(server.printing.data(taken(id)), "text");
    EXPECT_EQ(other.server.printing.data(taken(others_id)), "text");
}

TEST_F(Restoring, ASourceCanBeReplacedAgainWhereAllBelongsToAnotherUser)
{
    add_job(server, "menu");
    fill(local / "new", "text");
    on_foreign_share = true;
    // The second time shows that the first removed its directory, and that a call accepts the one
    // it has just made although the owner looks wrong.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(replace("menu", local / "new").result, TESSARY_RESULT_OK);
    EXPECT_THAT(names_in(folder), ElementsAre("new"));
    // This one was there before the call and seems to be another user's, so it is neither emptied
    // nor used.
    fs::create_directory(local / "impose.menu");
    EXPECT_EQ(replace("menu", local / "new").result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    // Holds for the whole process, so it has to be reset for the tests that follow.
    on_foreign_share = false;
}

TEST_F(Restoring, AReplacementThatCannotBeMadeTouchesNothing)
{
    // An empty number names no directory on the server, so no deletion may be sent for one, as the
    // last check makes sure.
    server.jobs.set(add_job(server, "menu"), "PQM ID", "");
    fs::create_directory(local / "letters");
    fill(local / "letters/new", "text");
    EXPECT_EQ(replace("menu", local / "missing").result, TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(replace("menu", local / "letters").result, TESSARY_RESULT_ITEM_NOT_FOUND);
    // The id becomes part of a directory's name. "impose.menu/../letters" would lead into the
    // letters, which would then be cleared.
    EXPECT_EQ(replace("menu/../letters", local / "letters/new").result, TESSARY_RESULT_BAD_PARAM);
    // The server names the files to fetch, and this one would be written outside the working
    // directory.
    list_files({"../out"});
    EXPECT_EQ(replace("menu", local / "letters/new").result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_THAT(names_in(folder), ElementsAre("letters"));

    list_files({"raster"});
    server.bend("FT_getFileLength64", {.answer = Answer::with(printserver::to_values(0, int64{6}))}); // one more than it has
    EXPECT_EQ(replace("menu", local / "letters/new").result, TESSARY_RESULT_PROTOCOL_ERROR);

    server.straighten("JOBM_prepareArchiveEx");
    // The working directory's name is taken by a link. Clearing it by that name would delete the
    // letters, so the call fails and "new" is still there.
    fs::create_directory_symlink("letters", local / "impose.menu");
    EXPECT_EQ(replace("menu", local / "letters/new").result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_THAT(names_in(local / "letters"), ElementsAre("new"));
    EXPECT_THAT(describe(server), ElementsAre("menu"));
    EXPECT_THAT(server.log("FT_rmrfdir"), IsEmpty());
}

constexpr ConnectionOptions disturbed{.automatic = true, .copied_inputs = true};

TEST(ReplacingDisturbed, TheNewJobIsWholeAndTheOldOneAsItWas)
{
    sweep(all_faults, disturbed, [](Round &round) {
        Archiver archiver(round);
        add_job(round.server, "menu", "old pages");
        // A pipe, which a repetition would find empty.
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        // The whole text goes into the pipe before anyone reads it, so it has to fit into the
        // pipe's buffer. Closing the writing end then lets the call see the end of the file.
        fill("/dev/fd/" + std::to_string(ends[1]), data_for("menu"));
        close(ends[1]);
        const std::string source = "/dev/fd/" + std::to_string(ends[0]);
        const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
            return JOBM_duplicateAndReplaceSource2(archiver.jobs, "menu", source.c_str(), archiver.folder.c_str(), nullptr,
                                                   ticket);
        });
        close(ends[0]);
        round.expect_whole_work(result, describe(round.server));
        // The old job has pages of its own and shows as "menu?"; a plain "menu" is the new one. It
        // may be missing after a fault, but there are never two.
        EXPECT_THAT(describe(round.server), testing::AnyOf(ElementsAre("menu?"), ElementsAre("menu", "menu?")));
        EXPECT_EQ(round.server.printing.data("menu"), "old pages");
        EXPECT_THAT(names_in(archiver.folder), IsEmpty());
    });
}

TEST(ReplacingDisturbed, AnIdlePipeHoldsNoCancelledCallWhoseServerHasGone)
{
    Stage stage({.automatic = true});
    Archiver archiver(stage);
    add_job(stage.server, "menu");
    const std::string source = stage.local / "pipe";
    ASSERT_EQ(mkfifo(source.c_str(), 0600), 0);
    Ticket ticket;
    ASSERT_EQ(JOBM_duplicateAndReplaceSource2(archiver.jobs, "menu", source.c_str(), archiver.folder.c_str(), nullptr, ticket),
              0);
    const std::ofstream writer(source); // waits until the call has opened it
    // The pipe stays open and empty, so the call waits on it with no server left whose answer
    // could wake it. The cancelling alone has to end it.
    stage.server.stop();
    NB_cancel(ticket);
    // Asks for the work itself and not for the ticket's result, since a call could report its end
    // while a thread still hung on the pipe.
    EXPECT_TRUE(comes_true([&] { return nb_running_work(ticket) == ZORPCORE_NO_WORK; }));
    INIT_forceDisconnect(stage.handle);
}

// Side by side, since each of them waits.
TEST(SilentServers, AreToldOfAllButWaitedForOnlyTwice)
{
    using Work = std::function<void(Archiver &, const std::string &path)>;
    const auto play = [](const char *call, int requests, const Work &work) {
        Stage stage;
        Archiver archiver(stage);
        add_job(stage.server, "menu");
        const std::string path = archiver.copy_of(add_container(stage.server, "box", {"a", "b", "c"}));
        // The box now has two archives, the copy on the client for restore_from() and this one on
        // the server for restore().
        archiver.archive("box", false);
        INIT_setIdleTimeout(stage.handle, 3, nullptr);
        // Preparing has sent calls of the same kinds, which must not be counted.
        stage.server.forget();
        stage.server.bend(call, {.silent = true});
        // Lets the three children through and refuses the box, so that restore() has children to
        // set free. Restoring from a path uses another call and is not touched by this.
        stage.server.bend("JOBM_unarchiveJob", {.answer = Answer::result(TESSARY_RESULT_BUSY), .after = 3});
        list_files_on(stage.server, {"1", "2", "3"});
        work(archiver, path);
        EXPECT_TRUE(stage.server.wait_for(call, requests));
        // The server hears of every item, but after two silent answers the client no longer waits,
        // so the time does not grow with the number of items.
        EXPECT_EQ(awaited_calls(stage.server, call), 2);
    };
    // The numbers are those of the requests: three files in the listing, then the box with its
    // three children, then the three children of a box that was refused.
    const std::tuple<const char *, int, Work> works[] = {
        {"FT_getFileLength", 3, [](Archiver &archiver, const std::string &) { archiver.archive("menu"); }},
        {"JOBM_setJobAttribute", 4, [](Archiver &archiver, const std::string &path) { archiver.restore_from(path); }},
        {"JOBM_setJobAttribute", 3, [](Archiver &archiver, const std::string &) { archiver.restore("box"); }}};
    std::vector<std::future<void>> plays;
    for (const auto &[call, requests, work] : works) plays.push_back(std::async(std::launch::async, play, call, requests, work));
    // Waits for each play and throws here whatever was thrown in its thread.
    for (auto &one : plays) one.get();
}

TEST(RestoringDisturbed, NoJobIsMadeTwice)
{
    sweep(all_faults, disturbed, [](Round &round) {
        Archiver archiver(round);
        const std::string path = archiver.copy_of(add_container(round.server, "box", {"a"}));
        // With the archived jobs gone, any job found below was made by the restoring.
        for (const char *const id : {"box", "a"}) round.server.jobs.remove(id);
        const Made restored = made_in(round, [&](char **id, TessaryNBTicket *ticket) {
            return JOBM_unarchiveFromPath(archiver.jobs, true, path.c_str(), id, ticket);
        });
        // None is allowed after a fault, but a second one would mean that a request was repeated
        // after the server had already done it.
        for (const char *const title : {"box", "a"}) EXPECT_LE(round.server.jobs.ids({{"title", title}}).size(), 1);
        round.expect_whole_work(restored.result, std::pair(describe(round.server, restored.text), describe(round.server)));
    });
}

Made restore_in(Round &round, Archiver &archiver, const char *job)
{
    return made_in(round, [&](char **id, TessaryNBTicket *ticket) { return JOBM_unarchiveJob(archiver.jobs, job, id, ticket); });
}

TEST(RestoringDisturbed, AMergedDocumentComesBackAsOne)
{
    sweep(all_faults, disturbed, [](Round &round) {
        Archiver archiver(round);
        archiver.archive(add_container(round.server, "box", {"a"}, "merge"), false);
        const auto [result, id] = restore_in(round, archiver, "box");
        // After a fault, an error says enough here. When the call reports success, though, the box
        // has to be whole, with its list of children.
        if (result != TESSARY_RESULT_OK && round.fault != Fault::none) return;
        round.expect_whole_work(result, std::pair(describe(round.server), round.server.jobs.value(id, "containerJob")));
    });
}

TEST(RestoringDisturbed, AChildComesBackFreeAndWithATitle)
{
    sweep(all_faults, disturbed, [](Round &round) {
        Archiver archiver(round);
        round.server.set_features({{"UTF8_VERSION", "2", ""}});
        // Makes the client use the title's UTF-8 form, together with the feature that the server
        // announces.
        tessary_get_tshx(round.handle)->utf8_connection = 1;
        add_container(round.server, "box", {"a"});
        round.server.jobs.set("a", "utf8title", "archived");
        archiver.archive("box");
        // The archive and the archived job now differ, so the title tells which of them it came
        // from.
        round.server.jobs.set("a", "utf8title", "renamed");
        const auto [result, id] = restore_in(round, archiver, "a");
        // This call comes after the job is made, so its failure must not lose the job or its id.
        if (round.failed == "JOBM_setJobAttribute") {
            EXPECT_TRUE(round.server.jobs.has(id));
        }
        if (!round.server.jobs.has(id)) {
            EXPECT_NE(result, TESSARY_RESULT_OK);
            return;
        }
        const auto title = round.server.jobs.value(id, "utf8title");
        // Either title will do, but a job without one will not.
        EXPECT_THAT(title, testing::Optional(testing::AnyOf("archived", "renamed")));
        // A server may refuse the title, and to set the job free.
        if (round.fault != Fault::refusal) round.expect_whole_work(result, std::pair(describe(round.server, id), title));
    });
}

TEST(RestoringDisturbed, ADeletionKnowsWhatItDeletes)
{
    sweep(all_faults, disturbed, [](Round &round) {
        Archiver archiver(round);
        OpenSession files(round.handle, FT_openSession, FT_closeSession);
        archiver.archive(add_job(round.server, "menu"), false);
        int32 syscode = 0;
        // The call first has to ask where the archive lies. If that answer is lost, it must not be
        // taken for a job without an archive.
        const Made deleted = made_in(round, [&](char **path, TessaryNBTicket *ticket) {
            return JOBM_deleteArchivePath(archiver.jobs, files, "menu", path, &syscode, ticket);
        });
        EXPECT_NE(deleted.result, TESSARY_RESULT_ACTION_NOT_SUPPORTED); // which would say that there is no archive
        round.expect_whole_work(deleted.result, names_in(round.server.files.place("/archive")));
    });
}

} // namespace
