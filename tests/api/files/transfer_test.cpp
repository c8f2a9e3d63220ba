// Whole files to the server and back.
#include <dlfcn.h>

#include "file_session.h"
#include "sweep.h"

using namespace printserver;
using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::Not;

// Moves whole files to a scripted server and back, and checks the results, the bytes on both sides
// and the exact list of requests. The server's answers can be bent and single requests held, so a
// cancel or a broken connection falls at a known point. Local writes can fail on demand: a test
// stores an errno value here, and the fwrite below takes it out again and fails once. The last
// test puts the four transfer calls through a sweep of faults.
static std::atomic<int> write_error = 0; // of the next write to a file

// It stands in front of the system's.
[[gnu::visibility("default")]] std::size_t fwrite(const void *bytes, std::size_t size, std::size_t count, std::FILE *file)
{
    // RTLD_NEXT finds the definition behind this one in the search order, so the call doesn't come
    // back here.
    static auto *const write = reinterpret_cast<decltype(&fwrite)>(dlsym(RTLD_NEXT, "fwrite"));
    // Taking the error out as it is read limits it to one write. A caller that repeats the write
    // succeeds, which is how a forbidden retry shows.
    const int error = write_error.exchange(0);
    if (error == 0) return write(bytes, size, count, file);
    // Sets the stream's error indicator, as a real failure would. It changes errno too, so errno
    // is set after it.
    std::fgetc(file); // a failure, since it is open for writing only
    errno = error;
    return 0;
}

namespace {

using Requests = std::vector<std::string>;

// Without a ticket the return value is the outcome of the transfer; with one, the tests take the
// outcome from the ticket.
class Transfer : public FileSession {
protected:
    TessaryResult put(TessaryNBTicket *ticket = nullptr) { return FT_putFile(&session, local.data(), remote.data(), ticket); }
    TessaryResult push(TessaryNBTicket *ticket = nullptr) { return FT_pushFile(&session, local.data(), remote.data(), ticket); }
    TessaryResult get(TessaryNBTicket *ticket = nullptr) { return FT_getFile(&session, remote.data(), local.data(), ticket); }
    std::string kept() const { return contents(on_server(remote)); }

    // Three pieces: two of 131072 bytes and one of 37856.
    const std::string data = sample(300000);
};

TEST_F(Transfer, MovesFilesInPieces)
{
    struct Case {
        std::size_t size;
        Requests writes;
        Requests reads;
    };
    // A download ends at a read that brings nothing, not at a short one: 131073 bytes take reads
    // of 131072 and 1, then a third at 131073. An empty file takes one read and no write.
    const Case cases[] = {
        {0, {}, {"FT_read64 131072@0"}},
        {131072, {"FT_write64 131072@0"}, {"FT_read64 131072@0", "FT_read64 131072@131072"}},
        {131073,
         {"FT_write64 131072@0", "FT_write64 1@131072"},
         {"FT_read64 131072@0", "FT_read64 131072@131072", "FT_read64 131072@131073"}},
    };
    for (const Case &file : cases) {
        SCOPED_TRACE(file.size);
        const std::string bytes = data.substr(0, file.size);
        fill(on_server(remote), data); // longer than what replaces it
        fill(local, bytes);
        server.forget();
        ASSERT_EQ(put(), TESSARY_RESULT_OK);
        // The delete comes first, since writing from offset 0 would leave the old tail: 300000 -
        // 131072 = 168928 bytes in the second case.
        Requests expected{"FT_delete"};
        expected.insert(expected.end(), file.writes.begin(), file.writes.end());
        expected.push_back("FT_checkError");
        EXPECT_EQ(requests(), expected);
        EXPECT_EQ(kept(), bytes);

        fill(on_server(remote), bytes);
        fill(local, data);
        server.forget();
        ASSERT_EQ(get(), TESSARY_RESULT_OK);
        expected = {"FT_getFileLength64"};
        expected.insert(expected.end(), file.reads.begin(), file.reads.end());
        EXPECT_EQ(requests(), expected);
        EXPECT_EQ(contents(local), bytes);
    }
}

TEST_F(Transfer, ShowsItsProgress)
{
    // Two full pieces that share 99 percent: 131072 / 262144 * 99 = 49.5.
    fill(local, data.substr(0, 262144));
    WatchedTicket upload;
    start("FT_write64", upload, [&](TessaryNBTicket *ticket) { return put(ticket); });
    server.release("FT_write64");
    EXPECT_EQ(upload.result(), TESSARY_RESULT_OK);
    EXPECT_THAT(upload.percents, ElementsAre(49.5, 99, 100));

    WatchedTicket download;
    start("FT_read64", download, [&](TessaryNBTicket *ticket) { return get(ticket); });
    server.release("FT_read64");
    EXPECT_EQ(download.result(), TESSARY_RESULT_OK);
    EXPECT_THAT(download.percents, ElementsAre(49.5, 99, 100));
}

TEST_F(Transfer, EndsAfterThePieceInFlightWhenCancelled)
{
    fill(local, data);
    // The cancel falls between start and release, while the named request is still unanswered.
    const auto cancel = [&](const std::string &request, auto call) {
        server.forget();
        WatchedTicket ticket;
        start(request, ticket, call);
        NB_cancel(ticket);
        server.release(request);
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
        return requests();
    };
    EXPECT_THAT(cancel("FT_write64", [&](TessaryNBTicket *ticket) { return put(ticket); }),
                ElementsAre("FT_delete", "FT_write64 131072@0", "FT_checkError"));
    fill(on_server(remote), data);
    EXPECT_THAT(cancel("FT_read64", [&](TessaryNBTicket *ticket) { return get(ticket); }),
                ElementsAre("FT_getFileLength64", "FT_read64 131072@0"));
    EXPECT_EQ(contents(local), data.substr(0, 131072));
}

TEST_F(Transfer, UsesTheBestCallsThatTheServerHas)
{
    fill(local, data.substr(0, 131073));
    const std::int32_t none = -1;
    struct Case {
        std::int32_t major, minor;
        Requests requests;
    };
    const Requests wide_pushes{"FT_pushBuffer64 131072@0", "FT_pushBuffer64 1@131072", "FT_pushBuffer 0@0"};
    // 1.10 counts as newer than 1.9, so the parts of a version are compared as numbers. Pushes of
    // either width end with an empty FT_pushBuffer and no FT_checkError. 1.7 gets plain writes,
    // and a server that can't tell its version gets FT_write64.
    const Case cases[] = {
        {2, 0, wide_pushes},
        {1, 10, wide_pushes},
        {1, 9, {"FT_pushBuffer 131072@0", "FT_pushBuffer 1@131072", "FT_pushBuffer 0@0"}},
        {1, 7, {"FT_write 131072@0", "FT_write 1@131072", "FT_checkError"}},
        {none, none, {"FT_write64 131072@0", "FT_write64 1@131072", "FT_checkError"}},
    };
    for (const Case &version : cases) {
        SCOPED_TRACE(testing::Message() << version.major << '.' << version.minor);
        const Bend known{.answer = Answer::version(version.major, version.minor)};
        server.bend("FT_query_api_version", version.major == none ? Bend{.not_offered = true} : known);
        server.forget();
        EXPECT_EQ(push(), TESSARY_RESULT_OK);
        boolean there = 0; // a reply behind the pushes
        // Pushes get no reply, so push can return before the server has handled the last piece,
        // and kept() could see a shorter file. The answer itself isn't used.
        FT_fileExists(&session, remote.data(), &there, nullptr);
        EXPECT_EQ(kept(), data.substr(0, 131073));
        Requests expected{"FT_delete", "FT_query_api_version"};
        expected.insert(expected.end(), version.requests.begin(), version.requests.end());
        expected.push_back("FT_fileExists");
        EXPECT_EQ(requests(), expected);
    }
}

TEST_F(Transfer, FallsBackOnOlderCalls)
{
    server.bend("FT_write64", {.not_offered = true});
    fill(local, data);
    ASSERT_EQ(put(), TESSARY_RESULT_OK);
    // The refused piece is sent again with FT_write, and later pieces go there directly.
    EXPECT_THAT(requests(), ElementsAre("FT_delete", "FT_write64 131072@0", "FT_write 131072@0", "FT_write 131072@131072",
                                        "FT_write 37856@262144", "FT_checkError"));
    EXPECT_EQ(kept(), data);

    server.bend("FT_read64", {.not_offered = true});
    server.forget();
    ASSERT_EQ(get(), TESSARY_RESULT_OK);
    // FT_read fills up a piece: the third brings 37856 bytes, so the other 131072 - 37856 = 93216
    // are asked for at 300000. Nothing comes, and another empty piece ends the file.
    EXPECT_THAT(requests(), ElementsAre("FT_getFileLength64", "FT_read64 131072@0", "FT_read 131072@0", "FT_read 131072@131072",
                                        "FT_read 131072@262144", "FT_read 93216@300000", "FT_read 131072@300000"));
    EXPECT_EQ(contents(local), data);

    // The length has a fallback of its own.
    server.straighten("FT_read64");
    server.bend("FT_getFileLength64", {.not_offered = true});
    server.forget();
    ASSERT_EQ(get(), TESSARY_RESULT_OK);
    EXPECT_THAT(requests(), Contains("FT_getFileLength"));
    EXPECT_THAT(requests(), Not(Contains("FT_read 131072@0")));

    // Only a call that the server lacks is replaced.
    server.bend("FT_write64", {.answer = Answer::result(TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE)});
    EXPECT_EQ(put(), TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE);
}

// The server's copy goes only for a file that can be read.
TEST_F(Transfer, LeavesTheServersFileWhenTheLocalOneCantBeRead)
{
    fill(on_server(remote), data);
    EXPECT_EQ(put(), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_THAT(requests(), ElementsAre("FT_checkError"));
    EXPECT_EQ(push(), TESSARY_RESULT_FILE_NOT_FOUND);
    // A directory opens for reading, but the first read from it fails. So the delete has to wait
    // for a read, not just for the open.
    std::filesystem::create_directory(local);
    EXPECT_EQ(push(), TESSARY_RESULT_SYSTEM_ERROR);
    // The list isn't cleared in this test, so the one entry is still that of the first put; the
    // pushes added nothing.
    EXPECT_THAT(requests(), ElementsAre("FT_checkError"));
    EXPECT_EQ(put(), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(kept(), data);
}

TEST_F(Transfer, AsksWhetherTheServerKeptEverything)
{
    fill(local, "receipt");
    struct Case {
        TessaryResult said, result;
    };
    // A server that doesn't know the question doesn't spoil the upload, while a real error becomes
    // the result.
    for (const Case &answer : {Case{TESSARY_RESULT_DISK_FULL, TESSARY_RESULT_DISK_FULL},
                               Case{TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE, TESSARY_RESULT_OK},
                               Case{TESSARY_RESULT_FUNCTION_NOT_AVAILABLE, TESSARY_RESULT_OK}}) {
        server.bend("FT_checkError", {.answer = Answer::result(answer.said)});
        EXPECT_EQ(put(), answer.result);
    }
    // With two errors at hand the write's is reported, as it came first.
    server.bend("FT_checkError", {.answer = Answer::result(TESSARY_RESULT_DISK_FULL)});
    server.bend("FT_write64", {.answer = Answer::result(TESSARY_RESULT_FILE_LOCKED)});
    EXPECT_EQ(put(), TESSARY_RESULT_FILE_LOCKED);
}

// Nobody confirms them, but a connection that breaks behind the last one may have lost some.
TEST_F(Transfer, FailsWhenItKnowsThatPushesMayBeLost)
{
    fill(local, data);
    for (const bool replaced : {true, false}) {
        WatchedTicket ticket;
        // The version query precedes the pushes, so holding it leaves time to register the
        // callback.
        start("FT_query_api_version", ticket, [&](TessaryNBTicket *ticket) { return push(ticket); });
        // The loop waits until the client has noticed the break. Without it push could finish
        // first and report success.
        std::function<void()> cut = [&] {
            server.cut_connections();
            while (tessary_check_for_existing_server_handle(handle)) std::this_thread::yield();
            // With a new connection the handle looks healthy again, but pushes sent over the old
            // one may still be missing.
            if (replaced) connection.replace_connection(server);
        };
        // The callback's data comes as a char pointer, so cut is declared as the very
        // std::function type that is cast back to here, and it must live until the result is in.
        const auto behind_the_last = [](char *cut) { (*reinterpret_cast<std::function<void()> *>(cut))(); };
        NB_registerProgressCallback(ticket, 99, 0, &cut, behind_the_last);
        server.release("FT_query_api_version");
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
    }
}

// The server would take a file with holes for complete.
TEST_F(Transfer, PushesNothingOverTheNextConnection)
{
    fill(local, data);
    WatchedTicket ticket;
    start("FT_query_api_version", ticket, [&](TessaryNBTicket *ticket) { return push(ticket); });
    // Progress may call this for several pieces; exchange makes the first call the one that
    // replaces the connection.
    std::function<void()> replace = [&, first = true]() mutable {
        if (std::exchange(first, false)) connection.replace_connection(server);
    };
    NB_registerProgressCallback(ticket, 1, 0, &replace, [](char *it) { (*reinterpret_cast<std::function<void()> *>(it))(); });
    server.release("FT_query_api_version");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(FT_checkError(&session, nullptr), TESSARY_RESULT_OK); // a reply behind whatever was pushed
    EXPECT_THAT(requests(), Not(Contains("FT_pushBuffer64 131072@131072")));
    EXPECT_THAT(requests(), Not(Contains("FT_pushBuffer 0@0")));
}

TEST_F(Transfer, WritesNothingOverAFileThatCantBeDeleted)
{
    const TessaryResult locked = TESSARY_RESULT_FILE_LOCKED, lost = TESSARY_RESULT_INVALID_HANDLE,
                        down = TESSARY_RESULT_CONNECTION_FAILED, silent = TESSARY_RESULT_TIMEOUT;
    const auto says = [](TessaryResult result) { return Bend{.answer = Answer::result(result)}; };
    // A failed delete is no obstacle if FT_fileExists says that there is no file, or isn't
    // offered. An answer without a value proves nothing, so the delete's error stands. A timeout
    // or a lost connection at the delete ends the upload whatever FT_fileExists says.
    const struct {
        TessaryResult deleted;
        Bend exists;
        TessaryResult result;
    } cases[] = {{locked, {.answer = Answer::with(to_values(0, false))}, TESSARY_RESULT_OK},
                 {locked, says(TESSARY_RESULT_FILE_NOT_FOUND), TESSARY_RESULT_OK},
                 {locked, {.not_offered = true}, TESSARY_RESULT_OK},
                 {locked, {}, locked},
                 {locked, says(TESSARY_RESULT_BUSY), locked},
                 {locked, says(TESSARY_RESULT_OK), locked},
                 {locked, {.answer = Answer::only(0)}, locked},
                 {locked, says(down), down},
                 {silent, {.answer = Answer::with(to_values(0, false))}, silent}, // the server may still do it
                 {down, {.answer = Answer::with(to_values(0, false))}, down},
                 {lost, says(lost), lost},
                 {lost, {.not_offered = true}, lost}};
    fill(local, "new");
    for (const auto &row : cases) {
        SCOPED_TRACE(&row - cases);
        fill(on_server(remote), "the old, longer file");
        server.bend("FT_delete", says(row.deleted));
        server.bend("FT_fileExists", row.exists);
        EXPECT_EQ(push(), row.result);
        EXPECT_EQ(put(), row.result);
        EXPECT_EQ(kept().starts_with("new"), row.result == TESSARY_RESULT_OK);
    }
}

// A read that brings no answer brings no bytes either.
TEST_F(Transfer, TakesNothingFromAServerThatSaysNothing)
{
    fill(on_server(remote), data);
    std::string full = "/dev/full"; // would end what never ends
    // Taking such a reply for an empty read would end the file early and report a short copy as
    // success.
    for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
        server.bend("FT_read64", {.answer = answer});
        EXPECT_EQ(FT_getFile(&session, remote.data(), full.data(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
        server.bend("FT_read64", {.not_offered = true});
        server.bend("FT_read", {.answer = answer});
        EXPECT_EQ(FT_getFile(&session, remote.data(), full.data(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    }
}

TEST_F(Transfer, ReportsWhatTheLocalFileCantTake)
{
    fill(local, "yesterday's");
    // The missing file is found before the local one is opened for writing, so yesterday's content
    // survives.
    EXPECT_EQ(get(), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(contents(local), "yesterday's");

    fill(on_server(remote), data);
    std::string nowhere = "/no such folder/file", full = "/dev/full";
    EXPECT_EQ(FT_getFile(&session, remote.data(), nowhere.data(), nullptr), TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(FT_getFile(&session, remote.data(), full.data(), nullptr), TESSARY_RESULT_DISK_FULL);
    // Short enough for the stream's buffer, so the error comes with the flush at the close.
    fill(on_server(remote), "written when the file is closed");
    EXPECT_EQ(FT_getFile(&session, remote.data(), full.data(), nullptr), TESSARY_RESULT_DISK_FULL);
}

// On a share a signal can interrupt a write, and takes what the buffer held along. A share that has lost its server may answer as
// if the file weren't ready yet, for ever.
TEST_F(Transfer, RepeatsNoWriteToAnOrdinaryFile)
{
    fill(on_server(remote), data);
    // A second fwrite of the same bytes would succeed, and the lost part would go unnoticed.
    write_error = EAGAIN;
    EXPECT_EQ(get(), TESSARY_RESULT_SYSTEM_ERROR);
    write_error = EINTR;
    EXPECT_NE(FT_streamFile(&session, remote.data(), local.data(), nullptr), TESSARY_RESULT_OK);
}

TEST(DisturbedTransfer, SuccessMeansThatAllHasArrived)
{
    const struct {
        decltype(&FT_putFile) call;
        bool uploads;
    } transfers[] = {{FT_putFile, true}, {FT_pushFile, true}, {FT_getFile, false}, {FT_streamFile, false}};
    // 140000 bytes make two pieces, 131072 and 8928. The earlier file is 10000 bytes longer, so a
    // target that wasn't emptied shows.
    const std::string bytes = sample(140'000), earlier(150'000, 'x');
    for (const auto &transfer : transfers)
        sweep(all_faults, {.automatic = true}, [&](Round &round) {
            SCOPED_TRACE(&transfer - transfers);
            const std::string local = round.local / "file", remote = "/file";
            fill(local, transfer.uploads ? bytes : earlier);
            round.server.files.write(remote, transfer.uploads ? earlier : bytes);
            OpenSession files(round.handle, FT_openSession, FT_closeSession);
            const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
                return transfer.uploads ? transfer.call(files, local.c_str(), remote.c_str(), ticket)
                                        : transfer.call(files, remote.c_str(), local.c_str(), ticket);
            });
            if (round.failed.starts_with("FT_pushBuffer")) return; // nobody confirms it, and 0 only says that it was sent
            round.expect_whole_work(result, contents(local) == bytes && contents(round.server.files.place(remote)) == bytes);
            // After a cut the transfer has to carry on over a new connection, so an error is
            // accepted for other faults alone.
            EXPECT_TRUE(result == TESSARY_RESULT_OK || !round.is_among(cuts)) << result;
        });
}

} // namespace
