// Buffers and files on their way into a job.
#include <atomic>
#include <csignal>
#include <future>
#include <thread>

#include <dlfcn.h>
#include <sys/stat.h>

#include "connected.h"
#include "print_job.h"

using namespace printserver;
using testing::ElementsAre;
using testing::FloatEq;
using testing::IsEmpty;

// What happens when a signal interrupts the next opening of a file.
static std::atomic<const std::function<void()> *> interruption = nullptr;

// It stands in front of the system's.
[[gnu::visibility("default")]] std::FILE *fopen(const char *path, const char *mode)
{
    static auto *const open_file = reinterpret_cast<std::FILE *(*)(const char *, const char *)>(dlsym(RTLD_NEXT, "fopen"));
    const std::function<void()> *const interrupt = interruption.exchange(nullptr);
    if (!interrupt) return open_file(path, mode);
    (*interrupt)();
    errno = EINTR;
    return nullptr;
}

namespace {

const std::string data = sample(2 * piece + 1);

struct PrintData : ServerTest {
    PrintData() { fill(file, data); }
    const std::string file = local / "data";
};

struct EitherWay : PrintData, testing::WithParamInterface<Way> {
    const bool pushed = GetParam() == Way::pushed;
    const std::string call = pushed ? "DL_pushBuffer" : "DL_writeBuffer";
};
INSTANTIATE_TEST_SUITE_P(Pieces, EitherWay, testing::Values(Way::pushed, Way::acknowledged));

TEST_P(EitherWay, AllSendsBringTheirBytes)
{
    using Job = TessarySessionHandle *;
    const char *const path = file.c_str();
    const struct {
        std::function<TessaryResult(Job)> send;
        std::size_t from;
        std::vector<std::size_t> pieces;
        bool checks = true;
    } cases[] = {
        {[&](Job job) { return DL_writeBuffer(job, data.data(), length_of(data), nullptr); }, 0, {piece, piece, 1}},
        {[&](Job job) { return DL_writeBuffer(job, data.data(), piece, nullptr); }, 0, {piece}},
        {[&](Job job) { return DL_pushBuffer(job, data.data(), piece + 1, nullptr); }, 0, {piece, 1}, false},
        {[&](Job job) { return DL_writeBuffer(job, nullptr, 0, nullptr); }, 0, {}},
        {[&](Job job) { return DL_writeBuffer(job, data.data(), -1, nullptr); }, 0, {}},
        {[&](Job job) { return DL_writeFile(job, path, nullptr); }, 0, {piece, piece, 1}},
        {[&](Job job) { return DL_writeFileEx(job, path, true, nullptr); }, 0, {piece, piece, 1}},
        {[&](Job job) { return DL_writeFile_wfh(job, path, nullptr); }, 0, {piece, piece, 1}},
        {[&](Job job) { return DL_writeFile(job, "/dev/null", nullptr); }, 0, {}},
        {[&](Job job) { return DL_writeFilePortion(job, path, 1000, 10, nullptr); }, 1000, {10}},
        {[&](Job job) { return DL_writeFilePortion(job, path, -5, piece, nullptr); }, 0, {piece}},
        {[&](Job job) { return DL_writeFilePortion(job, path, 7, 0, nullptr); }, 0, {}},
        {[&](Job job) { return DL_writeFilePortion(job, path, int64{1} << 32, -1, nullptr); }, 0, {}},
        {[&](Job job) { return DL_writeFilePortionEx(job, path, false, piece - 2, 5, nullptr); }, piece - 2, {2, 3}},
        {[&](Job job) { return DL_writeFilePortionEx(job, path, true, piece, -7, nullptr); }, piece, {piece, 1}},
        {[&](Job job) { return DL_writeFilePortionEx_wfh(job, path, false, 2 * piece - 1, int64{1} << 32, nullptr); },
         2 * piece - 1,
         {1, 1}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(&one - cases);
        PrintJob job(*this, GetParam());
        EXPECT_EQ(one.send(job), TESSARY_RESULT_OK);
        EXPECT_EQ(DL_closeSession(job, nullptr), TESSARY_RESULT_OK);

        std::vector<std::string> expected;
        std::size_t total = 0;
        for (const std::size_t size : one.pieces) {
            expected.push_back(call.substr(3) + " " + std::to_string(size));
            total += size;
        }
        if (pushed && one.checks && total > 0) expected.push_back("checkError");
        expected.push_back("closeSession");
        EXPECT_EQ(requests_to(server), expected);
        EXPECT_TRUE(job.data() == data.substr(one.from, total));
    }
}

// A send that reads from a named pipe, which the test feeds.
struct PipedSend {
    PipedSend(Stage &stage, PrintJob &job, int64 offset = 0, int64 length = -1) : path(stage.local / "pipe")
    {
        std::signal(SIGPIPE, SIG_IGN);
        EXPECT_EQ(mkfifo(path.c_str(), 0600), 0);
        EXPECT_EQ(DL_writeFilePortion(job, path.c_str(), offset, length, ticket), TESSARY_RESULT_OK);
        pipe.open(path);
    }
    void feed(std::string_view bytes) { pipe << bytes << std::flush; }
    TessaryResult finish()
    {
        pipe.close();
        return ticket.result();
    }

    const std::string path;
    Ticket ticket;
    std::ofstream pipe;
};

TEST_P(EitherWay, APipeFlowsAsItIsWrittenUntilTheRangeIsComplete)
{
    PrintJob job(*this, GetParam());
    PipedSend send(*this, job, 2, 3 + length_of(data));
    send.feed("..abc");
    ASSERT_TRUE(server.wait_for(call));
    send.feed(data);
    EXPECT_EQ(send.ticket.result(), TESSARY_RESULT_OK);
    EXPECT_TRUE(job.data() == "abc" + data);
}

TEST_F(PrintData, ASignalEndsTheWaitForAPipesWriterOnlyAfterACancel)
{
    PrintJob job(*this, Way::acknowledged);
    Ticket ticket;
    const std::function<void()> with_cancel = [&] { NB_cancel(ticket); }, alone = [] {};
    interruption = &with_cancel;
    ASSERT_EQ(DL_writeFile(job, file.c_str(), ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(job.data(), "");
    interruption = &alone;
    EXPECT_EQ(DL_writeFile(job, file.c_str(), nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(job.data() == data);
}

TEST_F(PrintData, ASignalCostsTheCallTraceNothing)
{
    const std::string trace = local / "trace";
    const std::function<void()> alone = [] {};
    trpc_blocking_INIT_enableDumpFile(handle, trace.c_str());
    interruption = &alone;
    testing::internal::CaptureStderr();
    PrintJob job(*this, Way::acknowledged);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(interruption, nullptr);
}

TEST_P(EitherWay, ACancelledSendLeavesNoJob)
{
    PrintJob job(*this, GetParam());
    PipedSend send(*this, job);
    send.feed("first");
    ASSERT_TRUE(server.wait_for(call));
    NB_cancel(send.ticket);
    send.feed("second");
    EXPECT_EQ(send.finish(), TESSARY_RESULT_CANCELED);
    EXPECT_FALSE(job.exists());
    EXPECT_THAT(server.log("DL_checkError"), IsEmpty());
    EXPECT_TRUE(std::filesystem::is_empty(server.files.place("/spool")));
    EXPECT_EQ(left_behind(), "");
}

TEST_P(EitherWay, AFullDiskCancelsOnlyAPushedFile)
{
    server.printing.limit_jobs_to(piece);
    PrintJob from_memory(*this, GetParam());
    EXPECT_EQ(DL_writeBuffer(from_memory, data.data(), length_of(data), nullptr), TESSARY_RESULT_DISK_FULL);
    EXPECT_EQ(server.log(call).size(), pushed ? 3u : 2u);
    EXPECT_TRUE(from_memory.exists());
    EXPECT_EQ(DL_checkError(from_memory, nullptr), TESSARY_RESULT_DISK_FULL);
    EXPECT_EQ(DL_closeSession(from_memory, nullptr), TESSARY_RESULT_DISK_FULL);

    PrintJob from_file(*this, GetParam());
    EXPECT_EQ(DL_writeFile(from_file, file.c_str(), nullptr), TESSARY_RESULT_DISK_FULL);
    EXPECT_EQ(from_file.exists(), !pushed);
}

TEST_P(EitherWay, ADisturbedSendNeverSucceedsWithDataDoubledOrMissing)
{
    for (const bool from_file : {false, true}) {
        const Faults faults = from_file ? cuts + restarts : all_faults; // a dedicated thread takes no cancel
        sweep(faults, {.automatic = true, .encrypted = from_file, .copied_inputs = !from_file, .dedicated_thread = from_file},
              [&](Round &round) {
                  PrintJob job(round, GetParam());
                  const TessaryResult result = round.run([&](TessaryNBTicket *ticket) {
                      return from_file ? DL_writeFile(job, file.c_str(), ticket)
                                       : DL_writeBuffer(job, data.data(), length_of(data), ticket);
                  });
                  EXPECT_EQ(result == TESSARY_RESULT_OK, round.failed.empty());
                  if (round.fault == Fault::gone) return;
                  EXPECT_TRUE(result == TESSARY_RESULT_OK ? job.data() == data : data.starts_with(job.data()));
                  EXPECT_EQ(result == TESSARY_RESULT_CONNECTION_FAILED, round.is_among(cuts + restarts));
                  EXPECT_EQ(DL_cancel(job, nullptr),
                            round.is_among(restarts) ? TESSARY_RESULT_INVALID_HANDLE : TESSARY_RESULT_OK);
              });
    }
}

TEST(PrintDataReconnected, NothingFollowsPushesOverTheNextConnection)
{
    for (const std::string_view rest : {"", "more"}) {
        Stage stage({.automatic = true});
        PrintJob job(stage, Way::pushed);
        PipedSend send(stage, job);
        send.feed("first");
        ASSERT_TRUE(stage.server.wait_for("DL_pushBuffer"));
        stage.server.cut_connections();
        ASSERT_TRUE(stage.connection.comes_back());
        send.feed(rest);
        EXPECT_EQ(send.finish(), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_THAT(requests_to(stage.server), ElementsAre("pushBuffer 5"));
    }
}

TEST(PrintDataReconnected, APipeIsNotOpenedAgainAfterAPieceThatNeverLeft)
{
    Stage stage({.automatic = true});
    PrintJob job(stage, Way::acknowledged);
    PipedSend send(stage, job);
    stage.server.stop();
    // Until the loss is known, the piece itself would wait for the next connection.
    const auto now = [](int32 &field) { return std::atomic_ref(field).load(); };
    while (now(stage.handle->uid) > 0 && now(tessary_get_tshx(stage.handle)->fubar) == 0) std::this_thread::yield();
    send.feed("lost");
    EXPECT_EQ(send.ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST_F(PrintData, PushesAreCheckedThoughTheLastPieceWasAcknowledged)
{
    PrintJob job(*this, Way::pushed);
    PipedSend send(*this, job);
    send.feed("first");
    ASSERT_TRUE(server.wait_for("DL_pushBuffer"));
    const PrintJob other(*this, Way::acknowledged);
    server.bend("DL_checkError", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    send.feed("second");
    EXPECT_EQ(send.finish(), TESSARY_RESULT_BUSY);
    EXPECT_THAT(requests_to(server), ElementsAre("writeBuffer 6", "checkError"));
    EXPECT_TRUE(job.exists());
}

TEST_F(PrintData, OnlyTheBusyPieceIsSentAgain)
{
    const std::tuple<int32, TessaryResult, bool> cases[] = {{20, TESSARY_RESULT_BUSY, true},
                                                            {1, TESSARY_RESULT_SYSTEM_ERROR, true},
                                                            {20, TESSARY_RESULT_SYSTEM_ERROR, false},
                                                            {20, TESSARY_RESULT_NO_RETURN, false}};
    for (const auto &[version, answer, busy] : cases) {
        PrintJob job(*this, Way::acknowledged);
        Connected old(server, version);
        job.session.server_handle = old;
        server.bend("DL_writeBuffer", {.answer = Answer::result(answer), .after = 1, .times = 1});
        EXPECT_EQ(DL_writeBuffer(job, data.data(), length_of(data), nullptr), busy ? TESSARY_RESULT_OK : answer);
        EXPECT_TRUE(job.data() == (busy ? data : data.substr(0, piece))) << answer;
    }
}

TEST_F(PrintData, ACancelEndsTheWaitForABusyServer)
{
    PrintJob job(*this, Way::acknowledged);
    server.bend("DL_writeBuffer", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    Ticket ticket;
    ASSERT_EQ(DL_writeBuffer(job, "soup", 4, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("DL_writeBuffer", 2));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_FALSE(job.exists());
}

TEST_F(PrintData, ProgressOfARangeIsThatOfTheWholeFile)
{
    PrintJob job(*this, Way::acknowledged);
    fill(file, sample(4 * piece));
    server.bend("DL_writeBuffer", {.hold = true});
    WatchedTicket ticket;
    ASSERT_EQ(DL_writeFilePortion(job, file.c_str(), piece, 2 * piece, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("DL_writeBuffer"));
    ticket.watch();
    server.release("DL_writeBuffer");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    ticket.end();
    EXPECT_THAT(ticket.percents, ElementsAre(FloatEq(24.75F), FloatEq(49.5F), testing::_));
}

TEST_F(PrintData, AFileThatGrowsIsSentToItsNewEnd)
{
    PrintJob job(*this, Way::acknowledged);
    fill(file, "soup");
    server.bend("DL_writeBuffer", {.hold = true});
    WatchedTicket ticket;
    ASSERT_EQ(DL_writeFile(job, file.c_str(), ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("DL_writeBuffer"));
    ticket.watch();
    std::ofstream(file, std::ios::app) << "fish";
    server.release("DL_writeBuffer");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_EQ(job.data(), "soupfish");
    ticket.end();
    EXPECT_THAT(ticket.percents, ElementsAre(FloatEq(99), FloatEq(198), testing::_));
}

TEST_F(PrintData, ASignalDoesNotEndARead)
{
    struct sigaction interrupting {};
    interrupting.sa_handler = [](int) {};
    sigaction(SIGUSR1, &interrupting, nullptr);
    PrintJob job(*this, Way::pushed);
    const std::string path = local / "pipe";
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    const auto feeder = std::async(std::launch::async, [&, sender = pthread_self()] {
        std::ofstream pipe(path);
        for (const char letter : std::string_view("interrupted")) {
            pipe << letter << std::flush;
            std::this_thread::sleep_for(std::chrono::milliseconds(10)); // most often it is back in its read by then
            pthread_kill(sender, SIGUSR1);
        }
    });
    EXPECT_EQ(DL_writeFile(job, path.c_str(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(job.data(), "interrupted");
}

TEST_F(PrintData, AMissingSourceLeavesTheJobAndAnUnreadableOneCancelsIt)
{
    PrintJob job(*this, Way::pushed);
    EXPECT_EQ(DL_writeBuffer(job, nullptr, 1, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(DL_pushBuffer(job, nullptr, 1, nullptr), TESSARY_RESULT_BAD_PARAM);
    testing::internal::CaptureStderr();
    EXPECT_EQ(DL_writeFile(job, (file + ".missing").c_str(), nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(DL_writeFile(job, nullptr, nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "open: No such file or directory\nopen: Bad address\n");
    EXPECT_THAT(requests_to(server), IsEmpty());

    EXPECT_EQ(DL_writeFile(job, local.path().c_str(), nullptr), TESSARY_RESULT_CANCELED);
    EXPECT_FALSE(job.exists());
}

} // namespace
