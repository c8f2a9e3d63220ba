// Waiting for the job that an action creates, and for the end of a RIP.
#include "comes_true.h"
#include "job_stage.h"
#include "protocol.h"

namespace {

using printserver::JobMessage;

const std::string interest_call(zorpcore::protocol::interest_call);

// A call that waits on a server which has accepted its action and does nothing about it.
struct Waiting : JobStage {
    enum Kind { for_new_job, for_end_of_rip, for_both };

    explicit Waiting(Kind kind, const ConnectionOptions &options = {}) : JobStage({kind != for_end_of_rip, options}), kind(kind)
    {
        server.bend("JOBM_performAction", answering(0));
    }
    TessaryResult start()
    {
        return kind == for_new_job ? JOBM_performActionAndWaitForNewJobID(session, TESSARY_JOBACTION_RIP, "old", new_id, ticket)
                                   : JOBM_ripJob(session, "old", new_id, ticket);
    }
    void begin()
    {
        EXPECT_EQ(start(), 0);
        EXPECT_TRUE(server.wait_for("JOBM_performAction"));
    }
    void change(const Attributes &changes) { server.jobs.merge(id, changes); }
    void announce(const std::string &job) { server.jobs.add({{"parent job ID", id}}, job); }
    // With the new ID.
    std::string outcome()
    {
        const std::string result = std::to_string(ticket.result());
        return result + ' ' + new_id;
    }
    void expect_nothing_left()
    {
        ticket.end();
        session.close();
        EXPECT_EQ(left_behind(), "");
        EXPECT_EQ(nb_server_handle_in_use(client, 0), 0);
    }

    const Kind kind;
    const std::string id = server.jobs.add({{"status", "done spooling"}}, "old");
    char new_id[64] = "untouched";
    Ticket ticket;
};

constexpr Waiting::Kind all_kinds[] = {Waiting::for_new_job, Waiting::for_end_of_rip, Waiting::for_both};

TEST(JobWaits, TheFirstEventThatTellsOfTheNewJobStands)
{
    const std::pair<std::function<void(Waiting &)>, std::string> cases[] = {
        {[](Waiting &w) {
             w.change({{"pdl error", "no such font"}});
         },
         "0 "},
        {[](Waiting &w) {
             w.change({{"has been canceled?", "yes"}});
         },
         "0 "},
        {[](Waiting &w) {
             w.change({{"num pages", "0"}, {"status", "done printing"}});
         },
         "0 old"},
        {[](Waiting &w) { w.server.jobs.set(w.add(), "original job ID", "old"); }, "0 job.1"},
        {[](Waiting &w) { w.announce(std::string(63, 'x')); }, "0 " + std::string(63, 'x')},
        {[](Waiting &w) { w.announce(std::string(64, 'x')); }, "-10 "},
        // None of these ends the wait.
        {[](Waiting &w) {
             w.change({{"pdl error", ""}, {"has been canceled?", "no"}, {"status", "done ripping"}});
         },
         "0 later"},
        {[](Waiting &w) {
             w.change({{"num pages", "12"}, {"status", "done ripping"}});
         },
         "0 later"},
        {[](Waiting &w) {
             w.change({{"num pages", "none"}, {"status", "done ripping"}});
         },
         "0 later"},
        {[](Waiting &w) {
             w.add({{"pdl error", "another's"}, {"original job ID", "third"}});
         },
         "0 later"},
        {[](Waiting &w) {
             w.add({{"history", "", Attributes{{"parent job ID", "old"}}}});
         },
         "0 later"},
        {[](Waiting &w) {
             w.server.jobs.push({JobMessage::sheet_fed, job_data("old", Attributes{{"pdl error", "x"}})});
         },
         "0 later"},
        {[](Waiting &w) { w.server.jobs.remove("old"); }, "0 later"}};
    for (int row = 0; const auto &[happen, outcome] : cases) {
        Waiting waiting(Waiting::for_new_job);
        waiting.server.bend("JOBM_performAction", {.answer = Answer::result(0), .hold = true}); // the events overtake its reply
        waiting.begin();
        happen(waiting);
        waiting.announce("later");
        waiting.server.release("JOBM_performAction");
        EXPECT_EQ(waiting.outcome(), outcome) << "row " << row++;
        waiting.expect_nothing_left();
    }
}

TEST(JobWaits, ARipIsWaitedForUntilItsJobHasAnotherStatus)
{
    Waiting waiting(Waiting::for_end_of_rip, {.dedicated_thread = true});
    waiting.server.straighten("JOBM_performAction");
    waiting.server.job_actions.hold_rips(true);
    waiting.begin();
    ASSERT_TRUE(comes_true([&] { return waiting.status("old") == "ripping"; }));
    waiting.add({{"status", "done ripping"}});
    EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(waiting.ticket, nullptr, 1), TESSARY_RESULT_TIMEOUT);
    waiting.server.job_actions.hold_rips(false);
    EXPECT_EQ(waiting.outcome(), "0 old");
    waiting.expect_nothing_left();
}

TEST(JobWaits, OnlyAnotherJobSparesTheWaitForTheRip)
{
    Waiting replaced(Waiting::for_both, {.dedicated_thread = true});
    replaced.begin();
    replaced.announce("new");
    EXPECT_EQ(replaced.outcome(), "0 new");
    replaced.expect_nothing_left();

    Waiting spoilt(Waiting::for_both);
    spoilt.begin();
    spoilt.change({{"pdl error", "no such font"}});
    spoilt.server.jobs.remove("old");
    EXPECT_EQ(spoilt.outcome(), "-50 ");
}

TEST(JobWaits, EveryWaitEndsWithItsTicketItsConnectionOrItsJob)
{
    for (const Waiting::Kind kind : all_kinds) {
        SCOPED_TRACE(kind);
        const std::string so_far = kind == Waiting::for_end_of_rip ? "old" : "";
        Waiting cancelled(kind);
        cancelled.begin();
        NB_cancel(cancelled.ticket);
        EXPECT_EQ(cancelled.outcome(), "-103 " + so_far);
        cancelled.expect_nothing_left();

        Waiting deleted(kind);
        deleted.begin();
        INIT_setTimeout(deleted.client, 2, nullptr);
        deleted.server.jobs.remove("old");

        Waiting cut(kind, {.automatic = true});
        cut.server.bend("JOBM_performAction", {.answer = Answer::result(0), .cut = Bend::Cut::after_reply});
        cut.begin();
        EXPECT_EQ(cut.outcome(), "-9 " + so_far);
        ASSERT_TRUE(cut.client.comes_back());
        EXPECT_EQ(cut.server.log("JOBM_performAction").size(), 1U);

        EXPECT_EQ(deleted.outcome(), "-50 " + so_far);
        deleted.expect_nothing_left();
    }
}

TEST(JobWaits, AJobWhosePagesCannotBeCountedIsNotWaitedForForEver)
{
    Waiting waiting(Waiting::for_new_job);
    waiting.begin();
    INIT_setTimeout(waiting.client, 2, nullptr);
    waiting.server.bend("JOBM_getJobAttribute", answering(TESSARY_RESULT_INVALID_HANDLE));
    waiting.change({{"num pages", "0"}, {"status", "done ripping"}});
    EXPECT_EQ(waiting.outcome(), "-12 ");
}

TEST(JobWaits, NoActionIsSentWithoutListening)
{
    for (const Waiting::Kind kind : all_kinds) {
        SCOPED_TRACE(kind);
        const std::string new_id = kind == Waiting::for_new_job ? "" : "untouched";
        Waiting cancelled(kind);
        cancelled.server.bend(interest_call, {.hold = true});
        ASSERT_EQ(cancelled.start(), 0);
        ASSERT_TRUE(cancelled.server.wait_for(interest_call));
        NB_cancel(cancelled.ticket);
        cancelled.server.release(interest_call);
        EXPECT_EQ(cancelled.outcome(), "-103 " + new_id);
        EXPECT_THAT(cancelled.server.log("JOBM_performAction"), IsEmpty());
        cancelled.expect_nothing_left();

        Waiting refused(kind);
        refused.server.bend(interest_call, {.answer = Answer::only(ZORPCORE_UNKNOWN_CALL)});
        ASSERT_EQ(refused.start(), 0);
        EXPECT_EQ(refused.outcome(), "-100 " + new_id);
        EXPECT_THAT(refused.server.log("JOBM_performAction"), IsEmpty());
    }
}

// The server may send some of the events. If they were counted, the subscription would seem to listen until it has ended.
TEST(JobWaits, AnEventDoesNotHideThatTheSubscriptionWasRefused)
{
    Waiting waiting(Waiting::for_end_of_rip);
    const Bend refusal{.answer = Answer::only(ZORPCORE_UNKNOWN_CALL), .delay = std::chrono::milliseconds(30), .after = 1};
    waiting.server.bend(interest_call, refusal);
    ASSERT_EQ(waiting.start(), 0);
    ASSERT_TRUE(waiting.server.wait_for(interest_call, 2));
    waiting.server.jobs.remove(waiting.add());
    EXPECT_EQ(waiting.outcome(), "-100 untouched");
    EXPECT_THAT(waiting.server.log("JOBM_performAction"), IsEmpty());
}

TEST(JobWaits, OneBufferForBothIDsSurvivesARepetition)
{
    JobStage stage({.connection = {.automatic = true}});
    char id[64] = "old";
    stage.server.jobs.add({}, id);
    stage.server.bend(interest_call, {.cut = Bend::Cut::before_reply, .times = 1});
    EXPECT_EQ(JOBM_performActionAndWaitForNewJobID(stage.session, TESSARY_JOBACTION_DUPLICATE, id, id, nullptr), 0);
    EXPECT_THAT(stage.server.jobs.ids(), ElementsAre("old", id));
}

TEST(JobWaits, WhatNeedsNoWaitOrCannotWorkReturnsAtOnce)
{
    const std::string too_long(64, 'x');
    const struct {
        TessaryJobAction action;
        const char *job;
        int32 result;
        std::string new_id;
        bool listens;
    } cases[] = {{TESSARY_JOBACTION_DELETE, "gone", -50, "gone", false},
                 {TESSARY_JOBACTION_PRINT_AND_HOLD, "gone", -50, "gone", false},
                 {TESSARY_JOBACTION_DUPLICATE, "gone", -50, "", true},
                 {TESSARY_JOBACTION_DELETE, nullptr, -1, "untouched", false},
                 {TESSARY_JOBACTION_DUPLICATE, too_long.c_str(), -1, "untouched", false}};
    JobStage stage({.rip_makes_job = false});
    for (const auto &[action, job, result, expected, listens] : cases) {
        stage.server.forget();
        char new_id[64] = "untouched";
        EXPECT_EQ(JOBM_performActionAndWaitForNewJobID(stage.session, action, job, new_id, nullptr), result);
        EXPECT_EQ(new_id, expected);
        EXPECT_EQ(stage.server.log(interest_call).empty(), !listens);
    }
    EXPECT_EQ(JOBM_ripJob(stage.session, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(JOBM_ripJob(stage.session, "gone", nullptr, nullptr), -50);
}

TEST(JobWaits, WhicheverRequestFailsTheJobIsRippedAtMostOnce)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        OpenSession session{round.handle, JOBM_openSession, JOBM_closeSession};
        const std::string id = round.server.jobs.add({{"status", "done spooling"}});
        char new_id[64] = "";
        const TessaryResult result =
            round.run([&](TessaryNBTicket *ticket) { return JOBM_ripJob(session, id.c_str(), new_id, ticket); });
        EXPECT_LE(round.server.log("JOBM_performAction").size(), 1U);
        if (result == 0 || round.failed.empty()) {
            EXPECT_THAT(round.server.jobs.ids(), ElementsAre(id, new_id));
        }
    });
}

} // namespace
