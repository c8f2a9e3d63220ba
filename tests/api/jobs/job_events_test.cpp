// Subscriptions from their start to their cancel.
#include <thread>

#include <dlfcn.h>

#include <zorp10/init.h>

#include "comes_true.h"
#include "connected.h"
#include "seen_event.h"

static struct {
    int32 skip = -1;
    std::function<void()> run{};
} before_page;

// Stands in front of the library's own, so that a reconnection can come between two of the list's calls.
TessaryResult JOBM_getJobListWithAttributes(TessarySessionHandle *session, int32 skip, int32 max, char **ids,
                                            TessaryAttributes ***attributes, int32 *count, TessaryNBTicket *ticket)
{
    static auto *const get = reinterpret_cast<decltype(&JOBM_getJobListWithAttributes)>(dlsym(RTLD_NEXT, __func__));
    if (before_page.skip == skip) {
        before_page.skip = -1;
        before_page.run();
    }
    return get(session, skip, max, ids, attributes, count, ticket);
}

namespace {

using namespace std::chrono_literals;
using printserver::Answer;
using printserver::JobMessage;
using printserver::Value;
using testing::ElementsAre;
using testing::ElementsAreArray;

const Seen end_of_list{TESSARY_JOBEVENTTYPE_INITIAL, {}, {}, 0, 0, 0, 0};

int32 count_of(TessaryNBTicket *ticket)
{
    float32 percent = 0;
    int32 count = 0;
    TessaryResult result = TESSARY_RESULT_OK;
    NB_checkTicket(ticket, &percent, &count, &result);
    return count;
}

bool reaches(TessaryNBTicket *ticket, int32 count)
{
    return comes_true([&] { return count_of(ticket) >= count; });
}

struct Wishes {
    bool initialize = false;
    bool coalesce = false;
    bool page_events = true;
    std::optional<Attributes> filter{};
};

// Live once it is made.
struct Following {
    explicit Following(TessarySessionHandle *jobs, const Wishes &wishes = {}) : filter(wishes.filter.value_or(Attributes()))
    {
        TessaryAttributes *const list = filter;
        EXPECT_EQ(JOBM_getFilteredEvents2(jobs, wishes.initialize, wishes.coalesce, wishes.page_events,
                                          wishes.filter ? list : nullptr, events.take, &events, ticket),
                  TESSARY_RESULT_OK);
        EXPECT_TRUE(reaches(ticket, 1));
    }

    AttributeList filter;
    JobEvents events;
    Ticket ticket;
};

std::vector<std::string> listed_in(const std::vector<Seen> &events)
{
    std::vector<std::string> ids;
    for (const Seen &event : events)
        if (event.type == TESSARY_JOBEVENTTYPE_INITIAL && event.id) ids.push_back(*event.id);
    return ids;
}

const Wishes only_status{.filter = Attributes{{"status"}}};

// True for each request that sets a mask, false for each that clears one.
std::vector<bool> masks(const printserver::PrintServer &server)
{
    std::vector<bool> sent;
    for (const auto &call : server.log("JOBM_registerMask")) sent.push_back(call.arguments.at(0).kind == Value::Kind::record);
    return sent;
}

// The jobs with their attributes: as an application has them that follows the events, and as the server does.
using OwnList = std::map<std::string, std::map<std::string, std::string>>;

void change(std::map<std::string, std::string> &job, const Attributes &changes)
{
    for (const auto &entry : changes.entries) entry.value ? void(job[entry.key] = *entry.value) : void(job.erase(entry.key));
}

OwnList list_from(const std::vector<Seen> &events)
{
    OwnList own;
    for (const Seen &event : events) {
        if (event.type == TESSARY_JOBEVENTTYPE_DELETED) own.erase(*event.id);
        if (event.attributes) change(own[*event.id], *event.attributes);
    }
    return own;
}

OwnList list_on(const printserver::WholeServer &server)
{
    OwnList servers;
    for (const std::string &id : server.jobs.ids()) change(servers[id], server.jobs.attributes(id));
    return servers;
}

class JobSubscription : public ServerTest {
protected:
    JobSubscription() : ServerTest({.automatic = true}) {}

    void TearDown() override
    {
        jobs.close();
        EXPECT_EQ(left_behind(), "");
    }

    OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession};
};

TEST_F(JobSubscription, TheWholeListComesBeforeWhatHappensMeanwhile)
{
    std::vector<Seen> expected;
    for (int i = 0; i < 33; ++i) {
        const Attributes attributes{{"device index", std::to_string(i)}};
        expected.push_back({TESSARY_JOBEVENTTYPE_INITIAL, server.jobs.add(attributes), attributes, i, 0, 0, 0});
    }
    server.bend("JOBM_getJobListWithAttributes", {.hold = true, .after = 1});
    const AttributeList filter({{"status"}});
    JobEvents events;
    Ticket ticket;
    ASSERT_EQ(JOBM_getFilteredEvents(jobs, true, false, filter, events.take, &events, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getJobListWithAttributes", 2));
    server.jobs.remove("job.1");
    server.jobs.set("job.2", "dropped", "uncounted");
    server.jobs.add({}, "late");
    EXPECT_EQ(count_of(ticket), 0);
    server.release("JOBM_getJobListWithAttributes");

    expected.insert(expected.end(),
                    {end_of_list, {TESSARY_JOBEVENTTYPE_DELETED, "job.1"}, {TESSARY_JOBEVENTTYPE_NEW_JOB, "late"}});
    EXPECT_THAT(events.wait_for(expected.size()), ElementsAreArray(expected));
    EXPECT_TRUE(reaches(ticket, 3));
    EXPECT_EQ(count_of(ticket), 3);
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(server.log("JOBM_getJobListWithAttributes").size(), 3u);
}

TEST_F(JobSubscription, TheListIsNotFollowedByWhatWasSentForAnEarlierSubscription)
{
    const std::string id = server.jobs.add();
    con_set_interest(handle, handle->uid, JobMessage::changed, 1, 0, 0); // the earlier one's
    server.bend("JOBM_registerMask", {.hold = true});
    const AttributeList filter({{"status"}});
    JobEvents events;
    Ticket ticket;
    ASSERT_EQ(JOBM_getFilteredEvents(jobs, true, false, filter, events.take, &events, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_registerMask"));
    server.jobs.set(id, "status", "printing");
    con_unset_interest(handle, handle->uid, JobMessage::changed, 0, 0, 0);
    server.jobs.set(id, "status", "done printing");
    server.release("JOBM_registerMask");

    ASSERT_TRUE(reaches(ticket, 1));
    server.jobs.set(id, "status", "archived");
    const Attributes done{{"status", "done printing"}}, archived{{"status", "archived"}};
    EXPECT_THAT(events.wait_for(3), ElementsAre(Seen{TESSARY_JOBEVENTTYPE_INITIAL, id, done, 0, 0, 0, 0}, end_of_list,
                                                Seen{TESSARY_JOBEVENTTYPE_CHANGED, id, archived}));
}

TEST_F(JobSubscription, AListThatRepeatsItselfEnds)
{
    using printserver::to_values;
    server.bend("JOBM_getNumJobs", {.answer = Answer::with(to_values(0, INT32_MAX))});
    server.bend("JOBM_getJobListWithAttributes",
                {.answer = Answer::with(to_values(0, 1, std::array{Value::none()}, std::array{"a"})), .times = 9});
    Following following(jobs, {.initialize = true});
    EXPECT_THAT(following.events.all(), ElementsAre(Seen{TESSARY_JOBEVENTTYPE_INITIAL, "a", {}, 0, 0, 0, 0}, end_of_list));
}

TEST_F(JobSubscription, AnApplicationsOwnListEndsAsTheServers)
{
    for (int i = 0; i < 200; ++i) server.jobs.add({{"status", "held"}, {"group", std::to_string(i % 40)}});
    const Following filtered(jobs, only_status);
    const Connection second(server);
    std::jthread other([&] {
        OpenSession session(second, JOBM_openSession, JOBM_closeSession);
        server.wait_for("JOBM_lockJobList");
        for (int i = 0; i < 20; ++i) {
            const std::string id = "job." + std::to_string(200 - i);
            JOBM_setJobAttribute(session, id.c_str(), "status", i % 2 ? "done" : nullptr, nullptr);
            JOBM_setJobAttributes(session, id.c_str(), AttributeList({{"title", id}, {"copies", "2"}}), nullptr);
            JOBM_deleteJobsWithSelectedAttributes(session, AttributeList({{"group", std::to_string(i + 1)}}), nullptr);
        }
        server.jobs.add({{"title", "Last"}}, "last");
    });
    server.bend("JOBM_getJobListWithAttributes", {.delay = 2ms});
    Following all(jobs, {.initialize = true});
    other.join();
    server.jobs.set("last", "status", "end");
    ASSERT_TRUE(all.events.wait_until([](auto &seen) { return seen.back().attributes == Attributes{{"status", "end"}}; }));

    EXPECT_EQ(server.jobs.ids().size(), 101u);
    EXPECT_EQ(list_from(all.events.all()), list_on(server));
}

TEST_F(JobSubscription, TheListIsNotFollowedByOldNewsFromBeforeACut)
{
    for (const int32 shown : {0, 16}) {
        std::vector<std::string> ids;
        for (int i = 0; i < 21; ++i) ids.push_back(server.jobs.add({{"status", "held"}}));
        std::vector<std::size_t> changes{18, 16};
        before_page = {shown, [&] {
                           do {
                               const std::size_t changed = changes.back();
                               changes.pop_back();
                               server.jobs.set(ids[changed], "status", "printing");
                               server.jobs.remove(ids[changed + 1]);
                               const std::string late = server.jobs.add({{"status", "spooling"}});
                               INIT_serverIsReady(handle, nullptr); // all that has arrived now
                               server.stop();
                               server.jobs.set(ids[changed], "status", "done printing");
                               if (shown == 0) {
                                   server.jobs.remove(late);
                                   server.sessions().close_all(); // as a restart does
                               }
                               server.start();
                               EXPECT_TRUE(connection.comes_back());
                               server.jobs.set(ids[changed - 16], "status", "ripping");
                           } while (shown > 0 && !changes.empty());        // two cuts in a row
                           if (!changes.empty()) before_page.skip = shown; // or one in each attempt at the list
                       }};
        Following all(jobs, {.initialize = true});
        server.jobs.set(ids[20], "status", "end");
        ASSERT_TRUE(all.events.wait_until([](auto &seen) { return seen.back().attributes == Attributes{{"status", "end"}}; }));
        EXPECT_EQ(list_from(all.events.all()), list_on(server));
        for (const std::string &id : server.jobs.ids()) server.jobs.remove(id);
    }
}

TEST_F(JobSubscription, AnEmptyListIsNotFollowedByOldNewsEither)
{
    server.bend("JOBM_getNumJobs", {.hold = true, .cut = Bend::Cut::before_reply, .times = 1});
    JobEvents events;
    Ticket ticket;
    ASSERT_EQ(JOBM_getEventsEx(jobs, true, events.take, &events, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("JOBM_getNumJobs"));
    const std::string gone = server.jobs.add();
    INIT_serverIsReady(handle, nullptr); // its event has arrived now
    server.stop();
    server.release("JOBM_getNumJobs");
    server.jobs.remove(gone);
    server.start();
    ASSERT_TRUE(reaches(ticket, 1));
    const std::string id = server.jobs.add();
    EXPECT_THAT(events.wait_for(2), ElementsAre(end_of_list, Seen{TESSARY_JOBEVENTTYPE_NEW_JOB, id}));
}

TEST_F(JobSubscription, ChangesAreCoalescedFromVersion317On)
{
    const std::string id = server.jobs.add({{"device index", "1"}});
    const Attributes media{{"media", "plain", Attributes{{"size", "A4"}}}}, both{media.entries[0], {"title"}};
    for (const auto &[major, minor, coalesced] : {std::tuple(3, 16, false), {3, 17, true}, {4, 0, true}, {2, 99, false}}) {
        server.bend("JOBM_query_api_version", {.answer = Answer::version(major, minor)});
        Following following(jobs, {.coalesce = true});
        server.jobs.merge(id, both);
        if (coalesced)
            EXPECT_THAT(following.events.wait_for(1), ElementsAre(Seen{TESSARY_JOBEVENTTYPE_COALESCED_CHANGE, id, both, 1}));
        else
            EXPECT_THAT(following.events.wait_for(2),
                        ElementsAre(Seen{TESSARY_JOBEVENTTYPE_CHANGED, id, media, 1},
                                    Seen{TESSARY_JOBEVENTTYPE_CHANGED, id, Attributes{{"title"}}, 1}));
    }
}

TEST_F(JobSubscription, TheRequestsKeepTheirOrder)
{
    server.forget();
    Following(jobs, {.page_events = false, .filter = Attributes()}).ticket.cancel();
    std::string requests;
    for (const auto &call : server.log())
        requests += (call.name.starts_with("JOBM") ? call.name : call.arguments.at(0).text) + ",";
    EXPECT_EQ(requests,
              "JOBM_query_api_version,68505 1,JOBM_registerMask,68501 1,68503 1,68512 1,68513 1,68514 1,68515 1,68516 1,"
              "68517 1,68518 1,JOBM_registerMask,68501 0,68503 0,68505 0,68512 0,68513 0,68514 0,68515 0,68516 0,"
              "68517 0,68518 0,");
}

TEST_F(JobSubscription, AMaskStandsOnlyWhileItsSubscriptionIsAlone)
{
    Following first(jobs, only_status);
    {
        const Connection second(server);
        OpenSession session(second, JOBM_openSession, JOBM_closeSession);
        const Following elsewhere(session);
    }
    EXPECT_THAT(masks(server), ElementsAre(true));
    Following further(jobs, only_status);
    EXPECT_THAT(masks(server), ElementsAre(true, false));
    first.ticket.cancel();
    further.ticket.cancel();
    EXPECT_THAT(masks(server), ElementsAre(true, false));
}

TEST_F(JobSubscription, AMaskThatCouldNotBeClearedDoesNotStarveTheNext)
{
    {
        OpenSession hasty(handle, JOBM_openSession, JOBM_closeSession);
        const Following first(hasty, only_status);
        hasty.close();
    }
    EXPECT_THAT(masks(server), ElementsAre(true, false));
    Following next(jobs);
    EXPECT_THAT(masks(server), ElementsAre(true, false, false));
    next.ticket.cancel();
    EXPECT_THAT(masks(server), ElementsAre(true, false, false));
}

TEST_F(JobSubscription, OutlastsAReconnectionWithoutItsMask)
{
    Following following(jobs, only_status);
    server.cut_connections();
    ASSERT_TRUE(connection.comes_back());
    ASSERT_TRUE(server.wait_for_interest(JobMessage::new_job));
    server.jobs.add({{"title", "dropped"}});
    const std::string id = server.jobs.add({{"status", "held"}});
    EXPECT_EQ(following.events.wait_for(1).at(0).id, id);
    following.ticket.cancel();
    EXPECT_THAT(masks(server), ElementsAre(true));
}

TEST(JobMask, NeedsAProtocolThatKnowsIt)
{
    for (const auto &[version, custom_impose, sent] : {std::tuple(11, 1, false), {12, 0, false}, {12, 1, true}, {13, 0, true}}) {
        printserver::WholeServer server({.tls_port = -1});
        Connected connection(server, version);
        connection.record().custom_impose = custom_impose;
        OpenSession jobs(connection, JOBM_openSession, JOBM_closeSession);
        Following(jobs, only_status).ticket.cancel();
        EXPECT_EQ(masks(server).size(), sent ? 2u : 0u) << version;
    }
}

TEST_F(JobSubscription, ACallbackMayCancelFromEitherThread)
{
    static TessaryNBTicket *own;
    static int calls;
    const auto cancel = [](TessaryJobEvent *) {
        ++calls;
        NB_cancel(own);
    };
    server.jobs.add();
    for (const bool initialize : {true, false}) {
        Ticket ticket;
        own = ticket;
        calls = 0;
        ASSERT_EQ(JOBM_getEvents(jobs, initialize, cancel, ticket), TESSARY_RESULT_OK);
        if (!initialize && reaches(ticket, 1))
            for (const char *const value : {"1", "2"}) server.jobs.set("job.1", "copies", value);
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
        EXPECT_EQ(calls, initialize ? 2 : 1) << "a list runs on to its end";
    }
}

TEST_F(JobSubscription, CountsEventsWithoutACallbackButNotThoseItDrops)
{
    Ticket ticket;
    ASSERT_EQ(JOBM_getEventsEx(jobs, true, nullptr, nullptr, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(reaches(ticket, 1));
    Following witness(jobs); // gets each message after the first
    server.jobs.push({JobMessage::new_job, "cut"});
    server.jobs.push({JobMessage::changed, std::string("j") + '\0' + std::string(200, '/') + '\0' + '\0', '/'});
    server.jobs.push({JobMessage::page_printed, printserver::job_data("j")});
    EXPECT_EQ(witness.events.wait_for(1).at(0).type, TESSARY_JOBEVENTTYPE_PAGE_PRINTED);
    EXPECT_EQ(count_of(ticket), 2);
}

TEST_F(JobSubscription, TheEndOfAListThatTheServerSendsWithdrawsItsInterest)
{
    Following following(jobs);
    const int32 own = static_cast<TessarySessionHandle *>(jobs)->session_id;
    con_set_interest(handle, handle->uid, JobMessage::initial, 1, 0, 0);
    server.jobs.push({JobMessage::initial, printserver::job_data("end"), own, 1});
    const std::string id = server.jobs.add();
    EXPECT_THAT(following.events.wait_for(1), ElementsAre(Seen{TESSARY_JOBEVENTTYPE_NEW_JOB, id}));
    EXPECT_THAT(server.interests(), testing::Not(testing::Contains(JobMessage::initial)));
}

// The callback keeps the list waiting until the library knows of the outage, so the next call begins while it lasts.
TEST_F(JobSubscription, AnOutageBetweenTwoCallsNeitherCutsTheListShortNorLeavesItLocked)
{
    for (int i = 0; i < 17; ++i) server.jobs.add();
    for (const char *const last_of_page : {"job.16", "job.17"}) {
        server.forget();
        std::atomic<bool> is_down = false;
        Collector<TessaryJobEvent, bool> events{[&](TessaryJobEvent &event) {
            if (event.JobID && event.JobID == std::string_view(last_of_page)) {
                server.stop();
                is_down = comes_true([&] { return INIT_handleIsValid(handle, nullptr) != TESSARY_RESULT_OK; });
            }
            return event.JobID != nullptr;
        }};
        Ticket ticket;
        ASSERT_EQ(JOBM_getEventsEx(jobs, true, events.take, &events, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(comes_true([&] { return is_down.load(); }));
        server.start();
        EXPECT_TRUE(reaches(ticket, 1));
        EXPECT_EQ(std::ranges::count(events.all(), true), 17);
        EXPECT_EQ(server.log("JOBM_unlockJobList").size(), 1U);
    }
}

// A server keeps silent for a while, or loses its sessions a moment before its connections.
TEST_F(JobSubscription, WhatASilentServerKeepsBackIsAskedForAgain)
{
    for (int i = 0; i < 20; ++i) server.jobs.add();
    INIT_setIdleTimeout(handle, 1, nullptr);
    const Bend silent{.silent = true, .times = 1};
    const Bend without_sessions{.answer = Answer::result(TESSARY_RESULT_INVALID_HANDLE), .times = 1};
    const struct {
        const char *call;
        Bend bend;
        int after;
    } cases[] = {{"JOBM_openSession", silent, 0},
                 {"JOBM_lockJobList", silent, 0},
                 {"JOBM_getNumJobs", without_sessions, 0},
                 {"JOBM_getJobListWithAttributes", silent, 0},
                 {"JOBM_getJobListWithAttributes", silent, 1},
                 {"JOBM_getJobListWithAttributes", without_sessions, 1}};
    for (auto [call, bend, after] : cases) {
        bend.after = after;
        server.bend(call, bend);
        Following following(jobs, {.initialize = true});
        EXPECT_THAT(listed_in(following.events.all()), ElementsAreArray(server.jobs.ids())) << call << " " << after;
        server.straighten(call);
    }
    server.sessions().close_all(); // the silent open's too
}

TEST_F(JobSubscription, AnInterruptedListGoesOnBehindItsLastPageUnlessAllOfThatHasGone)
{
    const struct {
        std::size_t first_gone, behind_gone, goes_on_at;
    } cases[] = {{31, 32, 32}, {0, 20, 32}, {10, 32, 0}};
    for (const auto &[first_gone, behind_gone, goes_on_at] : cases) {
        std::vector<std::string> ids;
        for (int i = 0; i < 50; ++i) ids.push_back(server.jobs.add());
        std::vector<std::string> expected(ids.begin(), ids.begin() + 32);
        for (std::size_t i = goes_on_at; i < ids.size(); ++i)
            if (i < first_gone || i >= behind_gone) expected.push_back(ids[i]);
        before_page = {32, [&] {
                           for (std::size_t i = first_gone; i < behind_gone; ++i) server.jobs.remove(ids[i]);
                           server.bend("JOBM_getJobListWithAttributes",
                                       {.answer = Answer::result(TESSARY_RESULT_PROTOCOL_ERROR), .times = 1});
                       }};
        Following following(jobs, {.initialize = true});
        EXPECT_THAT(listed_in(following.events.all()), ElementsAreArray(expected)) << first_gone;
        for (const std::string &id : server.jobs.ids()) server.jobs.remove(id);
    }
}

TEST_F(JobSubscription, AListThatIsNotLockedShowsAllThatItsPagesHoldOnce)
{
    server.bend("JOBM_lockJobList", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    for (int i = 0; i < 33; ++i) server.jobs.add();
    std::vector<std::string> expected = server.jobs.ids();
    expected.erase(expected.begin() + 25); // it has gone to the first page, after that was read
    before_page = {16, [&] { server.jobs.reorder({"job.26", "job.16"}); }};
    Following following(jobs, {.initialize = true});
    EXPECT_THAT(listed_in(following.events.all()), ElementsAreArray(expected));
}

TEST(JobSubscriptionUnderFaults, EndsWithItsCancelWhateverHasBecomeOfTheServer)
{
    sweep(restarts + Faults{Fault::gone}, {.automatic = true}, [](Round &round) {
        round.server.jobs.add();
        OpenSession jobs(round.handle, JOBM_openSession, JOBM_closeSession);
        const AttributeList filter(*only_status.filter);
        const auto start = [&](TessaryNBTicket *ticket) {
            return JOBM_getFilteredEvents2(jobs, true, false, false, filter, nullptr, nullptr, ticket);
        };
        EXPECT_EQ(round.run(start, Round::listens), TESSARY_RESULT_CANCELED);
    });
}

TEST(JobSubscriptionUnderFaults, EndsItsListWithTheMarkerAndGoesLive)
{
    sweep(cuts + refusals, {.automatic = true, .encrypted = true, .copied_inputs = true}, [](Round &round) {
        for (int i = 0; i < 17; ++i) round.server.jobs.add();
        OpenSession jobs(round.handle, JOBM_openSession, JOBM_closeSession);
        const Wishes wishes{.initialize = true, .filter = only_status.filter};
        const auto following = round.disturb([&] { return std::make_unique<Following>(jobs, wishes); });
        const auto listed = following->events.all();
        ASSERT_FALSE(listed.empty());
        EXPECT_EQ(listed.back(), end_of_list);
        if (round.fault != Fault::refusal || round.failed.ends_with("ockJobList")) {
            EXPECT_EQ(listed.size(), 18u);
        }

        if (round.fault == Fault::refusal && !round.failed.starts_with("JOBM")) return; // an interest may be missing
        ASSERT_TRUE(round.server.wait_for_interest(JobMessage::deleted));
        round.server.jobs.remove("job.1");
        EXPECT_EQ(following->events.wait_for(listed.size() + 1).back().type, TESSARY_JOBEVENTTYPE_DELETED);
        EXPECT_EQ(following->ticket.cancel(), TESSARY_RESULT_CANCELED);
        jobs.close();
        if (!round.failed.ends_with("Session")) {
            EXPECT_EQ(round.left_behind(), "");
        }
    });
}

} // namespace
