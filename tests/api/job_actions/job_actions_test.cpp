// Actions, the proof print, the recall, queues and counts.
#include <thread>

#include <zorp10/dl.h>

#include "failing_allocation.h"
#include "job_stage.h"

namespace {

// Runs the client's job calls against the print server of the stage and reads the result from its
// jobs, queues and request log. Much of it concerns work that the client does itself in several
// requests. When the server answers a proof print with -100, the client duplicates the job, reads
// its attributes, limits the copy and prints it; a position is set by a relative move in the same
// case; and a recall acts on the job, waits for its status, changes its settings and rips it
// again. Bent answers, cuts, cancels and failed allocations then show where such a chain must stop
// and what it may leave. The server of this fixture makes no new job when it rips.
struct JobActions : testing::Test, JobStage {
    JobActions() : JobStage({.rip_makes_job = false}) {}

    TessaryResult proof(const std::string &id)
    {
        return JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_PROOF_PRINT, id.c_str(), nullptr);
    }
    Texts printed() { return server.jobs.ids({{"status", "done printing"}}); }
};

// Joins the ids of the held queue to one word, such as "ABCDE", which is readable because queue_up
// gives every job a single letter as its id.
std::string order_of(JobStage &stage)
{
    char **ids = nullptr;
    int32 count = 0;
    EXPECT_EQ(JOBM_getJobOrder(stage.session, &ids, &count, QUEUE_HELD, nullptr), 0);
    std::string order;
    for (const std::string &id : taken(ids, count)) order += id;
    return order;
}

void queue_up(JobStage &stage, std::string_view ids)
{
    for (const char id : ids) stage.server.jobs.add({{"status", "held"}}, std::string(1, id));
}

TEST(JobLife, FromItsSubmissionToItsDeletion)
{
    // The server may put the result of a rip into a new job or keep the old one, and the client
    // must cope with both.
    for (const bool rip_makes_job : {true, false}) {
        SCOPED_TRACE(rip_makes_job);
        JobStage stage({rip_makes_job, {.encrypted = true, .copied_inputs = true}});
        auto &session = stage.session;
        TessarySessionHandle upload{};
        ASSERT_EQ(DL_openSessionWithJobID(stage.client, "hold", "Menu", "guest", "menu", &upload, nullptr), 0);
        ASSERT_EQ(DL_writeBuffer(&upload, "soup", 4, nullptr), 0);
        ASSERT_EQ(DL_closeSession(&upload, nullptr), 0);

        char copy[64] = "";
        ASSERT_EQ(JOBM_performActionAndWaitForNewJobID(session, TESSARY_JOBACTION_DUPLICATE, "menu", copy, nullptr), 0);
        EXPECT_EQ(stage.server.printing.data(copy), "soup");
        char ripped[64] = "";
        ASSERT_EQ(JOBM_ripJob(session, copy, ripped, nullptr), 0);
        // The id that is handed back differs from the copy's exactly when the server makes a new
        // job.
        EXPECT_EQ(std::string(ripped) != copy, rip_makes_job);
        EXPECT_EQ(stage.status(ripped), "done ripping");

        ASSERT_EQ(JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_PRESS_WAITING, ripped, nullptr), 0);
        EXPECT_THAT(stage.server.job_actions.queue(QUEUE_WAITING_TO_PRINT), ElementsAre(ripped));
        ASSERT_EQ(JOBM_recallAndRerip(session, ripped, true, false, nullptr), 0);
        // A rip may have made yet another job, so the newest id is looked up instead of reusing
        // the one in ripped.
        const std::string last = stage.server.jobs.ids().back();
        EXPECT_EQ(stage.status(last), "done ripping");
        EXPECT_EQ(stage.server.jobs.attributes(last)["post rip settings"].nested,
                  (Attributes{{"job release state", "production"}, {"queued for printing?", "no"}}));

        // Direction 0 with a reference puts the job before it, so the last job comes to the front
        // of the queue.
        ASSERT_EQ(JOBM_setJobPosition(session, last.c_str(), QUEUE_HELD, "menu", 0, nullptr), 0);
        EXPECT_EQ(stage.server.job_actions.queue(QUEUE_HELD).front(), last);
        int32 statuses = 0;
        // Both arrays may be NULL when just the number is wanted. It counts different statuses,
        // not jobs.
        EXPECT_EQ(JOBM_getNumJobsByStatus(session, nullptr, nullptr, &statuses, nullptr), 0);
        EXPECT_EQ(statuses, 2);
        const Texts all = stage.server.jobs.ids();
        EXPECT_EQ(JOBM_performAction(session, TextArray(all), std::ssize(all), TESSARY_JOBACTION_DELETE, nullptr), 0);
        EXPECT_THAT(stage.server.jobs.ids(), IsEmpty());
        // The session is closed by hand, since the check below would come before its destructor.
        session.close();
        EXPECT_EQ(stage.left_behind(), "");
    }
}

TEST_F(JobActions, AProofCopyIsLimitedAsItsContentNeeds)
{
    // Builds the settings expected on a copy: those that every proof copy gets come first, then
    // those that its content needs.
    const auto with = [](Attributes more) {
        const Attributes always{{"display hidden?", "yes", {}, true},
                                {"delete by ui", "yes", {}, true},
                                {"print type", "proof print", {}, true},
                                {"num copies", "1"}};
        more.entries.insert(more.entries.begin(), always.entries.begin(), always.entries.end());
        return more;
    };
    const Attributes ordinary = with({});
    // A job with variable data is cut down to its first record, counted on the output side. The
    // page range is sent without a value.
    const Attributes variable = with({{"OvOutPrintUnits", "Records"}, {"OvOutPrintRange", "1"}, {"OvPageRange"}});
    // With an imposition as well, the limit of one record moves to the input side, and the output
    // units are set to None.
    const Attributes imposed = with({{"OvInpPrintUnits", "Records"},
                                     {"OvInpPrintRange", "1"},
                                     {"OvOutPrintUnits", "None"},
                                     {"OvPageRange"},
                                     {"OvPrintUnits"},
                                     {"OvPrintRange"}});
    // The pdl and the record count decide. For pdf the count must be a number above zero: "abc"
    // and the huge negative one give ordinary settings, while the huge positive one still counts
    // as variable. The pdl is compared with its case, so "PDF" with 3 records is ordinary. ppml
    // and vipp need no count. A layout alone doesn't make a job imposed, as the first row shows.
    const std::pair<Attributes, Attributes> cases[] = {
        {{{"OvImpLayout", "4-up"}}, ordinary},
        {{{"pdl", "PDF"}, {"record count", "3"}}, ordinary},
        {{{"pdl", "pdf"}}, ordinary},
        {{{"pdl", "pdf"}, {"record count", "abc"}}, ordinary},
        {{{"pdl", "pdf"}, {"record count", "-99999999999999999999"}}, ordinary},
        {{{"pdl", "pdf"}, {"record count", "99999999999999999999"}}, variable},
        {{{"pdl", "postscript"}, {"record count", " 12"}}, variable},
        {{{"pdl", "ppml"}}, variable},
        {{{"pdl", "vipp"}, {"OvImpLayout", ""}}, imposed},
    };
    // From here on the server turns proof prints down, so the client has to make the copies.
    server.job_actions.refuse_proof_prints();
    for (const auto &[job, settings] : cases) {
        SCOPED_TRACE(testing::PrintToString(job));
        const std::string id = add(job);
        const Attributes before = server.jobs.attributes(id);
        ASSERT_EQ(proof(id), 0);
        EXPECT_EQ(Attributes::from(server.log("JOBM_setJobAttributes").back().arguments[0]), settings);
        EXPECT_EQ(server.jobs.value(printed().back(), "original job ID"), id);
        // The limits go to the copy alone; the job it was made from must keep its attributes.
        EXPECT_EQ(server.jobs.attributes(id), before);
    }
}

TEST_F(JobActions, OnlyAProofPrintThatTheServerDoesNotKnowIsMadeHere)
{
    const struct {
        TessaryJobAction action;
        int32 jobs, answer, result;
        std::size_t copies;
    } cases[] = {{TESSARY_JOBACTION_PROOF_PRINT, 1, -100, 0, 1},
                 {TESSARY_JOBACTION_PROOF_PRINT, 1, -99, -99, 0},
                 {TESSARY_JOBACTION_PROOF_PRINT, 0, -1, -1, 0},
                 {TESSARY_JOBACTION_PROOF_PRINT, -1, -1, -88, 0},
                 {TESSARY_JOBACTION_RUSH_PROOF, 1, -1, -1, 0}};
    TextArray job{add()};
    for (const auto &[action, jobs, answer, result, copies] : cases) {
        server.forget();
        // The answer is bent once, so that later requests of the same call within one proof print
        // are answered as usual.
        server.bend("JOBM_performAction", {.answer = Answer::result(answer), .times = 1});
        EXPECT_EQ(JOBM_performAction(session, job, jobs, action, nullptr), result);
        EXPECT_EQ(server.log("JOBM_duplicateJob").size(), copies);
    }
    server.forget();
    // A missing list with a count of 1 is refused by the client, before a request is sent.
    EXPECT_EQ(JOBM_performAction(session, nullptr, 1, TESSARY_JOBACTION_PRINT, nullptr), -1);
    EXPECT_THAT(server.log("JOBM_performAction"), IsEmpty());
}

TEST_F(JobActions, EveryJobIsProofedAndTheFirstFailureIsTold)
{
    server.job_actions.refuse_proof_prints();
    // The job in the middle doesn't exist. Its -50 is the result, yet the third job is still
    // copied and printed.
    EXPECT_EQ(JOBM_performAction(session, TextArray{add(), "gone", add()}, 3, TESSARY_JOBACTION_PROOF_PRINT, nullptr), -50);
    EXPECT_EQ(printed().size(), 2U);
}

TEST_F(JobActions, NoFurtherCopyIsBegunAfterTheSecondWaitInARowOrACancel)
{
    server.job_actions.refuse_proof_prints();
    INIT_setIdleTimeout(client, 3, nullptr);
    // One duplication gets no answer. The client waits in vain for the first job, goes on with the
    // other two and reports the -102 of the first.
    server.bend("JOBM_duplicateJob", {.silent = true, .times = 1});
    TextArray jobs{add(), add(), add()};
    EXPECT_EQ(JOBM_performAction(session, jobs, 3, TESSARY_JOBACTION_PROOF_PRINT, nullptr), -102);
    EXPECT_EQ(printed().size(), 2U);

    server.forget();
    // Now no duplication is answered, so two waits in a row end the call before the third job.
    server.bend("JOBM_duplicateJob", {.silent = true});
    Ticket waiting;
    Ticket cancelled;
    for (Ticket *const ticket : {&waiting, &cancelled})
        ASSERT_EQ(JOBM_performAction(session, jobs, 3, TESSARY_JOBACTION_PROOF_PRINT, *ticket), 0);
    // Both calls must have sent their first duplication, so that the cancel falls into the wait
    // for its answer.
    ASSERT_TRUE(server.wait_for("JOBM_duplicateJob", 2));
    EXPECT_EQ(cancelled.cancel(), -103);
    EXPECT_EQ(waiting.result(), -102);
    // Two requests come from the call that ran out of patience and one from the cancelled call,
    // out of six possible ones.
    EXPECT_EQ(server.log("JOBM_duplicateJob").size(), 3U);
}

TEST_F(JobActions, ACopyThatCannotBeLimitedIsNotPrinted)
{
    // Makes an answer that reports success and carries the given text as the new job's id.
    const auto new_id = [](std::string id) { return Bend{.answer = Answer::with({Value::of(0), Value::of(id)})}; };
    const struct {
        const char *call;
        Bend bend;
        int32 result;
    } cases[] = {{"JOBM_duplicateJob", new_id(""), -10},
                 {"JOBM_duplicateJob", new_id(std::string(64, 'x')), -10},
                 {"JOBM_duplicateJob", new_id("job.1"), -10},
                 {"JOBM_getJobAttribute", answering(-3), -3},
                 {"JOBM_getJobAttribute", answering(-9), -9},
                 {"JOBM_getJobAttribute", {.truncate = 1, .after = 1}, -10},
                 {"JOBM_getJobAttribute", {.answer = Answer::result(-102), .after = 2}, -102},
                 {"JOBM_setJobAttributes", answering(-6), -6}};
    server.job_actions.refuse_proof_prints();
    // These attributes make the client read at least three values, so the cases that let one or
    // two reads pass still hit one.
    const std::string id = add({{"pdl", "pdf"}, {"record count", "5000"}});
    for (const auto &[call, bend, result] : cases) {
        server.bend(call, bend);
        EXPECT_EQ(proof(id), result) << call;
        EXPECT_THAT(printed(), IsEmpty());
        server.straighten(call);
    }
    // An attribute that isn't there is no failure: the copy is printed, whereas the other errors
    // above stop it.
    server.bend("JOBM_getJobAttribute", answering(TESSARY_RESULT_KEY_NOT_FOUND));
    EXPECT_EQ(proof(id), 0);
}

TEST_F(JobActions, NoCopyIsPrintedAfterALackOfMemory)
{
    server.job_actions.refuse_proof_prints();
    const std::string id = add({{"pdl", "pdf"}, {"record count", "5000"}});
    TessaryResult last = TESSARY_RESULT_OK;
    for (int failing = 1;; ++failing) {
        // The nth allocation fails, with n rising by one in each round, so every allocation of the
        // proof print has its turn.
        failing_allocation = failing;
        const TessaryResult result = proof(id);
        // The counter is put back to 0 at once, so that the checks below can allocate. If it is
        // still above 0, the proof print ended before the nth allocation and ran undisturbed.
        if (std::exchange(failing_allocation, 0) > 0) break; // there weren't so many
        ASSERT_THAT(printed(), IsEmpty()) << failing;
        EXPECT_NE(last = result, 0);
    }
    // The last round that failed must report the lack of memory, and the undisturbed one has
    // printed the single copy.
    EXPECT_EQ(last, -3);
    EXPECT_EQ(printed().size(), 1U);
}

TEST(JobActionsOnce, NoReconnectionRepeatsOne)
{
    using Workflow = std::function<TessaryResult(TessarySessionHandle *)>;
    // Each entry names the request whose answer gets lost and a call that sends it. Several are
    // reached by a detour, such as JOBM_duplicateJob by a proof print and JOBM_moveJobsRelative by
    // a position.
    const std::pair<const char *, Workflow> cases[] = {
        {"JOBM_performAction", [](auto *s) { return JOBM_performActionForSingleJob(s, TESSARY_JOBACTION_PRINT, "B", nullptr); }},
        {"JOBM_performAction2",
         [](auto *s) { return JOBM_performAction2(s, TextArray{"B"}, TextArray{"noon"}, 1, TESSARY_JOBACTION_PRINT, nullptr); }},
        {"JOBM_performActionWithAttrs",
         [](auto *s) { return JOBM_performActionWithAttrs(s, "B", TESSARY_JOBACTION_FORCE_PRINT, nullptr, 0, nullptr); }},
        {"JOBM_duplicateJob",
         [](auto *s) { return JOBM_performActionForSingleJob(s, TESSARY_JOBACTION_PROOF_PRINT, "B", nullptr); }},
        {"JOBM_cancelAllRipping", [](auto *s) { return JOBM_cancelAllRipping(s, nullptr); }},
        {"JOBM_cancelAllPrinting", [](auto *s) { return JOBM_cancelAllPrinting(s, nullptr); }},
        {"JOBM_moveJobsRelative", [](auto *s) { return JOBM_setJobPosition(s, "B", QUEUE_HELD, "A", 0, nullptr); }},
        {"JOBM_setJobAttributes", [](auto *s) { return JOBM_recallAndRerip(s, "B", true, true, nullptr); }},
        {"JOBM_testAndSetLockFlag", [](auto *s) { return JOBM_testAndSetLockFlag(s, "B", "mine", nullptr); }},
        {"JOBM_clearLockFlag", [](auto *s) { return JOBM_clearLockFlag(s, "B", "mine", nullptr); }},
        {"JOBM_addLockContext", [](auto *s) { return JOBM_addLockContext(s, "desk", nullptr, nullptr); }}};
    // Declared after the cases, so the threads are joined before the table they refer to goes
    // away.
    std::vector<std::jthread> side_by_side;
    for (const auto &one : cases)
        side_by_side.emplace_back([&one] {
            const auto &[call, workflow] = one;
            JobStage stage({.connection = {.automatic = true}});
            queue_up(stage, "AB");
            // This and the next answer force the detours: without them the server would do the
            // proof print and the position by itself.
            stage.server.job_actions.refuse_proof_prints();
            stage.server.bend("JOBM_setJobPosition", answering(-100));
            // The server has the request but the connection is cut before the reply. The client
            // can't tell whether the action was done, and sending it again could do it twice, so
            // it reports -9.
            stage.server.bend(call, {.cut = Bend::Cut::before_reply, .times = 1});
            EXPECT_EQ(workflow(stage.session), -9) << call;
            EXPECT_TRUE(stage.client.comes_back());
            EXPECT_EQ(stage.server.log(call).size(), 1U) << call;
        });
}

TEST(JobActionsUnderFaults, ASuccessIsTheWholeWork)
{
    using Workflow = std::function<TessaryResult(TessarySessionHandle *, TessaryNBTicket *)>;
    const std::pair<const char *, Workflow> cases[] = {
        {"proof print",
         [](auto *s, auto *ticket) { return JOBM_performActionForSingleJob(s, TESSARY_JOBACTION_PROOF_PRINT, "B", ticket); }},
        {"recall", [](auto *s, auto *ticket) { return JOBM_recallAndRerip(s, "B", true, true, ticket); }},
        {"position", [](auto *s, auto *ticket) { return JOBM_setJobPosition(s, "B", QUEUE_HELD, "A", 0, ticket); }}};
    std::vector<std::jthread> side_by_side;
    for (const auto &one : cases)
        side_by_side.emplace_back([&one] {
            // Refusals mean "no value" or "nothing to recall" here.
            sweep(cuts + restarts + lost_answers + Faults{Fault::gone}, {.automatic = true}, [&one](Round &round) {
                SCOPED_TRACE(one.first);
                auto &jobs = round.server.jobs;
                // With a record count of 9 and a layout the proof copy is of the imposed kind,
                // whose limit is looked for below.
                for (const char *const id : {"A", "B"})
                    jobs.add({{"status", "held"}, {"pdl", "pdf"}, {"record count", "9"}, {"OvImpLayout", "4-up"}}, id);
                round.server.job_actions.refuse_proof_prints();
                round.server.teach("JOBM_setJobPosition", [](const Received &) { return Answer::result(-100); });
                OpenSession session{round.handle, JOBM_openSession, JOBM_closeSession};
                const TessaryResult result = round.run([&](TessaryNBTicket *ticket) { return one.second(session, ticket); });

                std::vector<std::pair<std::string, Attributes>> state;
                for (const std::string &id : jobs.ids()) state.emplace_back(id, jobs.attributes(id));
                // The number of actions belongs to the state, because an action that was done
                // twice need not show in the attributes.
                round.expect_whole_work(result, std::pair(state, round.server.log("JOBM_performAction").size()));
                EXPECT_NE(result, TESSARY_RESULT_JOB_NOT_FOUND);
                // Whatever the fault was, a copy that got printed must carry its limit to one
                // record. An unlimited copy may remain, but not printed.
                for (const std::string &printed : jobs.ids({{"status", "done printing"}}))
                    EXPECT_EQ(jobs.value(printed, "OvInpPrintRange"), "1");
                // A call that fails because of a restart must blame the lost connection or the
                // handle that died with it.
                if (round.is_among(restarts) && result != 0) {
                    EXPECT_THAT(result, testing::AnyOf(TESSARY_RESULT_CONNECTION_FAILED, TESSARY_RESULT_INVALID_HANDLE));
                }
            });
        });
}

TEST_F(JobActions, ARecallStopsAtAStepOfWhichNothingIsKnown)
{
    const std::string id = add({{"status", "waiting to print"}});
    // A recall sends two actions before it changes the settings. Unanswered at the first action it
    // stops at 1, and unanswered at the settings it stops at 2, without going on to the rip.
    for (const auto &[call, actions] : {std::pair("JOBM_performAction", 1U), {"JOBM_setJobAttributes", 2U}}) {
        server.forget();
        server.bend(call, {.answer = Answer::result(-102), .times = 1});
        EXPECT_EQ(JOBM_recallAndRerip(session, id.c_str(), true, true, nullptr), -102);
        EXPECT_EQ(server.log("JOBM_performAction").size(), actions);
    }
}

TEST_F(JobActions, ARecallRipsWhateverWasRefusedBefore)
{
    const std::string id = add({{"status", "waiting to print"}});
    // Plain refusals, unlike the -102 above, don't stop a recall. It passes the refused action,
    // two refused reads and the refused settings, and still rips the job.
    server.bend("JOBM_performAction", {.answer = Answer::result(-6), .times = 1});
    server.bend("JOBM_getJobAttribute", {.answer = Answer::result(-6), .times = 2});
    server.bend("JOBM_setJobAttributes", answering(-63));
    // The result is the refusal of the settings, not the earlier -6.
    EXPECT_EQ(JOBM_recallAndRerip(session, id.c_str(), true, true, nullptr), -63);
    EXPECT_EQ(status(id), "done ripping");
    // With false as the first switch no settings are sent, so the bent answer isn't met and the
    // count stays at 1.
    EXPECT_EQ(JOBM_recallAndRerip(session, id.c_str(), false, true, nullptr), 0);
    EXPECT_EQ(server.log("JOBM_setJobAttributes").size(), 1U);
}

TEST_F(JobActions, ARecallGivesUpOnAJobThatIsNotSpooled)
{
    const std::string id = add({{"status", "printing"}});
    // The server accepts the action but does nothing, so the job stays in "printing" and the
    // recall keeps asking for its status.
    server.bend("JOBM_performAction", answering(0));
    INIT_setTimeout(client, 1, nullptr);
    EXPECT_EQ(JOBM_recallAndRerip(session, id.c_str(), true, true, nullptr), -102);
    // With a timeout of 1 the client gives up after 20 reads.
    EXPECT_EQ(server.log("JOBM_getJobAttribute").size(), 20U);

    INIT_setTimeout(client, 0, nullptr);
    Ticket ticket;
    ASSERT_EQ(JOBM_recallAndRerip(session, id.c_str(), true, true, ticket), 0);
    // The number covers the whole log: 20 reads of the first recall and 15 of this one.
    ASSERT_TRUE(server.wait_for("JOBM_getJobAttribute", 35));
    server.bend("JOBM_getJobAttribute", answering(-102));
    EXPECT_EQ(ticket.result(), -102);
    ticket.end();

    server.bend("JOBM_getJobAttribute", {.hold = true});
    // Taken while no recall is running, so the next read is surely the one that is held.
    const int reads = static_cast<int>(server.log("JOBM_getJobAttribute").size());
    ASSERT_EQ(JOBM_recallAndRerip(session, id.c_str(), true, true, ticket), 0);
    ASSERT_TRUE(server.wait_for("JOBM_getJobAttribute", reads + 1));
    NB_cancel(ticket);
    // The held read will now find the status that the recall waits for. The cancel came first and
    // must win, so the recall still ends with -103.
    server.jobs.set(id, "status", "done spooling");
    server.release("JOBM_getJobAttribute");
    EXPECT_EQ(ticket.result(), -103);

    // Three recalls with two actions each, and none of them got as far as the settings.
    EXPECT_EQ(server.log("JOBM_performAction").size(), 3 * 2U);
    EXPECT_THAT(server.log("JOBM_setJobAttributes"), IsEmpty());
}

TEST_F(JobActions, AJobGetsItsPositionWithAndWithoutTheServersCall)
{
    // Direction 0 means before the reference, 1 after it, and without a reference the front and
    // the end. Direction 2 takes the reference's place: D moves up to B and lands before it
    // (ADBCE), A moves down to D and lands after it (BCDAE).
    const struct {
        const char *job, *reference;
        int32 direction;
        const char *order; // NULL: a job isn't found
    } cases[] = {{"D", "B", 0, "ADBCE"},     {"D", "B", 1, "ABDCE"},     {"A", "D", 1, "BCDAE"}, {"A", "D", 0, "BCADE"},
                 {"C", "D", 0, "ABCDE"},     {"C", "B", 1, "ABCDE"},     {"C", "C", 1, "ABCDE"}, {"C", nullptr, 0, "CABDE"},
                 {"C", nullptr, 1, "ABDEC"}, {"D", "B", 2, "ADBCE"},     {"A", "D", 2, "BCDAE"}, {"C", nullptr, 2, "ABDEC"},
                 {"X", "B", 0, nullptr},     {nullptr, "B", 0, nullptr}, {"C", "Y", 0, nullptr}};
    queue_up(*this, "ABCDE");
    for (const bool falls_back : {false, true}) {
        server.bend("JOBM_setJobPosition", {.not_offered = falls_back});
        for (const auto &[job, reference, direction, order] : cases) {
            // Direction 2 is tried with the client's own way alone.
            if (!falls_back && direction == 2) continue;
            SCOPED_TRACE(testing::Message() << job << ' ' << reference << ' ' << direction << ' ' << falls_back);
            // The cases build on one order, so it is put back before each of them.
            ASSERT_EQ(JOBM_setJobOrder(session, TextArray{"A", "B", "C", "D", "E"}, 5, QUEUE_HELD, nullptr), 0);
            server.forget();
            EXPECT_EQ(JOBM_setJobPosition(session, job, QUEUE_HELD, reference, direction, nullptr), order ? 0 : -50);
            const std::string now = order_of(*this);
            EXPECT_EQ(now, order ? order : "ABCDE");
            // The client's own way needs one relative move, and none if the job is already in
            // place, as with C before D. The server's call needs none at all.
            EXPECT_EQ(server.log("JOBM_moveJobsRelative").size(), falls_back && now != "ABCDE" ? 1U : 0U);
        }
    }
    // The job exists but not in this queue, which counts as not found.
    EXPECT_EQ(JOBM_setJobPosition(session, "A", QUEUE_WAITING_TO_RIP, nullptr, 1, nullptr), -50);
}

TEST_F(JobActions, SeveralJobsMoveTogether)
{
    queue_up(*this, "ABCDE");
    EXPECT_EQ(JOBM_moveJobs(session, TextArray{"B", "D"}, 2, QUEUE_HELD, MOVE_TO_BOTTOM, nullptr), 0);
    EXPECT_EQ(order_of(*this), "ACEBD");
    // A positive distance leads to the front and stops there. In ACEBD, C could go up by one place
    // only and becomes first, while D goes from the fifth place to the third.
    EXPECT_EQ(JOBM_moveJobsRelative(session, TextArray{"C", "D"}, 2, QUEUE_HELD, 2, nullptr), 0);
    EXPECT_EQ(order_of(*this), "CADEB");
}

TEST_F(JobActions, StatusesAreCountedLastMetFirst)
{
    const auto count = [&](int32 result) {
        char **statuses = nullptr;
        int32 *counts = nullptr;
        // Starts at -1, so a call that fails without setting the size is noticed by the check
        // below.
        int32 size = -1;
        EXPECT_EQ(JOBM_getNumJobsByStatus(session, &statuses, &counts, &size, nullptr), result);
        EXPECT_EQ(size == 0, !statuses && !counts);
        std::string told;
        for (int32 i = 0; const std::string &status : taken(statuses, size))
            told += status + '=' + std::to_string(counts[i++]) + ' ';
        tessary_free(counts);
        return told;
    };
    EXPECT_EQ(count(0), "");
    // A job without a status is left out of the count altogether.
    server.jobs.add({{"title", "no status"}});
    EXPECT_EQ(count(0), "");
    for (const char *const status : {"ripping", "held", "ripping", "", "Held"}) add({{"status", status}});
    // "ripping" was met first and so comes last, with both its jobs in one entry. "held" and
    // "Held" are different statuses.
    EXPECT_EQ(count(0), "Held=1 =1 held=1 ripping=2 ");

    // The number of jobs is checked before it is used: a negative one is taken as an error code,
    // here -88, and one too large for a list gives -10.
    for (const auto &[jobs, result] : {std::pair(-1, -88), {2'000'000'000, -10}}) {
        server.bend("JOBM_getNumJobs", {.answer = Answer::with({Value::of(0), Value::of(jobs)})});
        EXPECT_EQ(count(result), "");
    }
    server.bend("JOBM_getNumJobs", {.answer = Answer::only(0)});
    EXPECT_EQ(count(-10), "");
    server.bend("JOBM_getNumJobs", {.answer = Answer::with({Value::of(0), Value::of(9)})}); // some have gone since
    // The announced 9 is an upper bound. What arrives is counted, and fewer jobs are no error.
    EXPECT_EQ(count(0), "Held=1 =1 held=1 ripping=2 ");
    server.bend("JOBM_getJobListWithSelectedAttributes", answering(-6));
    EXPECT_EQ(count(-6), "");
}

TEST_F(JobActions, AProofCopyIsListedAsInvisible)
{
    // Nothing turns the proof print down here, so the server makes the copy itself.
    ASSERT_EQ(proof(add()), 0);
    char **ids = nullptr;
    char **statuses = nullptr;
    int32 *invisible = nullptr;
    int32 count = 0;
    ASSERT_EQ(JOBM_getJobVisStatList(session, &ids, &statuses, &invisible, &count, nullptr), 0);
    EXPECT_EQ(taken(ids, count), server.jobs.ids());
    EXPECT_THAT(taken(statuses, count), ElementsAre("done spooling", "done printing"));
    // The flags run parallel to the ids: 0 for the job and 1 for its hidden copy.
    EXPECT_THAT(std::vector(invisible, invisible + count), ElementsAre(0, 1));
    tessary_free(invisible);
}

} // namespace
