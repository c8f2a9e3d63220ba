// Files that the server sends without being asked for each piece.
#include "file_session.h"

#include <cstdlib>
#include <new>

#include <fcntl.h>

using namespace printserver;

namespace {

constexpr std::int32_t stream_data = 69001;
constexpr std::size_t too_large = 1'234'567; // there is never memory for a block of this size

} // namespace

void *operator new(std::size_t size)
{
    void *const block = size == too_large ? nullptr : std::malloc(size);
    if (!block) throw std::bad_alloc();
    return block;
}
void operator delete(void *block) noexcept { std::free(block); }
void operator delete(void *block, std::size_t) noexcept { std::free(block); }

namespace {

class FileStream : public FileSession {
protected:
    TessaryResult stream(TessaryNBTicket *ticket = nullptr)
    {
        return FT_streamFile(&session, remote.data(), local.data(), ticket);
    }
    void send(const std::string &piece) { server.push(stream_data, 0, session.session_id, 0, &piece); }
    // The server says that it has sent the file, and sends nothing.
    void answer_only() { server.bend("FT_streamFile", {.answer = Answer::result(TESSARY_RESULT_OK)}); }
};

TEST_F(FileStream, BringsAWholeFile)
{
    const std::string data = sample(300000);
    fill(on_server(remote), data);
    fill(local, data + data);
    ASSERT_EQ(stream(), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(local), data);

    fill(on_server(remote), "");
    ASSERT_EQ(stream(), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(local), "");
}

TEST_F(FileStream, TakesItsOwnPiecesBeforeAndAfterTheAnswer)
{
    server.bend("FT_streamFile", {.answer = Answer::result(TESSARY_RESULT_OK), .hold = true});
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    const std::string foreign = "foreign";
    send("12345");
    server.push(stream_data, 0, session.session_id + 1, 0, &foreign);
    server.push(stream_data - 1, 0, session.session_id, 0, &foreign);
    server.release("FT_streamFile");
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    send("1234567");
    send("");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(local), "123451234567");
}

// Such as the rest of a read that failed.
TEST_F(FileStream, TakesNothingThatCameBeforeIt)
{
    fill(on_server(remote), "the file");
    std::mutex busy;
    std::unique_lock held(busy);
    const auto hold_up = [](zorpcore_event *, void *busy) { const std::lock_guard wait(*static_cast<std::mutex *>(busy)); };
    con_add_callback(handle->uid, hold_up, &busy);
    con_set_interest(handle, handle->uid, stream_data, 1, 0, 0);
    send("taken");
    send("waiting");
    boolean there = 0; // a reply behind the pieces
    FT_fileExists(&session, remote.data(), &there, nullptr);

    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    held.unlock();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(local), "the file");
    con_delete_callback(handle->uid, hold_up, &busy);
}

// What the server sent in between is gone.
TEST_F(FileStream, IsNotWholeAfterAReconnection)
{
    answer_only();
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    send("the beginning");
    FT_checkError(&session, nullptr); // a reply behind the answer
    connection.replace_connection(server);
    send("the end");
    send("");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
}

// Its pieces may still be coming over that connection, and a second read would take them for the file's beginning.
TEST_F(FileStream, IsNotRepeatedWhenItsCallWentOverTheNextConnection)
{
    fill(on_server(remote), "the file");
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    con_set_interest(handle, handle->uid, stream_data, 1, 0, 0); // another read's, so that this one gets as far as its call
    tessary_trpc_io_disconnect(handle->uid);
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    while (nb_server_handle_in_use(handle, 0) < 2) std::this_thread::yield();
    connection.replace_connection(server);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.log("FT_streamFile").size(), 1u);
}

TEST_F(FileStream, EndsWithTheCallsFailure)
{
    EXPECT_EQ(stream(), TESSARY_RESULT_FILE_NOT_FOUND);
    server.bend("FT_streamFile", {.not_offered = true});
    EXPECT_EQ(stream(), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);

    server.forget();
    local = "/no such folder/file";
    EXPECT_EQ(stream(), TESSARY_RESULT_BAD_PATH);
    EXPECT_TRUE(server.log().empty());
}

TEST_F(FileStream, WaitsForAMissingPieceOnlyForAWhile)
{
    answer_only();
    handle->timeout_seconds = 1;
    EXPECT_EQ(stream(), TESSARY_RESULT_TIMEOUT);

    handle->timeout_seconds = 60;
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile", 2));
    server.cut_connections();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST_F(FileStream, ReportsWhatTheLocalFileCantTake)
{
    local = "/dev/full";
    fill(on_server(remote), "written when the file is closed");
    EXPECT_EQ(stream(), TESSARY_RESULT_GENERAL_FAILURE);

    // The call ends too: nobody would write what it brings.
    server.bend("FT_streamFile", {.hold = true});
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile", 2));
    send(sample(100000));
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
}

TEST_F(FileStream, FailsWhenAPieceIsLost)
{
    answer_only();
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    send("begin");
    send(std::string(too_large, 'x'));
    send("end");
    send("");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_GENERAL_FAILURE);
}

// While much waits to be written, the connection's events wait, and with them the server.
TEST_F(FileStream, HoldsBackWhatTheDiskCantTake)
{
    ASSERT_EQ(mkfifo(local.c_str(), 0600), 0);
    const int slow_disk = open(local.c_str(), O_RDWR | O_CLOEXEC); // it takes 64 KiB until it is read
    static std::atomic<int> arrived;
    const auto count = [](zorpcore_event *, void *) { ++arrived; };
    WatchedTicket ticket;
    answer_only();
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    con_add_callback(handle->uid, count, nullptr); // called after the stream's own

    constexpr int pieces = 80;
    const std::string piece(1'000'000, 'x');
    for (int i = 0; i < pieces; ++i) send(piece);
    send("");
    while (arrived < 64) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(arrived, 64);

    std::size_t written = 0;
    std::string part(1 << 20, '\0');
    while (written < pieces * piece.size()) written += static_cast<std::size_t>(read(slow_disk, part.data(), part.size()));
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(arrived, pieces + 1);
    con_delete_callback(handle->uid, count, nullptr);
    close(slow_disk);
}

// The call itself isn't made again, which would send the file behind its first pieces; the whole read is.
TEST_F(FileStream, StartsAnewAfterAReconnection)
{
    fill(on_server(remote), "from the start");
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    server.bend("FT_streamFile", {.answer = Answer::result(TESSARY_RESULT_CONNECTION_FAILED), .hold = true, .times = 1});
    WatchedTicket ticket;
    ASSERT_EQ(stream(ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FT_streamFile"));
    send("from the start to the middle");
    server.release("FT_streamFile");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(contents(local), "from the start");
    EXPECT_EQ(server.log("FT_streamFile").size(), 2u);
}

} // namespace
