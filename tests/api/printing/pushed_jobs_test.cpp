// A job whose pushes may be lost with their connection is never submitted.
#include <future>
#include <random>

#include "comes_true.h"
#include "print_job.h"

using namespace printserver;

namespace {

constexpr TessaryResult ok = TESSARY_RESULT_OK;
constexpr TessaryResult lost = TESSARY_RESULT_CONNECTION_FAILED;
constexpr TessaryResult no_such_session = TESSARY_RESULT_INVALID_HANDLE;

using Job = TessarySessionHandle *;

// A result of ok says only that the bytes were handed over. Whether they arrived is learned from a
// later check, end or close.
TessaryResult push(Job job, std::string_view bytes = "body")
{
    return DL_pushBuffer(job, bytes.data(), length_of(bytes), nullptr);
}

// A held job gets this status from a successful close, so it tells submitted jobs from those still
// open.
bool is_submitted(const PrintJob &job) { return job.server.jobs.value(job.id, "status") == "done spooling"; }

struct PushedJobs : ServerTest {
    PushedJobs() : ServerTest({.automatic = true}) {}

    // Clears the log last, so that a test then sees just what was sent over the new connection. A
    // failed assertion leaves this helper but not the test that called it.
    void reconnect()
    {
        server.cut_connections();
        ASSERT_TRUE(connection.comes_back());
        server.forget();
    }

    // Refuses a single request, so that the close which follows in the test gets the server's real
    // answer.
    template <class Call>
    void be_refused(const char *request, TessaryResult refusal, Call *call, Job job)
    {
        server.bend(request, {.answer = Answer::result(refusal), .times = 1});
        EXPECT_EQ(call(job, nullptr), refusal);
    }
};

// Once a connection with unconfirmed pushes is gone, calls that would add to the job or finish it
// fail at the client. A cancel is let through, since it makes the missing bytes irrelevant.
TEST_F(PushedJobs, OnAnotherConnectionOnlyACancelGetsThrough)
{
    const std::string file = local / "tail";
    fill(file, "tail");
    for (const auto cancel : {DL_cancel, DL_cancel2, DL_cancel3, DL_cancel4, DL_cancel5}) {
        // Both jobs live through the same cut, but the second has pushed nothing and can still be
        // closed afterwards.
        PrintJob job(*this, Way::pushed), other(*this, Way::pushed);
        ASSERT_EQ(push(job), ok);
        reconnect();
        // The loss belongs to the job, so it must hold whichever way the handle now says data
        // should travel.
        for (const bool pushes : {true, false}) {
            tessary_get_tshx(handle)->push_allowed = pushes;
            EXPECT_EQ(push(job), lost);
            EXPECT_EQ(DL_writeBuffer(job, "tail", 4, nullptr), lost);
            EXPECT_EQ(DL_writeFile(job, file.c_str(), nullptr), lost);
        }
        EXPECT_EQ(DL_writeRemoteFile(job, "/tail", nullptr), lost);
        EXPECT_EQ(trpc_physical_DL_writeLocalFile(handle, job.session.session_id, "/tail", nullptr), lost);
        for (const auto call : {DL_newSubFile, DL_appendShowpageForEPS, DL_checkError, DL_endData, DL_closeSession}) {
            EXPECT_EQ(call(job, nullptr), lost);
            Ticket ticket;
            // With a ticket, the call itself returns ok even here, and the loss arrives as the
            // ticket's result.
            ASSERT_EQ(call(job, ticket), ok);
            EXPECT_EQ(ticket.result(), lost);
        }
        // The log was cleared on reconnecting, so an empty one proves that none of the failed
        // calls reached the server.
        EXPECT_THAT(requests_to(server), IsEmpty());

        EXPECT_EQ(DL_closeSession(other, nullptr), ok);
        EXPECT_EQ(DL_getJobID(job, job.id, nullptr), ok);
        EXPECT_EQ(cancel(job, nullptr), ok);
        EXPECT_FALSE(job.exists());
        // The cancel also ended the memory of the loss: this close is sent, and the server no
        // longer knows the session.
        EXPECT_EQ(DL_closeSession(job, nullptr), no_such_session);
    }
}

// Each row acts on a job with one unconfirmed push, then the connection is cut and a close shows
// what is remembered. It gives ok if the pushes were confirmed or forgotten, lost if they are
// still in doubt, and no_such_session if the job has ended.
TEST_F(PushedJobs, AreFreedByACheckAndForgottenAtTheirEnd)
{
    // Forges the answer to one open. The record is taken by value, so the open writes to a copy
    // and the job under test keeps its own session for the final close.
    const auto open_answers = [&](const Answer &answer, TessarySessionHandle record) {
        server.bend("DL_openSession", {.answer = answer, .times = 1});
        DL_openSession(handle, "hold", "Next", "ann", &record, nullptr);
    };
    // An accepted open with this job's number means that the number now belongs to a new session,
    // so what was remembered under it must go. A refused open with the same number must change
    // nothing.
    const auto with_number_of = [](Job job, TessaryResult result) {
        return Answer::with({Value::of(result), Value::of(job->session_id)});
    };
    const struct {
        const char *after_the_push;
        std::function<void(Job)> make;
        TessaryResult close; // over the next connection
    } cases[] = {
        {"a check", [](Job job) { DL_checkError(job, nullptr); }, ok},
        {"the end", [](Job job) { DL_endData(job, nullptr); }, ok},
        {"a send that checks", [](Job job) { DL_writeBuffer(job, "tail", 4, nullptr); }, ok},
        {"a check and a push", [](Job job) { DL_checkError(job, nullptr), push(job); }, lost},
        {"a push while a check is under way",
         [&](Job job) {
             // The check has reached the server before the push is made, so its ok can't vouch for
             // that push, and the job stays in doubt. Holding the answer fixes this order.
             server.bend("DL_checkError", {.hold = true, .times = 1});
             Ticket check;
             DL_checkError(job, check);
             EXPECT_TRUE(server.wait_for("DL_checkError"));
             push(job);
             server.release("DL_checkError");
             EXPECT_EQ(check.result(), ok);
         },
         lost},
        {"another answer", [](Job job) { DL_newSubFile(job, nullptr); }, lost},
        {"a failed check", [&](Job job) { be_refused("DL_checkError", TESSARY_RESULT_DISK_FULL, DL_checkError, job); }, lost},
        {"a busy close", [&](Job job) { be_refused("DL_closeSession", TESSARY_RESULT_BUSY, DL_closeSession, job); }, lost},
        {"a refused cancel", [&](Job job) { be_refused("DL_cancel", TESSARY_RESULT_ACCESS_DENIED, DL_cancel, job); }, lost},
        {"a close", [](Job job) { DL_closeSession(job, nullptr); }, no_such_session},
        {"a close that fails and ends the job",
         [](Job job) {
             // The missing file comes to light at the close, which fails but still ends the job.
             // Nothing may be remembered of it.
             DL_writeRemoteFile(job, "/missing", nullptr);
             EXPECT_EQ(DL_closeSession(job, nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
         },
         no_such_session},
        {"a restart and a cancel",
         [&](Job job) {
             // The restarted server doesn't know the session. That answer to a cancel settles the
             // matter as well as a success would.
             server.restart();
             EXPECT_TRUE(connection.comes_back());
             EXPECT_EQ(DL_cancel(job, nullptr), no_such_session);
         },
         no_such_session},
        {"an open with its number", [&](Job job) { open_answers(with_number_of(job, ok), {}); }, ok},
        {"a refused one", [&](Job job) { open_answers(with_number_of(job, TESSARY_RESULT_BUSY), {}); }, lost},
        {"one into its record without a number", [&](Job job) { open_answers(Answer::result(ok), *job); }, lost},
        {"one without a reply", [&](Job job) { open_answers(Answer::only(0), *job); }, lost},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.after_the_push);
        PrintJob job(*this, Way::pushed);
        ASSERT_EQ(push(job), ok);
        one.make(job);
        reconnect();
        EXPECT_EQ(DL_closeSession(job, nullptr), one.close);
    }
}

// A call that fails before it is sent neither confirms nor endangers a job: the cancel doesn't
// clear the first job's loss, and the failed push doesn't put the second in doubt.
TEST_F(PushedJobs, CallsThatNeverLeftChangeNothing)
{
    PrintJob pushed(*this, Way::pushed), untouched(*this, Way::pushed);
    ASSERT_EQ(push(pushed), ok);
    server.stop();
    // Waits until the client has noticed the stop; otherwise the next calls might be sent and lost
    // on the way, which is another case.
    ASSERT_TRUE(comes_true([&] { return INIT_handleIsValid(handle, nullptr) != ok; }));
    EXPECT_EQ(DL_cancel(pushed, nullptr), lost);
    EXPECT_EQ(trpc_physical_trpc_blocking_DL_pushBuffer(untouched, "body", 4, nullptr), lost);
    // Unlike restart(), a stop and a start keep the sessions, so the untouched job can still be
    // closed.
    server.start();
    ASSERT_TRUE(connection.comes_back());
    EXPECT_EQ(DL_closeSession(pushed, nullptr), lost);
    EXPECT_EQ(DL_closeSession(untouched, nullptr), ok);
}

// Pushes through one handle and closes through the other, in both directions, so the memory has to
// be shared between a handle and its duplicate. In process, the close is answered by serve and not
// by the server, and the same rules must hold.
TEST_F(PushedJobs, AreTheSameThroughAKeptHandleAndInProcess)
{
    TessaryJobEvent event{}, *kept = nullptr;
    event.server_handle = handle;
    ASSERT_EQ(JOBM_duplicateTessaryJobEvent(nullptr, &kept, &event), ok);
    // Static because serve has to be a plain function pointer and so can't capture anything.
    static int served = 0;
    const auto serve = +[](int32, void *) { return ++served, ok; };
    trpc_lpc_register("trpc_actual_DL_closeSession", reinterpret_cast<trpc_lpc_function>(serve));

    for (const auto &[pusher, closer] : {std::pair{kept->server_handle, handle}, {handle, kept->server_handle}})
        for (const bool in_process : {false, true}) {
            PrintJob job(*this, Way::pushed);
            // Switches to the in-process route just for the close, so pushes and the reconnection
            // still use the server. The switch is set on the original handle even when the
            // duplicate closes.
            const auto close = [&, closer = closer] {
                job.session.server_handle = closer;
                std::atomic_ref(handle->use_lpc) = in_process; // a reconnection writes it too
                const TessaryResult result = DL_closeSession(job, nullptr);
                std::atomic_ref(handle->use_lpc) = false;
                return result;
            };
            job.session.server_handle = pusher;
            ASSERT_EQ(push(job), ok);
            served = 0;
            EXPECT_EQ(close(), ok);
            reconnect();
            EXPECT_NE(close(), lost); // it is forgotten

            job.session.server_handle = pusher;
            // Even where the first close has ended the session at the server, this push returns
            // ok, because nothing comes back to say otherwise.
            ASSERT_EQ(push(job), ok);
            reconnect();
            EXPECT_EQ(close(), lost);
            // Of the three closes, the last is stopped before it gets to serve, so in process the
            // count is two.
            EXPECT_EQ(served, in_process ? 2 : 0);
        }
    // The registration holds beyond this test, so it is taken back.
    trpc_lpc_register("trpc_actual_DL_closeSession", nullptr);
    JOBM_freeTessaryJobEvent(nullptr, kept);
}

// A deliberate disconnect drops what is remembered, unlike a cut. The same handle then connects
// again and closes the job, though its push was never checked.
TEST_F(PushedJobs, AreForgottenAtADisconnect)
{
    TessaryServerHandle own{};
    const auto connect = [&] {
        return INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", server.port(), -1, 30, &own, nullptr);
    };
    ASSERT_EQ(connect(), ok);
    TessarySessionHandle job{};
    ASSERT_EQ(DL_openSession(&own, "hold", "Menu", "ann", &job, nullptr), ok);
    ASSERT_EQ(push(&job), ok);
    ASSERT_EQ(INIT_disconnectFromServer(&own, nullptr), ok);
    ASSERT_EQ(connect(), ok);
    EXPECT_EQ(DL_closeSession(&job, nullptr), ok);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), ok);
}

// Runs each fault with a check, with an end of data and with neither before the close. The results
// of the pushes are ignored on purpose: the close alone must tell whether the job is whole.
TEST(PushedJobsUnderFaults, AreWholeOrNotSubmitted)
{
    using Call = decltype(&DL_checkError);
    for (const Call check : {DL_checkError, DL_endData, Call{}})
        sweep(cuts + refusals + restarts + lost_answers, {.automatic = true}, [&](Round &round) {
            // Opened outside disturb(), so that faults strike the pushes, the check or the close.
            PrintJob job(round, Way::pushed);
            // Only the close's result is heeded, and each call waits for its connection.
            const auto when_connected = [&] { comes_true([&] { return INIT_serverIsReady(round.handle, nullptr) == ok; }); };
            const TessaryResult result = round.disturb([&] {
                for (const char *bytes : {"head ", "body ", "tail"}) push(job, bytes), when_connected();
                if (check) check(job, nullptr), when_connected();
                return DL_closeSession(job, nullptr);
            });
            round.expect_whole_work(result, std::pair(is_submitted(job), job.data()));
            if (is_submitted(job)) {
                EXPECT_EQ(job.data(), "head body tail");
            }
            // After a successful check nothing is in doubt, so a close struck by the fault may be
            // sent again and succeed. This case is left out of the strict expectations below.
            const bool struck_a_checked_job = check && round.failed == "DL_closeSession";
            if (round.is_among(cuts + restarts) && !struck_a_checked_job) {
                EXPECT_EQ(result, lost);
                EXPECT_EQ(round.server.log(round.failed).back().connection, 1); // it isn't repeated
            }
        });
}

// Twelve jobs for each seed, three in four of them cut at a random push. The generator is seeded
// and its draws come in a fixed order, so a seed repeats the same choices.
TEST(PushedJobsUnderFaults, RandomCutsLeaveEachWholeOrReportedAsFailed)
{
    const std::string body = sample(6 * piece);
    const auto print_jobs = [&](unsigned seed) {
        SCOPED_TRACE(seed);
        Stage stage({.automatic = true});
        std::mt19937 random(seed);
        for (int n = 0; n < 12; ++n) {
            PrintJob job(stage, Way::pushed);
            const bool checks = random() % 2, is_cut = random() % 4 != 0;
            const bool is_hasty = random() % 2; // a first close races with the reconnection
            // The cut falls on one of eight pushes: one for the head, six for the body of six
            // pieces, one for the tail. For an uncut job, times is 0 and the bend never applies.
            stage.server.bend("DL_pushBuffer", {.cut = Bend::Cut::before_reply, .after = int(random() % 8), .times = is_cut});
            TessaryResult result = ok;
            for (const std::string_view bytes : {std::string_view("head"), std::string_view(body), std::string_view("tail")})
                if (result == ok) result = push(job, bytes);
            if (is_cut && is_hasty) {
                // A close that fails for the loss must not use it up: the later one has to report
                // it again.
                EXPECT_EQ(DL_closeSession(job, nullptr), lost);
            }
            ASSERT_TRUE(!is_cut || stage.connection.comes_back());
            if (result == ok && checks) result = DL_checkError(job, nullptr);
            if (result == ok) result = DL_closeSession(job, nullptr);

            // The pushes may all have returned ok despite the cut, so the check or the close has
            // to report it.
            EXPECT_EQ(result, is_cut ? lost : ok);
            EXPECT_EQ(is_submitted(job), !is_cut);
            // A cut job must still be there to cancel; an uncut one must hold all its bytes in
            // order.
            EXPECT_TRUE(is_cut ? DL_cancel(job, nullptr) == ok : job.data() == "head" + body + "tail");
        }
    };
    std::vector<std::future<void>> side_by_side;
    // Each seed has a stage of its own, so the runs share no server and can wait for their
    // reconnections at the same time.
    for (const unsigned seed : {1, 2, 3, 4}) side_by_side.push_back(std::async(std::launch::async, print_jobs, seed));
    for (auto &one : side_by_side) one.get();
}

} // namespace
