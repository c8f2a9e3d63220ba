// Listing and finding jobs, and their attributes.
#include <zorp10/init.h>
#include <zorp10/jobm.h>

#include "server_test.h"

namespace {

using printserver::Answer;
using printserver::Value;
using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<std::string>;

// An output, released with this.
struct IdList {
    // Also runs when the call wrote nothing, which is why both members start out empty.
    ~IdList() { freeStringList(ids, count); }
    // Relies on the count being 0 whenever the array is null.
    Ids read() const { return Ids(ids, ids + count); }

    char **ids = nullptr;
    int32 count = 0;
};

class Jobs : public ServerTest {
protected:
    struct Page {
        TessaryResult result;
        Ids ids{};
        std::vector<std::optional<Attributes>> lists{};
    };

    // Offers room for three ids of up to 63 characters and a terminator. The count goes in as that
    // room and comes back as the number of jobs filled in. If no lists come back, the page has a
    // result but no ids.
    Page page(int32 skip, int32 max, TessaryAttributes *selection = nullptr)
    {
        char buffers[3][64] = {};
        char *ids[] = {buffers[0], buffers[1], buffers[2]};
        TessaryAttributes **lists = nullptr;
        int32 count = 3;
        Page page{JOBM_getJobListWithSelectedAttributes(jobs, skip, max, ids, selection, &lists, &count, nullptr)};
        for (int32 i = 0; lists && i < count; ++i) {
            page.ids.push_back(ids[i]);
            page.lists.push_back(attributes_of(lists[i]));
            // The lists are released one by one, and then the array that held them.
            freeTessaryAttributes(lists[i]);
        }
        tessary_free(lists);
        return page;
    }

    // Gives the id, or the result as text if there is none, so "-50" in an expectation is a result
    // and not a job.
    std::string find(int32 number)
    {
        char *id = nullptr;
        const TessaryResult result = JOBM_findJobByNumber(jobs, number, &id, nullptr);
        const std::string found = id ? id : std::to_string(result);
        tessary_free(id);
        return found;
    }

    // The scope names the settings whose defaults complete the list; with null the job's own
    // attributes come back as they are. Gives nothing if the call succeeds without a list.
    std::optional<Attributes> completed(const char *id, const char *scope)
    {
        AttributeList list;
        EXPECT_EQ(JOBM_getJobAttributesEx(jobs, id, scope, list.out(), nullptr), TESSARY_RESULT_OK);
        return list.read();
    }

    OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession};
};

// A maximum of 0 sets no limit, so the three buffers do. Jobs are selected before they are
// skipped: of the held jobs 1, 3 and 5, skipping one leaves 3 and 5. A key without a value selects
// no jobs but narrows the attributes that are returned.
TEST_F(Jobs, ComeInPagesOfSelectedJobsAndKeys)
{
    for (int i = 1; i <= 5; ++i) server.jobs.add({{"title", std::to_string(i)}, {"status", i % 2 ? "held" : "done"}});
    EXPECT_THAT(page(0, 0).ids, ElementsAre("job.1", "job.2", "job.3"));
    EXPECT_THAT(page(3, 0).ids, ElementsAre("job.4", "job.5"));
    EXPECT_THAT(page(1, 1).lists, ElementsAre(server.jobs.attributes("job.2")));
    EXPECT_THAT(page(9, 0).ids, IsEmpty());
    EXPECT_THAT(page(4, 0, AttributeList({{"title"}})).lists, ElementsAre(Attributes{{"title", "5"}}));
    EXPECT_THAT(page(1, 0, AttributeList({{"status", "held"}})).ids, ElementsAre("job.3", "job.5"));

    // The named jobs share out the places they already had: 3 and 1 swap, and job 2 stays between
    // them.
    server.jobs.reorder({"job.3", "job.1"});
    EXPECT_THAT(page(0, 0).ids, ElementsAre("job.3", "job.2", "job.1"));
    // Job 5 is held too but vanishes while job 3 is being deleted. The deletion must still succeed
    // when it finds that job gone.
    server.jobs.on_removal([&](const std::string &id) {
        if (id == "job.3") server.jobs.remove("job.5");
    });
    EXPECT_EQ(JOBM_deleteJobsWithSelectedAttributes(jobs, AttributeList({{"status", "held"}}), nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(page(0, 0).ids, ElementsAre("job.2", "job.4"));
}

// 63 characters and the terminator just fill a buffer of 64. With one more the id would be cut and
// could name another job, so the whole page fails.
TEST_F(Jobs, APageWithACutIdOrWithoutItsCountIsNoPage)
{
    server.jobs.add({}, std::string(63, 'x'));
    EXPECT_EQ(page(0, 0).result, TESSARY_RESULT_OK);
    server.jobs.add({}, std::string(64, 'x'));
    EXPECT_EQ(page(0, 0).result, TESSARY_RESULT_PROTOCOL_ERROR);
    for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
        // A maximum of 1 asks just for the id that fits, so the error is due to the answer and not
        // to the long id.
        server.bend("JOBM_getJobListWithSelectedAttributes", {.answer = answer});
        EXPECT_EQ(page(0, 1).result, TESSARY_RESULT_PROTOCOL_ERROR);
    }
}

// The count and the ids come from separate calls, so they can disagree. With three jobs, a count
// of 2 gives the first two and a count of 5 gives all three. A negative count is an empty list,
// and 4'194'305, which is 2^22 + 1, is refused.
TEST_F(Jobs, AllAtOnceAreThoseThatWereCountedAndAreStillThere)
{
    for (int i = 0; i < 3; ++i) server.jobs.add();
    const std::tuple<int32, TessaryResult, Ids> cases[] = {
        {-1, TESSARY_RESULT_OK, {}},
        {2, TESSARY_RESULT_OK, {"job.1", "job.2"}},
        {5, TESSARY_RESULT_OK, {"job.1", "job.2", "job.3"}},
        {4'194'305, TESSARY_RESULT_PROTOCOL_ERROR, {}},
    };
    for (const auto &[counted, result, expected] : cases) {
        server.bend("JOBM_getNumJobs", {.answer = Answer::with({Value::of(0), Value::of(counted)})});
        IdList all;
        EXPECT_EQ(JOBM_getAllJobs(jobs, &all.ids, &all.count, nullptr), result);
        EXPECT_EQ(all.read(), expected);
        EXPECT_EQ(all.ids == nullptr, expected.empty());
        // The array is as long as the count that was told. For a count of 5 and three jobs, slots
        // 3 and 4 must be null.
        for (int32 spare = all.count; all.ids && spare < counted; ++spare) EXPECT_EQ(all.ids[spare], nullptr);
    }
}

// A refusal comes back as it is. A cut is a lost connection unless the session reconnects by
// itself, in which case the call succeeds with its job.
TEST(AllJobs, LeaveTheirArrayAfterAFailureUnlessTheConnectionIsLost)
{
    for (const bool automatic : {false, true})
        sweep(cuts + refusals, {.automatic = automatic}, [automatic](Round &round) {
            round.server.jobs.add();
            OpenSession jobs(round.handle, JOBM_openSession, JOBM_closeSession);
            IdList all;
            const TessaryResult result = round.disturb([&] { return JOBM_getAllJobs(jobs, &all.ids, &all.count, nullptr); });
            // A round in which no call failed counts as undisturbed, so its result is expected to
            // be fine.
            const bool refused = round.fault == Fault::refusal, lost = !refused && !automatic && !round.failed.empty();
            EXPECT_EQ(result, refused ? round.refusal : lost ? TESSARY_RESULT_CONNECTION_FAILED : TESSARY_RESULT_OK);
            // A refused count comes before there is an array. A refusal after it leaves the array
            // to the caller, who has to release it.
            EXPECT_EQ(all.ids == nullptr, lost || (refused && round.failed == "JOBM_getNumJobs"));
            if (!refused) {
                EXPECT_EQ(all.read(), lost ? Ids() : Ids{"job.1"});
            }
        });
}

// A job is there before the session is opened, so success with an empty list would be a lost
// answer taken for a real one.
TEST(AllJobs, AnAnswerThatNeverCameIsNoEmptyList)
{
    sweep(restarts + lost_answers + Faults{Fault::gone}, {.automatic = true}, [](Round &round) {
        round.server.jobs.add();
        OpenSession jobs(round.handle, JOBM_openSession, JOBM_closeSession);
        IdList all;
        const TessaryResult result =
            round.run([&](TessaryNBTicket *ticket) { return JOBM_getAllJobs(jobs, &all.ids, &all.count, ticket); });
        round.expect_whole_work(result, all.read());
    });
}

// The text behind the last dot is read leniently, so " 12x" is 12. An id without a dot, or with no
// digits there, has no number and does not count as 0. 4294967301 is 2^32 + 5 and must not wrap
// round to 5.
TEST_F(Jobs, AreFoundByTheNumberBehindTheirLastDot)
{
    EXPECT_EQ(find(0), "-50");
    for (const char *const id : {"A.B.12", "C. 12x", "5", "D.5.x", "E.", "F.4294967301", "G.-3", "H.9"}) server.jobs.add({}, id);
    // Of two jobs with number 12 the later one is given here, whereas the search for several
    // numbers below gives the first.
    EXPECT_EQ(find(12), "C. 12x");
    EXPECT_EQ(find(5), "-50");
    EXPECT_EQ(find(0), "-50");
    // A negative number is refused outright, although "G.-3" is there.
    EXPECT_EQ(find(-3), "-1");

    // The results follow the order of the numbers. -1 and 5 have no job and are left out, and the
    // repeated 12 gives its job twice. The call fails just when none is found, as with the first
    // number alone.
    int32 numbers[] = {-1, 9, 5, 12, -3, 12};
    IdList found;
    EXPECT_EQ(JOBM_findJobsByNumber(jobs, numbers, 1, &found.ids, &found.count, nullptr), TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_EQ(JOBM_findJobsByNumber(jobs, numbers, 6, &found.ids, &found.count, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(found.read(), ElementsAre("H.9", "A.B.12", "G.-3", "A.B.12"));

    // A denied list looks the same as a missing job, but an invalid handle must keep its own
    // result.
    server.bend("JOBM_getJobList", {.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)});
    EXPECT_EQ(find(12), "-50");
    server.bend("JOBM_getJobList", {.answer = Answer::result(TESSARY_RESULT_INVALID_HANDLE)});
    EXPECT_EQ(find(12), "-12") << "the job may well be there";
}

TEST_F(Jobs, MissingArgumentsAreRefusedBeforeAnyRequest)
{
    for (const bool copied : {false, true}) {
        INIT_copyNBInputBuffers(handle, copied);
        // Drops what was logged so far, so that the log shows just the requests of the calls
        // below.
        server.forget();
        IdList out;
        for (const TessaryResult result :
             {JOBM_getAllJobs(jobs, nullptr, &out.count, nullptr), JOBM_getAllJobs(jobs, &out.ids, nullptr, nullptr),
              JOBM_findJobByNumber(jobs, 1, nullptr, nullptr),
              JOBM_findJobsByNumber(jobs, nullptr, 1, &out.ids, &out.count, nullptr),
              JOBM_findJobsByNumber(jobs, nullptr, 0, &out.ids, nullptr, nullptr),
              JOBM_getJobAttributesEx(jobs, "j", "s", nullptr, nullptr)})
            EXPECT_EQ(result, TESSARY_RESULT_BAD_PARAM);
        EXPECT_THAT(server.log(), IsEmpty());
    }
}

// An empty value is kept as a value, while a null one removes the attribute. In a list of changes
// a bare key removes its entry, as with "notes". A key with an inner list is merged: "media" keeps
// "plain" and "A4" and gains "tray", and even an empty inner list creates "pages".
TEST_F(Jobs, AttributesAreMergedAndRemoved)
{
    server.jobs.add({{"title", "Menu"}, {"notes", "x"}, {"media", "plain", Attributes{{"size", "A4"}}}});
    EXPECT_EQ(JOBM_setJobAttribute(jobs, "job.1", "title", "", nullptr), TESSARY_RESULT_OK);
    const AttributeList changes({{"notes"}, {"media", {}, Attributes{{"tray"}}}, {"pages", {}, Attributes()}});
    EXPECT_EQ(JOBM_setJobAttributes(jobs, "job.1", changes, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(completed("job.1", nullptr),
              (Attributes{{"title", ""}, {"media", "plain", Attributes{{"size", "A4"}, {"tray"}}}, {"pages", {}, Attributes()}}));
    EXPECT_EQ(JOBM_setJobAttribute(jobs, "job.1", "media", nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(server.jobs.attributes("job.1").find("media"));
    EXPECT_EQ(JOBM_setJobAttribute(jobs, "job.2", "title", "", nullptr), TESSARY_RESULT_JOB_NOT_FOUND);
}

// Attributes the job carries are not overwritten, not even "copies", which has no value.
TEST_F(Jobs, AreCompletedByTheDefaultsOfTheirDevice)
{
    for (const std::string key : {"copies", "duplex", "tray"}) server.settings.add_text(0, key, key + " 0", {"print"});
    for (const std::string key : {"copies", "duplex", "staple"}) server.settings.add_text(1, key, key + " 1", {"print"});
    Attributes own{{"device index", "1"}, {"device index", "0"}, {"copies"}};
    server.jobs.add(own);
    EXPECT_EQ(completed("job.1", nullptr), own);
    // Without a scope the settings are not asked at all.
    EXPECT_THAT(server.log("ATTR_openSession"), IsEmpty());

    // Defaults are an addition: if one of these steps is denied, the read still succeeds with the
    // job's own list.
    for (const char *const call : {"ATTR_openSession", "ATTR_getAttributeKeys", "ATTR_getDefault"}) {
        server.bend(call, {.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)});
        EXPECT_EQ(completed("job.1", "print"), own) << call;
        server.straighten(call);
    }
    // The first "device index" decides, so the value is that of device 1. "tray" and "staple",
    // which just one of the devices has, are not added.
    own["duplex"].value = "duplex 1";
    EXPECT_EQ(completed("job.1", "print"), own);

    // From here on the job's read succeeds without a list. With no defaults either, there is none
    // to give; with some, they make up the whole list and come from device 0.
    server.bend("JOBM_getJobAttributes", {.answer = Answer::only(0)});
    EXPECT_EQ(completed("job.1", "none"), std::nullopt);
    // The value is taken although its result says busy.
    server.bend("ATTR_getDefault",
                {.answer = Answer::with({Value::of(int32{TESSARY_RESULT_BUSY}), Value::of("anyway")}), .times = 1});
    EXPECT_EQ(completed("job.1", "print"), (Attributes{{"copies", "anyway"}, {"duplex", "duplex 0"}, {"tray", "tray 0"}}));
    jobs.close();
    EXPECT_EQ(left_behind(), "");
}

// "copies" waits in vain, "duplex" is answered and resets the tally, then "finish" and "paper"
// both stay silent. That is two in a row, so "tray" is not asked and four calls are made.
TEST_F(Jobs, TheirDefaultsAreGivenUpAtTheSecondWaitInARow)
{
    for (const char *const key : {"copies", "duplex", "finish", "paper", "tray"})
        server.settings.add_text(0, key, "1", {"print"});
    server.jobs.add({{"title", "Menu"}});
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend_chosen([calls = 0](const Received &call) mutable {
        // The name is tested first, so other calls don't advance the counter.
        const bool is_silent = call.name == "ATTR_getDefault" && ++calls != 2;
        return is_silent ? std::optional(Bend{.silent = true}) : std::nullopt;
    });
    EXPECT_EQ(completed("job.1", "print"), (Attributes{{"title", "Menu"}, {"duplex", "1"}}));
    EXPECT_EQ(awaited_calls(server, "ATTR_getDefault"), 4);
}

TEST_F(Jobs, TheirReadLeavesOnePercentToTheDefaults)
{
    server.jobs.add();
    server.bend("ATTR_openSession", {.hold = true});
    AttributeList list;
    Ticket ticket;
    ASSERT_EQ(JOBM_getJobAttributesEx(jobs, "job.1", "print", list.out(), ticket), TESSARY_RESULT_OK);
    // The request for the settings shows that the job's read is over, so the progress stands still
    // while it is held.
    ASSERT_TRUE(server.wait_for("ATTR_openSession"));
    float32 percent = 0;
    NB_checkTicket(ticket, &percent, nullptr, nullptr);
    EXPECT_EQ(percent, 99);
    server.release("ATTR_openSession");
}

TEST_F(Jobs, AReadThatFailsOrIsCancelledAsksForNoDefaults)
{
    AttributeList list;
    EXPECT_EQ(JOBM_getJobAttributesEx(jobs, "job.1", "print", list.out(), nullptr), TESSARY_RESULT_JOB_NOT_FOUND);
    server.jobs.add();
    server.bend("JOBM_getJobAttributes", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(JOBM_getJobAttributesEx(jobs, "job.1", "print", list.out(), ticket), TESSARY_RESULT_OK);
    // The failed read above was logged as well, so the held one is the second.
    ASSERT_TRUE(server.wait_for("JOBM_getJobAttributes", 2));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(server.log("ATTR_openSession"), IsEmpty());
    // Lets the held request go, after the check that cancelling led to no further call.
    server.release("JOBM_getJobAttributes");
}

} // namespace
