/*
 * Checks that a group of jobs gets the flag "container" on all of them or on none, and what a
 * claim tells when that can't be known. Claims and unlocks go through the library, while
 * flagged_on reads the flags straight from the server. The first tests bend single calls, the
 * outage tests cut the connection, and the sweeps repeat one claim or unlock under a list of
 * faults. A replaced JOBM_clearLockFlag counts the clears and can hold a roll-back until an outage
 * is noticed.
 */
#include <future>

#include <dlfcn.h>

#include <zorp10/init.h>

#include "comes_true.h"
#include "container_stage.h"

// Set by a test just before it stops the server. The first clear after that turns it back to
// false, so only that one waits. These variables are atomic because clears run while the test's
// own thread waits.
static std::atomic<bool> is_cut = false;
static std::atomic<bool> is_known_to_be_cut = false;
static std::atomic<int> clears = 0;

// Stands in front of the library's own, so that a roll-back begins only when the library knows of the outage.
TessaryResult JOBM_clearLockFlag(TessarySessionHandle *session, const char *job, const char *flag, TessaryNBTicket *ticket)
{
    // RTLD_NEXT finds the definition behind this one, the library's, under this function's own
    // name.
    static auto *const clear = reinterpret_cast<decltype(&JOBM_clearLockFlag)>(dlsym(RTLD_NEXT, __func__));
    const auto is_down = [&] { return INIT_handleIsValid(session->server_handle, nullptr) != TESSARY_RESULT_OK; };
    ++clears;
    if (is_cut.exchange(false)) is_known_to_be_cut = comes_true(is_down);
    return clear(session, job, flag, ticket);
}

namespace {

TessaryResult claim(TessarySessionHandle *session, TextArray group, const char *container = nullptr)
{
    return JOBM_lockContainerGroup(session, group, group.count(), container, nullptr);
}

TessaryResult unlock(TessarySessionHandle *session, TextArray group)
{
    return JOBM_unlockContainerGroup(session, group, group.count(), nullptr);
}

std::string flagged_on(printserver::WholeServer &server)
{
    std::string jobs;
    for (const std::string &job : server.jobs.ids())
        if (server.job_locks.flags(job).contains("container")) jobs += job;
    return jobs;
}

class GroupLock : public ContainerTest {
protected:
    std::string flagged() { return flagged_on(server); }
};

TEST_F(GroupLock, TakesAllOrNoneAndLeavesOtherClaimsAlone)
{
    ASSERT_EQ(claim(session, {"B", "C"}), TESSARY_RESULT_OK);
    EXPECT_EQ(claim(session, {"A", "B", "D"}), TESSARY_RESULT_BUSY);
    // The missing job is told of rather than the busy B, although B comes first.
    EXPECT_EQ(claim(session, {"B", "gone", "C", "A"}), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(flagged(), "BC");
    EXPECT_EQ(unlock(session, {"gone", "B", "C"}), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_lockContainerGroup(session, nullptr, -1, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(flagged(), "");
}

TEST_F(GroupLock, TakesAChildOnlyForItsOwnContainer)
{
    given("", {"A"});
    // An empty mark counts as none, or the last claim would fail for B. A is X's child, so only a
    // claim that names X gets it.
    server.jobs.set("B", "inContainer", "");
    EXPECT_EQ(claim(session, {"A", "B"}), TESSARY_RESULT_BUSY);
    EXPECT_EQ(claim(session, {"A", "B"}, "Y"), TESSARY_RESULT_BUSY);
    EXPECT_EQ(claim(session, {"A", "B"}, "X"), TESSARY_RESULT_OK);
}

TEST_F(GroupLock, FailsWhereTheServerDoesNotTell)
{
    ASSERT_EQ(claim(session, {"D"}), TESSARY_RESULT_OK);
    for (const char *const call : {"JOBM_testAndSetLockFlag", "JOBM_getJobAttribute"}) {
        // The second such call is refused, so whatever A got by then has to be taken back. With
        // the next bend the first call is refused, but D, which is held already, makes the result
        // busy.
        server.bend(call, {.answer = Answer::result(refused), .after = 1, .times = 1});
        EXPECT_EQ(claim(session, {"A", "B", "C"}), refused);
        server.bend(call, {.answer = Answer::result(refused), .times = 1});
        EXPECT_EQ(claim(session, {"A", "D"}), TESSARY_RESULT_BUSY);
        EXPECT_EQ(flagged(), "D");
    }
    // A job without the mark is in no container, which is no failure.
    server.bend("JOBM_getJobAttribute", answering(TESSARY_RESULT_ITEM_NOT_FOUND));
    EXPECT_EQ(claim(session, {"A"}), TESSARY_RESULT_OK);
}

TEST_F(GroupLock, TellsOfAFlagThatMayHaveBeenSet)
{
    ASSERT_EQ(claim(session, {"D"}), TESSARY_RESULT_OK);
    // The third request is B's: the server sets the flag, but the reply is a time-out. A is
    // cleared again, and the result tells of the time-out instead of the busy D.
    server.bend("JOBM_testAndSetLockFlag", {.after = 2, .times = 1, .after_work = Answer::result(TESSARY_RESULT_TIMEOUT)});
    EXPECT_EQ(claim(session, {"A", "D", "B", "C"}), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(flagged(), "BD"); // for all that the call knows, B's is another client's
}

TEST_F(GroupLock, TellsOfFlagsThatMayBeLeft)
{
    given("", {"B"});
    server.bend("JOBM_openSession", answering(TESSARY_RESULT_BUSY));
    for (const TessaryResult unknown : {TESSARY_RESULT_INVALID_HANDLE, TESSARY_RESULT_TIMEOUT}) {
        server.bend("JOBM_clearLockFlag", {.answer = Answer::result(unknown), .times = 1});
        // A has to be cleared because B is X's, and that clear ends unknown. This outranks both
        // the busy B and the missing job, since A may still be flagged.
        EXPECT_EQ(claim(session, {"A", "B", "gone"}), unknown);
        unlock(session, {"A", "B"});
    }
}

TEST_F(GroupLock, WaitsForASilentServerOnlyTwice)
{
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("JOBM_testAndSetLockFlag", {.silent = true, .after = 2});
    server.bend("JOBM_clearLockFlag", {.silent = true});
    TextArray others{"C", "D", "X"};
    Ticket unlocking;
    ASSERT_EQ(JOBM_unlockContainerGroup(session, others, 3, unlocking), TESSARY_RESULT_OK);
    EXPECT_EQ(claim(session, {"A", "B", "C"}), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(unlocking.result(), TESSARY_RESULT_TIMEOUT);
    // Five clears are sent: C, D and X by the unlock, A and B by the roll-back. X and B go out
    // without a wait for their replies.
    EXPECT_TRUE(server.wait_for("JOBM_clearLockFlag", 5));
    EXPECT_EQ(awaited_calls(server, "JOBM_clearLockFlag"), 3); // C, D and, since its claim has waited, only A
}

TEST_F(GroupLock, IsKeptAgainstAnotherClient)
{
    std::atomic<int> holders = 0;
    const auto compete = [&](const Texts &group) {
        Connection client(server);
        OpenSession own(client, JOBM_openSession, JOBM_closeSession);
        for (int held = 0; held < 30;) {
            if (claim(own, group) != TESSARY_RESULT_OK) continue;
            ++held;
            EXPECT_EQ(++holders, 1);
            EXPECT_EQ(claim(own, {"B"}), TESSARY_RESULT_BUSY);
            // Counted down before the unlock, since the other client may take B and count itself
            // the moment it is free.
            --holders;
            unlock(own, group);
        }
    };
    // The future's destructor waits for the thread, so what compete refers to outlives it.
    auto other = std::async(std::launch::async, compete, Texts{"A", "B"});
    compete({"B", "C"});
}

TEST(GroupLockOutage, LeavesNoFlagInTheWayOfTheNextClaimAndWaitsOnlyOnceForALostServer)
{
    for (const bool is_short : {true, false}) {
        Stage stage({.automatic = true});
        Workbench bench(stage);
        // A and B are flagged, and C's request is held at the server when the outage begins.
        stage.server.bend("JOBM_testAndSetLockFlag", {.hold = true, .after = 2, .times = 1});
        TextArray group{"A", "B", "C"};
        Ticket ticket;
        ASSERT_EQ(JOBM_lockContainerGroup(bench.session, group, 3, nullptr, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(stage.server.wait_for("JOBM_testAndSetLockFlag", 3));
        if (!is_short) INIT_setTimeout(stage.handle, 1, nullptr);
        clears = 0;
        is_known_to_be_cut = false;
        // Must be set before the stop, which can start the roll-back at once.
        is_cut = true;
        stage.server.stop();
        EXPECT_TRUE(comes_true([] { return is_known_to_be_cut.load(); }));
        if (is_short) stage.server.start();
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(flagged_on(stage.server), is_short ? "" : "AB");
        // With the server back, both flags are cleared. While it is gone, the first failed clear
        // ends the roll-back, so there is one wait and not two.
        EXPECT_EQ(clears, is_short ? 2 : 1);
    }
}

TEST(GroupLockOutage, AFlagIsClearedAlsoWhenTheReplyIsLostAgain)
{
    Stage stage({.automatic = true});
    Workbench bench(stage);
    bench.given("", {"B"});
    // Two clears in a row lose their reply. B is X's child, so the claim fails and A's flag is the
    // one to clear.
    stage.server.bend("JOBM_clearLockFlag", {.answer = Answer::only(0), .cut = Bend::Cut::before_reply, .times = 2});
    EXPECT_EQ(claim(bench.session, {"A", "B"}), TESSARY_RESULT_BUSY);
    EXPECT_EQ(flagged_on(stage.server), "");
}

TEST(GroupLockSweep, AClaimIsNotRepeatedAndNeverTakesAnotherContainersChild)
{
    for (const bool is_free : {true, false})
        sweep(all_faults, {.automatic = true}, [=](Round &round) {
            Workbench bench(round);
            if (!is_free) bench.given("", {"B"});
            TextArray group{"A", "B"};
            const TessaryResult result = round.run(
                [&](TessaryNBTicket *ticket) { return JOBM_lockContainerGroup(bench.session, group, 2, nullptr, ticket); });
            // A claim sent again would find its own flag and call a free group busy.
            EXPECT_NE(result, is_free ? TESSARY_RESULT_BUSY : TESSARY_RESULT_OK);
            const std::string flagged = flagged_on(round.server);
            if (round.failed == "JOBM_clearLockFlag" && round.is_among(cuts + restarts)) {
                EXPECT_EQ(result, TESSARY_RESULT_BUSY);
            }
            // Busy promises that no flag is left, except where the server refused a request.
            if (result == TESSARY_RESULT_BUSY && round.fault != Fault::refusal) {
                EXPECT_EQ(flagged, "") << "nothing else would clear it";
            }
            if (!is_free) return;
            round.expect_whole_work(result, flagged);
            // More than one request means that A's was answered, so its flag is known to be set
            // and must be cleared on failure.
            const bool is_a_surely_flagged = round.requests.size() > 1;
            if (result != TESSARY_RESULT_OK && is_a_surely_flagged && round.fault != Fault::gone) {
                EXPECT_EQ(flagged.find('A'), flagged.npos) << "the next claim would meet it";
            }
        });
}

TEST(GroupLockSweep, AnUnlockTriesEveryJobOnceAndTellsOfLostClears)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        Workbench bench(round);
        TextArray group{"A", "B"};
        ASSERT_EQ(claim(bench.session, {"A", "B"}), TESSARY_RESULT_OK);
        const TessaryResult result =
            round.run([&](TessaryNBTicket *ticket) { return JOBM_unlockContainerGroup(bench.session, group, 2, ticket); });
        if (round.fault == Fault::refusal) { // which is ignored on purpose
            EXPECT_EQ(result, TESSARY_RESULT_OK);
        } else {
            round.expect_whole_work(result, flagged_on(round.server));
        }
        if (round.fault == Fault::late_reply) {
            EXPECT_EQ(flagged_on(round.server), "");
        }
        // One clear for each job at most: a lost one is told of, not repeated.
        EXPECT_LE(round.server.log("JOBM_clearLockFlag").size(), 2U);
    });
}

} // namespace
