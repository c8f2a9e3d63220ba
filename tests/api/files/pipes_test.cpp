// Transfers from and into pipes, which can't be taken from their start again, and onto terminals.
#include <atomic>
#include <csignal>
#include <future>
#include <set>

#include <fcntl.h>
#include <pty.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <zorp10/ft.h>
#include <zorp10/init.h>
#include <zorp10/jobm.h>
#include <zorp10/server.h>
#include <zorp10/sysconf.h>

#include "comes_true.h"
#include "server_test.h"

namespace {

const printserver::Configuration::Categories large{{"fonts", sample(200'000)}}; // more than a piece, and than a pipe holds

// A named pipe, and the arguments of calls that use it. The server's "/saved" holds the large configuration.
struct Application {
    explicit Application(Stage &stage) : server(stage.server), handle(stage.handle), path(stage.local / "pipe")
    {
        // A helper thread that writes into a pipe without a reader then gets an error, where the
        // signal would end the whole program.
        std::signal(SIGPIPE, SIG_IGN);
        EXPECT_EQ(mkfifo(pipe, 0600), 0);
        server.configuration.set(large);
        server.configuration.save_to("/saved");
        // Read back from the server, so that the comparisons use the very bytes which a download
        // of "/saved" must bring.
        bytes = server.files.read("/saved");
        server.files.write(resource, bytes);
    }

    // Lets go of whoever waits at the pipe's other end for a call that has ended.
    template <class Result>
    Result end(std::future<Result> &other_end) const
    {
        while (other_end.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) close(open(pipe, O_RDWR));
        // Reached once the loop's openings have freed the other end. On Linux a pipe opens for
        // reading and writing without a partner, which lets a waiting open go on, and closing it
        // again gives a reader its end. It is repeated because the other end may come to the pipe
        // later.
        return other_end.get();
    }

    printserver::WholeServer &server;
    TessaryServerHandle *const handle;
    const std::string path;
    // Points into the path, which has to be declared before it and never changes.
    const char *const pipe = path.c_str();
    OpenSession files{handle, FT_openSession, FT_closeSession};
    OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession};
    // The order of the members matters here too: the resource's folder is made from the job's
    // name.
    const std::string job = server.jobs.add();
    const std::string resource = printserver::JobResources::folder_of(job) + "/art/logo";
    std::string bytes;
};

struct Transfer {
    const char *name;
    // With a ticket the result only tells whether the transfer has begun, without one it is that
    // of the whole transfer.
    TessaryResult (*start)(Application &, TessaryNBTicket *);
    bool (*has_arrived)(Application &) = nullptr;                     // of an upload
    std::set<TessaryResult> not_written{TESSARY_RESULT_SYSTEM_ERROR}; // of a download
};

bool is_stored(Application &app) { return contents(app.server.files.place(app.resource)) == app.bytes; }
bool is_restored(Application &app) { return app.server.configuration.categories() == large; }

// The first two end in the same place, as "art" and "logo" are the last parts of the resource's
// path, and so they share one check.
const Transfer uploads[] = {
    {"put", [](auto &app, auto ticket) { return FT_putFile(app.files, app.pipe, app.resource.c_str(), ticket); }, is_stored},
    {"resource",
     [](auto &app, auto ticket) { return JOBM_putJobResourceFile(app.jobs, app.job.c_str(), "art", "logo", app.pipe, ticket); },
     is_stored},
    {"restore", [](auto &app, auto ticket) { return SERVER_restoreConfiguration(app.handle, app.pipe, ticket); }, is_restored},
    {"archive", [](auto &app, auto ticket) { return SYSCONF_restoreConfiguration(app.handle, app.pipe, ticket); }, is_restored},
};
// A stream has failures of its own: it ends as cancelled when its local file fails while the call
// is still running.
const Transfer downloads[] = {
    {"get", [](auto &app, auto ticket) { return FT_getFile(app.files, "/saved", app.pipe, ticket); }},
    {"stream",
     [](auto &app, auto ticket) { return FT_streamFile(app.files, "/saved", app.pipe, ticket); },
     nullptr,
     {TESSARY_RESULT_GENERAL_FAILURE, TESSARY_RESULT_CANCELED}},
    {"save", [](auto &app, auto ticket) { return SERVER_saveConfiguration(app.handle, app.pipe, ticket); }},
};
const auto by_name = [](const auto &tested) { return tested.param.name; };

struct FromAPipe : testing::TestWithParam<Transfer> {};
INSTANTIATE_TEST_SUITE_P(, FromAPipe, testing::ValuesIn(uploads), by_name);

TEST_P(FromAPipe, AllArrivesOrTheConnectionsLossIsTheResult)
{
    sweep(cuts, {.automatic = true}, [](Round &round) {
        Application app(round);
        // The constructor has already put the expected configuration and file in place. Unless
        // they are replaced, the checks would succeed without any transfer.
        app.server.configuration.set({{"fonts", "none"}});
        app.server.files.write(app.resource, "earlier");
        // Opening a pipe to write waits for a reader, and the pipe is too small for all the bytes,
        // so this needs a thread beside the call.
        auto writer = std::async(std::launch::async, [&] { fill(app.path, app.bytes); });
        const TessaryResult result = round.run(std::bind_front(GetParam().start, std::ref(app)));
        // A call that failed early leaves the writer waiting for a reader that won't come.
        app.end(writer);
        // A loss at these requests comes when the pipe has been read and can't be read again. At
        // all others the transfer gets over it and has to succeed.
        const bool ends_it = round.failed == "FT_checkError" || round.failed.ends_with("_restoreConfiguration");
        EXPECT_EQ(result, ends_it ? TESSARY_RESULT_CONNECTION_FAILED : TESSARY_RESULT_OK);
        EXPECT_TRUE(result != TESSARY_RESULT_OK || GetParam().has_arrived(app));
    });
}

struct IntoAPipe : testing::TestWithParam<Transfer> {};
INSTANTIATE_TEST_SUITE_P(, IntoAPipe, testing::ValuesIn(downloads), by_name);

// The reader leaves at the first end that it sees.
TEST_P(IntoAPipe, AllArrivesOnceOrTheConnectionsLossIsTheResult)
{
    sweep(cuts, {.automatic = true}, [](Round &round) {
        Application app(round);
        auto reader = std::async(std::launch::async, [&] { return contents(app.path); });
        const TessaryResult result = round.run(std::bind_front(GetParam().start, std::ref(app)));
        const std::string arrived = app.end(reader);
        if (result == TESSARY_RESULT_OK) {
            // Compared outside the macro, which would print both of the long strings when they
            // differ.
            EXPECT_TRUE(arrived == app.bytes);
        } else {
            EXPECT_EQ(result, TESSARY_RESULT_CONNECTION_FAILED);
            // What came must be the beginning of the file, with nothing twice. It can't be empty,
            // since before the first byte a repetition does no harm and the loss has to be got
            // over.
            EXPECT_TRUE(!arrived.empty() && app.bytes.starts_with(arrived));
        }
    });
}

// A request that is under way waits for the connection by itself. Only a loss between two makes the body around them fail.
TEST_P(IntoAPipe, NothingIsWrittenAgainAfterALossBetweenTwoPieces)
{
    Stage stage({.automatic = true});
    Application app(stage);
    Ticket ticket;
    ASSERT_EQ(GetParam().start(app, ticket), TESSARY_RESULT_OK);
    // Waits until the transfer has opened its end of the pipe.
    std::ifstream pipe(app.path);
    pipe.peek(); // the rest of the piece doesn't fit yet
    stage.server.stop();
    // The pipe is drained only after the library has noticed the loss. Otherwise the transfer
    // could get to its next request too early and wait there for the connection.
    ASSERT_TRUE(comes_true([&] { return !tessary_check_for_existing_server_handle(stage.handle); }));
    // Reads up to the end of the pipe, which has to come while the server is still stopped.
    const std::string arrived(std::istreambuf_iterator<char>(pipe), {});
    stage.server.start();
    ASSERT_TRUE(stage.connection.comes_back());

    const TessaryResult result = ticket.result();
    const bool came_before_the_loss = result == TESSARY_RESULT_OK && arrived == app.bytes; // as a stream's rest may
    EXPECT_TRUE(came_before_the_loss || result == TESSARY_RESULT_CONNECTION_FAILED) << result;
    EXPECT_TRUE(app.bytes.starts_with(arrived));
}

TEST_P(IntoAPipe, AReaderThatLeavesIsAFailureAndNoSignal)
{
    static std::atomic<int> signals;
    // The handler can't capture anything, so the counter is static and keeps its value from one
    // transfer to the next.
    signals = 0;
    Stage stage;
    Application app(stage);
    // Has to follow the application's constructor, which sets the signal to be ignored.
    std::signal(SIGPIPE, [](int) { ++signals; });
    sigset_t pipe, pending;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    for (const bool has_own : {false, true}) { // one that the application itself holds back
        pthread_sigmask(has_own ? SIG_BLOCK : SIG_UNBLOCK, &pipe, nullptr);
        // Blocked as it is, the signal stays pending through the whole transfer.
        if (has_own) raise(SIGPIPE);
        auto reader = std::async(std::launch::async, [&] { std::ifstream(app.path).peek(); });
        const TessaryResult result = GetParam().start(app, nullptr);
        EXPECT_TRUE(GetParam().not_written.contains(result)) << result;
        app.end(reader);
        sigpending(&pending);
        // The application's own signal must still be pending and none may have been added: a
        // library that clears what its write caused must not take this one along.
        EXPECT_EQ(sigismember(&pending, SIGPIPE), has_own);
        EXPECT_EQ(signals, 0);
    }
    pthread_sigmask(SIG_UNBLOCK, &pipe, nullptr);
    // Unblocking delivers the one that was raised above, and no other.
    EXPECT_EQ(signals, 1);
}

// A write to a terminal ends early when a signal comes.
TEST_P(IntoAPipe, ATerminalInItsPlaceGetsAllInSpiteOfSignals)
{
    Stage stage;
    Application app(stage);
    termios plain{};
    // Otherwise the terminal would alter the bytes on their way, such as by a carriage return
    // before each line feed.
    cfmakeraw(&plain);
    int screen, terminal;
    char name[64];
    ASSERT_EQ(openpty(&screen, &terminal, name, &plain, nullptr), 0);
    std::filesystem::remove(app.path);
    // The transfers keep using the same path, which now leads to the terminal.
    std::filesystem::create_symlink(name, app.path);

    struct sigaction action {}; // interrupts, unlike std::signal's
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    const auto interrupt_all = [](const std::stop_token &stop) {
        // It isn't known which thread writes, so all of them are signalled again and again, this
        // one included.
        while (!stop.stop_requested())
            for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task"))
                syscall(SYS_tgkill, getpid(), std::stoi(thread.path().filename()), SIGUSR1);
    };
    std::jthread signals(interrupt_all);
    auto shown = std::async(std::launch::async, [screen] {
        std::string text;
        char bytes[4096];
        // The reader is interrupted as well and then tries again. Any other error ends the loop,
        // such as the one that Linux reports when the terminal's last user has closed it.
        for (ssize_t size; (size = read(screen, bytes, sizeof bytes)) > 0 || (size < 0 && errno == EINTR);)
            text.append(bytes, size > 0 ? static_cast<std::size_t>(size) : 0);
        return text;
    });
    EXPECT_EQ(GetParam().start(app, nullptr), TESSARY_RESULT_OK);
    // Assigning an empty thread asks the old one to stop and waits for it.
    signals = {};
    // Has to come before the wait for the reader, which would never see an end while this
    // descriptor is open.
    close(terminal);
    EXPECT_TRUE(shown.get() == app.bytes);
    close(screen);
}

// A pipe stays open for a repetition of the transfer, but the work around that is none of the library's.
TEST(TheApplicationsOwnWork, FindsThePipeOfAFailedTransferClosed)
{
    Stage stage;
    Application app(stage);
    // The transfer has opened its pipe by the time it loses the connection, before any byte has
    // come.
    stage.server.bend("FT_read64", {.cut = Bend::Cut::before_reply});
    const auto work = [](void *application) {
        auto &app = *static_cast<Application *>(application);
        // Opens at once although nobody writes yet, and gives the transfer the reader without
        // which its own opening would wait.
        const int reader = open(app.pipe, O_RDONLY | O_NONBLOCK);
        const TessaryResult result = FT_getFile(app.files, "/saved", app.pipe, nullptr);
        char byte;
        EXPECT_EQ(read(reader, &byte, 1), 0); // -1 while it has a writer
        close(reader);
        return result;
    };
    EXPECT_EQ(NB_spawn(work, &app, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST(AnIdlePipe, HoldsNoCancelledCallWhoseServerHasGone)
{
    const auto play = [](const Transfer &transfer, bool has_other_end) {
        SCOPED_TRACE(testing::Message() << transfer.name << ' ' << has_other_end);
        Stage stage({.automatic = true, .timeout = 0});
        Application app(stage);
        std::fstream other_end;
        // Opened for reading and writing, which doesn't wait on Linux. The transfer then gets past
        // its opening and is held up by a pipe that stays empty or fills up. Without this it
        // already waits in the opening.
        if (has_other_end) other_end.open(app.path);
        Ticket ticket;
        ASSERT_EQ(transfer.start(app, ticket), TESSARY_RESULT_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(300)); // most often it has come to the pipe by then
        // The server goes first, so the cancellation can't count on an answer from it.
        stage.server.stop();
        EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
        INIT_forceDisconnect(stage.handle);
    };
    // A future from std::async waits in its destructor, so the end of the test waits for all
    // plays. A call that stays at its pipe would hold up the test for good.
    std::vector<std::future<void>> players;
    for (const std::span<const Transfer> transfers : {std::span<const Transfer>(uploads), {downloads}})
        for (const Transfer &transfer : transfers)
            for (const bool has_other_end : {false, true})
                players.push_back(std::async(std::launch::async, play, transfer, has_other_end));
}

} // namespace
