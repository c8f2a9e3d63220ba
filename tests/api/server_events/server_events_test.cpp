// A server's own events, its RIPs and its status messages.
#include "api/server_events/server_events.h"

#include "server_test.h"
#include "traces.h"

using printserver::Answer;
using printserver::record;
using printserver::ServerStatus;
using printserver::Value;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::string shown(const char *text) { return text ? text : "NULL"; }

std::string describe(TessaryServerEvent &event)
{
    std::string told = std::to_string(event.ID);
    if (event.server_info) told += " " + shown(event.server_info->name);
    if (const TessaryRipInfo *const rip = event.rip_info)
        told += " " + std::to_string(rip->rip_index) + " " + std::to_string(rip->state) + " " + shown(rip->rip_name) + " " +
                std::to_string(rip->device_index) + " " + shown(rip->device_pretty_name);
    return told;
}

std::string describe_status(TessaryServerStatusInfoEvent &event)
{
    EXPECT_EQ(event.event_id, TESSARY_EVENT_SERVER_STATUS_EVENT);
    return std::to_string(event.status_event_id) + " " + std::to_string(event.priority) + " " + shown(event.message);
}

int32 count_of(TessaryNBTicket *ticket)
{
    int32 count = -1;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    return count;
}

class ServerEvents : public ServerTest {
protected:
    ServerEvents() : ServerTest({.automatic = true, .encrypted = true, .copied_inputs = true}) {}

    void follow_server()
    {
        ASSERT_EQ(SERVER_getEventsEx(handle, events.take, &events, server_ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for_interest(ServerStatus::resynchronise));
    }
    void follow_status()
    {
        ASSERT_EQ(SERVER_getStatusEventsEx(handle, messages.take, &messages, status_ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for_interest(ServerStatus::status_message));
    }

    // What has been delivered since the last time, once all that is pushed has been handled.
    std::vector<std::string> delivered()
    {
        server.push(ServerStatus::resynchronise, 0, 0, 0);
        EXPECT_TRUE(events.wait_until([&](const auto &all) { return all.size() > seen_ && all.back() == "12"; }));
        const auto all = events.all();
        return {all.begin() + static_cast<long>(std::exchange(seen_, all.size())), all.end() - 1};
    }

    Collector<TessaryServerEvent, std::string> events{describe};
    Collector<TessaryServerStatusInfoEvent, std::string> messages{describe_status};
    Ticket server_ticket;
    Ticket status_ticket;

private:
    std::size_t seen_ = 0;
};

TEST_F(ServerEvents, EachPhaseHasItsIdAndOnlyDeliveriesCount)
{
    follow_server();
    for (const int32 phase : {1, 2, 3}) server.push(ServerStatus::safe_erase, phase, 0, 0);
    for (const int32 phase : {0, 1, 2, 5}) server.push(ServerStatus::sleep_phase, 0, phase, 0);
    server.push(ServerStatus::rip_changed, 0, 0, 0);
    EXPECT_THAT(delivered(), ElementsAre("4", "5", "-1", "6", "7", "8", "-1"));
    EXPECT_EQ(count_of(server_ticket), 8);
}

TEST_F(ServerEvents, ARipComesWithItsRecord)
{
    follow_server();
    server.status.connect_rip(3, {"RIP", 1, "Press"});
    EXPECT_THAT(delivered(), ElementsAre("3 3 2 RIP 1 Press"));
    int32 rips = 0;
    EXPECT_EQ(SERVER_getNumRips(handle, &rips, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(rips, 1);

    server.status.disconnect_rip(3);
    for (const std::string name : {"", "no end"}) server.push(ServerStatus::rip_changed, 0, -1, 4, &name);
    EXPECT_THAT(delivered(), ElementsAre("1 3 0 RIP -1 NULL", "1 4 0 NULL -1 NULL", "1 4 0 no end -1 NULL"));

    for (const Answer &answer : {Answer::result(0), Answer::with({Value::of(-2), record(3, 2, "RIP", 1, "Press")})}) {
        server.bend("SERVER_getRipInfo", {.answer = answer});
        server.push(ServerStatus::rip_changed, 0, 1, 3);
        EXPECT_THAT(delivered(), ElementsAre());
    }
}

TEST_F(ServerEvents, InformationIsDeliveredWhenMoreThanItsTimesHasChanged)
{
    follow_server();
    const auto after = [&](int32 result, const char *name, int32 memory, int64 time) {
        const Value info = record(name, std::nullopt, std::nullopt, std::nullopt, std::nullopt, 0, 0, 0, memory, time, time);
        server.bend("SERVER_getInfo", {.answer = Answer::with({Value::of(result), info}), .times = 1});
        server.push(ServerStatus::information_changed, 0, 0, 0);
        return delivered();
    };
    EXPECT_THAT(after(0, nullptr, 0, 1), ElementsAre());
    EXPECT_THAT(after(0, "", 0, 1), ElementsAre("0 "));
    EXPECT_THAT(after(0, "", 0, 2), ElementsAre());
    EXPECT_THAT(after(0, nullptr, 0, 2), ElementsAre("0 NULL"));
    EXPECT_THAT(after(-2, nullptr, 1, 2), ElementsAre());
    EXPECT_THAT(after(0, nullptr, 1, 2), ElementsAre("0 NULL"));
    server.status.change_information({.name = "Basement"});
    EXPECT_THAT(delivered(), ElementsAre("0 Basement"));
}

TEST_F(ServerEvents, ACancelEndsAFetchThatWaitsForTheServersReturn)
{
    follow_server();
    server.bend("SERVER_getRipInfo", {.silent = true});
    server.status.connect_rip(0, {"RIP"});
    ASSERT_TRUE(server.wait_for("SERVER_getRipInfo"));
    server.stop();
    EXPECT_EQ(server_ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(events.all(), ElementsAre());
}

// The cancel comes during the fetch, which the end of the subscription waits for.
TEST_F(ServerEvents, ALateEventOnlyReachesACallbackWithAState)
{
    server.status.connect_rip(0, {"RIP"});
    const auto cancel_during_fetch = [&] {
        server.forget();
        server.bend("SERVER_getRipInfo", {.hold = true});
        server.push(ServerStatus::rip_changed, 0, 1, 0);
        ASSERT_TRUE(server.wait_for("SERVER_getRipInfo"));
        NB_cancel(server_ticket);
        server.release("SERVER_getRipInfo");
        EXPECT_EQ(server_ticket.result(), TESSARY_RESULT_CANCELED);
        server_ticket.end();
    };
    follow_server();
    cancel_during_fetch();
    EXPECT_EQ(events.all().size(), 1U);

    static Collector<TessaryServerEvent, std::string> *plain;
    plain = &events;
    ASSERT_EQ(SERVER_getEvents(
                  handle, [](TessaryServerEvent *event) { plain->take(event, plain); }, server_ticket),
              0);
    ASSERT_TRUE(server.wait_for_interest(ServerStatus::resynchronise));
    server.push(ServerStatus::safe_erase, 1, 0, 0);
    cancel_during_fetch();
    EXPECT_THAT(events.all(), ElementsAre("3 0 2 RIP 0 ", "4"));
}

TEST_F(ServerEvents, AStatusMessageNeedsDataButNoText)
{
    follow_status();
    const std::string empty;
    server.push(ServerStatus::status_message, 0, 1, 1);
    server.push(ServerStatus::status_message, 0, 2, 9, &empty);
    server.status.post({"Tray 2 is empty", 42, TESSARY_SERVER_EVENT_URGENT_STATUS});
    EXPECT_THAT(messages.wait_for(2), ElementsAre("2 9 NULL", "42 2 Tray 2 is empty"));
    EXPECT_EQ(count_of(status_ticket), 2);
}

TEST_F(ServerEvents, TheStatusListMayHaveAnyLength)
{
    int32 posted = 0;
    for (const int32 length : {0, 1, 20'000}) {
        for (; posted < length; ++posted) server.status.post({std::to_string(posted), posted});
        TessaryServerStatusEvent *status = nullptr;
        ASSERT_EQ(SERVER_getCurrentStatusEvents(handle, &status, nullptr), TESSARY_RESULT_OK);
        int32 in_order = 0;
        for (const auto *node = status->info; node && node->message == std::to_string(in_order); node = node->next) ++in_order;
        EXPECT_EQ(in_order, length);
        EXPECT_EQ(status->most_recent_event, std::max(length - 1, 0));
        SERVER_freeTessaryServerStatusEvent(handle, status);
    }
}

TEST_F(ServerEvents, ThreeKindsRunSideBySideAndEndOneByOne)
{
    Collector<TessaryStorageInfoEvent, std::string> totals{
        [](auto &event) { return *attributes_of(event.storage_info)->value("unknown"); }};
    Ticket storage_ticket;
    ASSERT_EQ(SERVER_getStorageInfoEventsEx(handle, totals.take, &totals, storage_ticket), TESSARY_RESULT_OK);
    totals.wait_for(1);
    follow_server();
    follow_status();
    const auto stir = [&] {
        server.push(ServerStatus::safe_erase, 1, 0, 0);
        server.status.post({"Ready", 1});
        server.jobs.add({{"size", "5"}});
    };
    stir();
    totals.wait_for(2);
    EXPECT_EQ(server_ticket.cancel(), TESSARY_RESULT_CANCELED);
    stir();
    totals.wait_for(3);
    EXPECT_EQ(storage_ticket.cancel(), TESSARY_RESULT_CANCELED);
    stir();
    EXPECT_EQ(messages.wait_for(3).size(), 3U);
    EXPECT_EQ(status_ticket.cancel(), TESSARY_RESULT_CANCELED);

    EXPECT_THAT(events.all(), ElementsAre("4"));
    EXPECT_THAT(totals.all(), ElementsAre("0", "5", "10"));
    EXPECT_EQ(left_behind(), "");
}

TEST_F(ServerEvents, WithoutAHandleOrATicketToWaitForTheyEndAtOnce)
{
    EXPECT_EQ(SERVER_getEvents(nullptr, nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(SERVER_getStatusEvents(nullptr, nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(SERVER_getStorageInfoEventsEx(nullptr, nullptr, nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);

    Traces traces;
    EXPECT_EQ(server_get_events(handle, nullptr, nullptr, 0, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server_get_status_events(handle, nullptr, nullptr, 1, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(traces.text(), HasSubstr("trpc_blocking_SERVER_getEvents: nb_block_until_canceled failed\n"));
    EXPECT_THAT(traces.text(), HasSubstr("trpc_blocking_SERVER_getStatusEvents: nb_blocking_until_canceled failed\n"));
    EXPECT_EQ(left_behind(), "");
}

} // namespace
