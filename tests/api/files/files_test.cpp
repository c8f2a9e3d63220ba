// Blocks, folders and listings of the server's files.
#include "file_session.h"

#include <limits>

using namespace printserver;
using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;

namespace {

constexpr int32 end_of_older_calls = std::numeric_limits<int32>::max();
// 2147483647 - 131071 = 2147352576. A piece of 131072 bytes from here ends with the byte at the
// highest offset that an int32 holds, and the next piece would have to start at 2147483648.
constexpr int32 last_older_piece = end_of_older_calls - 131071;

// Both helpers work on the one buffer, and always from its first byte, whatever the offset in the
// file is.
class Blocks : public FileSession {
protected:
    TessaryResult write(int32 length, int32 offset = 0, TessaryNBTicket *ticket = nullptr)
    {
        return FT_write(&session, remote.data(), data.data(), offset, length, ticket);
    }
    TessaryResult read(int32 wanted, int32 offset = 0, TessaryNBTicket *ticket = nullptr)
    {
        // The length goes in as the room in the buffer and comes back as the number of bytes that
        // were read, so it has to be set anew for each call.
        length = wanted;
        return FT_read(&session, remote.data(), data.data(), offset, &length, ticket);
    }

    std::string data = sample(300000);
    int32 length = 0;
};

TEST_F(Blocks, AreWrittenInPieces)
{
    WatchedTicket ticket;
    start("FT_write", ticket, [&](TessaryNBTicket *on) { return write(300000, 0, on); });
    server.release("FT_write");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    // Progress is the share of the bytes times 99: 131072 of 300000 give 43.25376, 262144 give
    // 86.50752 and all of them 99. The 100 is kept for the end.
    EXPECT_THAT(ticket.percents, ElementsAre(FloatNear(43.25376F, 1e-4F), FloatNear(86.50752F, 1e-4F), 99, 100));
    EXPECT_THAT(requests(), ElementsAre("FT_write 131072@0", "FT_write 131072@131072", "FT_write 37856@262144"));
    EXPECT_EQ(contents(on_server(remote)), data);

    // In place, and never shortened.
    EXPECT_EQ(write(5, 7), TESSARY_RESULT_OK);
    // The buffer's first five bytes now stand at offsets 7 to 11, with the old ones before and
    // behind them, and the length is still 300000.
    EXPECT_EQ(contents(on_server(remote)), data.substr(0, 7) + data.substr(0, 5) + data.substr(12));

    server.forget();
    EXPECT_EQ(FT_write64(&session, remote.data(), data.data(), int64{5} << 32, 300000, nullptr), TESSARY_RESULT_OK);
    // 5 * 2^32 = 21474836480 is beyond any int32, and this call sends its 300000 bytes in a single
    // request where the older one makes pieces of 131072.
    EXPECT_THAT(requests(), ElementsAre("FT_write64 300000@21474836480"));
}

TEST_F(Blocks, StopAtAFailedWrite)
{
    WatchedTicket ticket;
    start("FT_write", ticket, [&](TessaryNBTicket *on) { return write(300000, 0, on); });
    server.bend("FT_write", {.answer = Answer::result(TESSARY_RESULT_DISK_FULL)});
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_DISK_FULL);
    // The failed second piece still counts in the progress, as 86.5, and then the ticket ends with
    // 100. The third piece is never requested.
    EXPECT_THAT(ticket.percents, ElementsAre(testing::_, FloatNear(86.50752F, 1e-4F), 100));
    EXPECT_EQ(requests().size(), 2u);
}

TEST_F(Blocks, StopWhenCancelled)
{
    WatchedTicket ticket;
    start("FT_write", ticket, [&](TessaryNBTicket *on) { return write(300000, 0, on); });
    // Cancelled while the first piece is still held at the server. That request can't be taken
    // back, but its answer must not lead to a second one.
    NB_cancel(ticket);
    server.release("FT_write");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(requests().size(), 1u);
}

TEST_F(Blocks, AreReadUntilNothingComes)
{
    const std::string file = sample(200000);
    fill(on_server(remote), file);
    // One byte more than the read below asks for, so that a write past the end of the wanted room
    // would show in the comparison.
    data.assign(262145, 'x');
    WatchedTicket ticket;
    start("FT_read", ticket, [&](TessaryNBTicket *on) { return read(262144, 0, on); });
    server.release("FT_read");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 200000);
    EXPECT_EQ(data, file + std::string(62145, 'x'));
    EXPECT_THAT(ticket.percents, ElementsAre(49.5F, FloatNear(75.531F, 1e-3F), 100));
    // The second request brings only 68928 bytes, which doesn't end the read. A third asks for the
    // remaining 262144 - 200000 = 62144 bytes, gets none, and that is taken for the file's end.
    EXPECT_THAT(requests(), ElementsAre("FT_read 131072@0", "FT_read 131072@131072", "FT_read 62144@200000"));

    server.bend("FT_read", {.answer = Answer::result(TESSARY_RESULT_BUSY), .after = 1});
    EXPECT_EQ(read(200000), TESSARY_RESULT_BUSY);
    // The first piece had arrived before the second request failed, and the length tells the
    // caller so in spite of the error.
    EXPECT_EQ(length, 131072);
}

// The second attempt must not ask only for what the first one had read.
TEST_F(Blocks, AreReadAnewAfterAReconnection)
{
    fill(on_server(remote), data);
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    WatchedTicket ticket;
    start("FT_read", ticket, [&](TessaryNBTicket *on) { return read(300000, 0, on); });
    // After its first piece single requests give up at once, the whole read doesn't.
    const auto give_up = [](char *record) { std::atomic_ref(reinterpret_cast<tshx *>(record)->reconnect_ticket) = nullptr; };
    // Registered while the first piece is still held at the server, so that its progress can't
    // come before the callback is there.
    NB_registerProgressCallback(ticket, 1, 0, &connection.record(), give_up);
    server.bend("FT_read", {.answer = Answer::result(TESSARY_RESULT_CONNECTION_FAILED), .times = 1});
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 300000);
    // The first piece arrives, the second fails with the connection, and then all three are
    // requested from the start: 1 + 1 + 3.
    EXPECT_EQ(requests().size(), 5u);
}

TEST_F(Blocks, RefuseWhatOlderCallsCantReach)
{
    // One byte too many: the first 131072 still fit below the limit, the last one would need
    // offset 2147483648.
    EXPECT_EQ(write(131073, last_older_piece), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
    // The piece that fits has been written before the refusal: 2147352576 + 131072 = 2^31.
    EXPECT_EQ(std::filesystem::file_size(on_server(remote)), std::size_t{1} << 31);
    EXPECT_EQ(read(131073, last_older_piece), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
    // As with the write, what could be reached has been read, and the length counts it.
    EXPECT_EQ(length, 131072);
    EXPECT_THAT(requests(), ElementsAre("FT_write 131072@2147352576", "FT_read 131072@2147352576"));
}

TEST_F(Blocks, NeedBytes)
{
    for (const int32 none : {0, -5}) {
        EXPECT_EQ(write(none), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(read(none), TESSARY_RESULT_BAD_PARAM);
        // A refused read sets the length to zero, also where -5 went in, so a caller who ignores
        // the result finds no bytes to use.
        EXPECT_EQ(length, 0);
    }
    EXPECT_EQ(FT_write(&session, remote.data(), nullptr, 0, 5, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(FT_write64(&session, remote.data(), nullptr, 0, 5, nullptr), TESSARY_RESULT_BAD_PARAM);
    // The assignment yields the variable itself, so its address can be passed on with the 5
    // already in it.
    EXPECT_EQ(FT_read(&session, remote.data(), nullptr, 0, &(length = 5), nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(FT_read(&session, remote.data(), data.data(), 0, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    // Unlike the calls above, opening and closing accept a null name. They succeed without a
    // request, as the empty log at the end shows.
    EXPECT_EQ(FT_open(&session, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(FT_close(&session, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(requests(), IsEmpty());
}

// A caller that gets none must not take the room in the buffer for the number of bytes that came.
TEST_F(Blocks, ComeWithAnAnswer)
{
    for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
        // Both calls are bent, so it doesn't matter which of the two a read turns to.
        for (const char *const call : {"FT_read", "FT_read64"}) server.bend(call, {.answer = answer});
        EXPECT_EQ(read(5), TESSARY_RESULT_PROTOCOL_ERROR);
        EXPECT_EQ(length, 0);
        // The failed read has just set it to zero. Without a new value the next call would be
        // refused for its length before it asked the server.
        length = 5;
        EXPECT_EQ(FT_read64(&session, remote.data(), data.data(), 0, &length, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    }
}

class Folders : public FileSession {
protected:
    // Runs before the session's own destructor, while the handle can still be used. A test that
    // holds no listing passes null here, which has to succeed.
    ~Folders() override { release(); }
    void release()
    {
        EXPECT_EQ(FT_freeDirList(handle, list, nullptr), TESSARY_RESULT_OK);
        // Keeps the destructor from freeing the same listing again after a test has released it by
        // hand.
        list = nullptr;
    }
    // Copies the names into strings of their own, which stay valid when the listing is released.
    std::vector<std::string> names() const { return {list->elements, list->elements + list->num_elements}; }

    std::string folder = "/fonts";
    TessaryDirList *list = nullptr;
};

TEST_F(Folders, AreListed)
{
    std::filesystem::create_directories(on_server(folder) / "old");
    for (const char *name : {"a", "b", "c"}) fill(on_server(folder) / name, name);
    // 5 * 2^30 bytes don't fit into 32 bits, so a size that is cut short anywhere on its way would
    // differ below.
    std::filesystem::resize_file(on_server(folder) / "b", std::uintmax_t{5} << 30);

    int32 count = 0;
    EXPECT_EQ(FT_getDirListSize(&session, folder.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 4);
    ASSERT_EQ(FT_dirList(&session, folder.data(), &list, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(names(), ElementsAre("a", "b", "c", "old"));
    EXPECT_EQ(list->fsize[1], int64{5} << 30);
    EXPECT_GT(list->mtime[1], 1'000'000'000);
    EXPECT_EQ(list->attributes[0] & TESSARY_FILE_IS_DIR, 0);
    EXPECT_EQ(list->attributes[3] & TESSARY_FILE_IS_DIR, TESSARY_FILE_IS_DIR);
    // The next call overwrites the pointer, and the listing would be lost if it weren't released
    // first.
    release();

    ASSERT_EQ(FT_getPartialDirList(&session, folder.data(), 1, 2, &list, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(names(), ElementsAre("b", "c"));
    release();
    // A start behind the last entry is no error. It gives a listing without elements, which has to
    // be freed like any other.
    ASSERT_EQ(FT_getPartialDirList(&session, folder.data(), 9, 2, &list, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(list->num_elements, 0);
}

// The caller's own listing goes, once, also where inputs are copied; a refused call leaves it alone.
TEST_F(Folders, ReleaseTheCallersListing)
{
    fill(on_server("/a"), "a");
    std::string top = "/";
    ASSERT_EQ(FT_dirList(&session, top.data(), &list, nullptr), TESSARY_RESULT_OK);
    // With this value in the record the call is refused. The names are read afterwards to show
    // that the refusal hasn't freed them.
    connection.record().fubar = 3333;
    EXPECT_EQ(FT_freeDirList(handle, list, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    connection.record().fubar = 0;
    EXPECT_THAT(names(), ElementsAre("a"));
    // Takes effect in the destructor, whose release then frees the listing while inputs are
    // copied.
    connection.record().copy_nb_inputs = 1;
}

TEST_F(Folders, AndFilesAreChanged)
{
    std::string inside = "/fonts/a", copy = "/fonts/b";
    const auto exists = [&](std::string &path) {
        // Neither yes nor no, so that only a 1 which the call itself has written counts as
        // existing.
        boolean there = 2;
        EXPECT_EQ(FT_fileExists(&session, path.data(), &there, nullptr), TESSARY_RESULT_OK);
        return there == 1;
    };
    EXPECT_FALSE(exists(folder));
    ASSERT_EQ(FT_mkdir(&session, folder.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(exists(folder));
    fill(on_server(inside), "Garamond");
    ASSERT_EQ(FT_copy(&session, inside.data(), copy.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(on_server(copy)), "Garamond");
    // Clears the name that the copy is moved to in the next step.
    EXPECT_EQ(FT_delete(&session, inside.data(), nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(FT_move(&session, copy.data(), inside.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(exists(copy));
    EXPECT_EQ(contents(on_server(inside)), "Garamond");

    boolean mine = 2;
    EXPECT_EQ(FT_lockFile(&session, inside.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(FT_isFileLocked(&session, inside.data(), &mine, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(mine, 1);
    EXPECT_EQ(FT_unlockFile(&session, inside.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(FT_isFileLocked(&session, inside.data(), &mine, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(mine, 0);

    char *temporary = nullptr;
    ASSERT_EQ(FT_mktmpdir(&session, &temporary, nullptr), TESSARY_RESULT_OK);
    // The name of the temporary folder already ends in a separator, so the file's name is simply
    // appended. The string has to be built before the folder's name is freed.
    std::string file = std::string(temporary) + "a";
    tessary_free(temporary);
    // Any byte will do, so the path serves as the data too.
    EXPECT_EQ(FT_write64(&session, file.data(), file.data(), 0, 1, nullptr), TESSARY_RESULT_OK);
    int64 length = 0;
    EXPECT_EQ(FT_getFileLength64(&session, file.data(), &length, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 1);

    // The folder still holds a file, and goes together with it.
    EXPECT_EQ(FT_rmrfdir(&session, folder.data(), nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(exists(inside));
    EXPECT_EQ(FT_closeSession(&session, nullptr), TESSARY_RESULT_OK);
    // The folder could be made again by now, so the refusal comes from the closed session alone.
    EXPECT_EQ(FT_mkdir(&session, folder.data(), nullptr), TESSARY_RESULT_INVALID_HANDLE);
}

TEST_F(Folders, AreOpenToWhoMayLogIn)
{
    server.set_users({{"operator", "secret"}});
    tessary_replace_credentials(handle, "operator", "guess");
    TessarySessionHandle refused{};
    EXPECT_EQ(FT_openSession(handle, &refused, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    server.bend("FT_openSession", {.answer = Answer::with({Value::of(TESSARY_RESULT_ACCESS_DENIED), Value::of(77)}), .times = 1});
    EXPECT_EQ(FT_openSession(handle, &refused, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(refused.session_id, 77); // also a refusal's number is handed on
    tessary_replace_credentials(handle, "operator", "secret");
    // From here on the fixture's session is one that was opened under the new credentials.
    EXPECT_EQ(FT_openSession(handle, &session, nullptr), TESSARY_RESULT_OK);
    tessary_replace_credentials(handle, nullptr, nullptr);
}

} // namespace
