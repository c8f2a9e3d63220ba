/*
 * Checks, against a test server, how device events travel from a raise, a push or a post to a
 * subscriber. A subscribing test first waits until the server knows of the interest, then causes
 * events; the library fetches the event's device with DEV_getInfo before it calls back and counts
 * the event. What the collector heard, the ticket's count and the server's log are then compared.
 * A core function replaced at the end shares a flag with the last test to make one report fail.
 */
#include <dlfcn.h>

#include <atomic>

#include "comes_true.h"
#include "devices_stage.h"

namespace {

constexpr int32 device_event = 68504;
constexpr auto occurred = TESSARY_DEVICE_EVENT_OP_EVENT_OCCURRED;

// A null message reads "NULL", which keeps it apart from an empty one. The operation is left out,
// so a raised and a withdrawn jam differ only in their message.
std::string shown(const TessaryDeviceEvent &event)
{
    return std::to_string(event.ID) + "|" + (event.message ? event.message : "NULL") + "|" + event.device_info->device_name;
}

int32 count_on(Ticket &ticket)
{
    // The count stays -1 if the call writes none, so that cannot pass for zero events.
    int32 count = -1;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    return count;
}

class DeviceEvents : public DevicesTest {
protected:
    using DevicesTest::DevicesTest;

    void subscribe()
    {
        ASSERT_EQ(DEV_getEventsEx(handle, heard.take, &heard, ticket), 0);
        // Without this wait, an event raised right after the subscription could come before the
        // server knows of the interest.
        ASSERT_TRUE(server.wait_for_interest(device_event));
    }

    // The callback writes here through the pointer given in subscribe(). Declared before the
    // ticket, so destroyed after it.
    Collector<TessaryDeviceEvent, std::string> heard{shown};
    Ticket ticket;
};

class DeviceEventsOnAnyConnection : public testing::WithParamInterface<ConnectionOptions>, public DeviceEvents {
protected:
    DeviceEventsOnAnyConnection() : DeviceEvents(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, DeviceEventsOnAnyConnection,
                         testing::Values(ConnectionOptions{}, ConnectionOptions{.encrypted = true, .copied_inputs = true},
                                         ConnectionOptions{.dedicated_thread = true}),
                         [](const auto &test) { return std::to_string(test.index); });

TEST_P(DeviceEventsOnAnyConnection, RaisedAndPostedEventsArriveUntilTheCancel)
{
    subscribe();
    devices.raise(1, {TESSARY_EVENT_DEVICE_JAM, "Behind the fuser"});
    devices.withdraw(1, TESSARY_EVENT_DEVICE_JAM);
    // 500 is no named event, yet it is delivered. DEV_setEvent takes no device index; what it
    // posts arrives as engine0's, and the empty text below arrives as NULL.
    ASSERT_EQ(DEV_setEvent(handle, static_cast<TessaryDeviceEventID>(500), occurred, "Mine", nullptr), 0);
    ASSERT_EQ(DEV_setEvent(handle, TESSARY_EVENT_DEVICE_DOOR, TESSARY_DEVICE_EVENT_OP_EVENT_CANCELED, "", nullptr), 0);
    EXPECT_THAT(heard.wait_for(4),
                ElementsAre("29|Behind the fuser|engine1", "29|NULL|engine1", "500|Mine|engine0", "2|NULL|engine0"));
    EXPECT_EQ(count_on(ticket), 4);

    ASSERT_EQ(NB_cancel(ticket), 0);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(left_behind(), "");
}

TEST_P(DeviceEventsOnAnyConnection, TheConnectionClosesAfterTheCancel)
{
    {
        const Connection other(server, GetParam());
        Ticket subscription;
        ASSERT_EQ(DEV_getEvents(other, nullptr, subscription), 0);
        ASSERT_TRUE(server.wait_for_interest(device_event));
        ASSERT_EQ(NB_cancel_block_destroy(subscription), 0);
    }
    // The one connection left is the fixture's own.
    EXPECT_TRUE(comes_true([&] { return server.connections() == 1; }));
}

TEST_F(DeviceEvents, ACopyOutlivesTheCallback)
{
    static std::atomic<TessaryDeviceEvent *> kept; // a plain callback has no state of its own
    const auto keep = [](TessaryDeviceEvent *event) {
        TessaryDeviceEvent *copy = nullptr;
        EXPECT_EQ(DEV_duplicateTessaryDeviceEvent(event->server_handle, &copy, event), 0);
        kept = copy;
    };
    ASSERT_EQ(DEV_getEvents(handle, keep, ticket), 0);
    ASSERT_TRUE(server.wait_for_interest(device_event));
    devices.raise(1, {TESSARY_EVENT_DEVICE_JAM, "Jam"});
    ASSERT_TRUE(comes_true([] { return kept != nullptr; }));
    ticket.cancel();

    // Emptying the static lets a repeated run in the same process wait for its own copy instead of
    // finding this freed one.
    TessaryDeviceEvent *const copy = kept.exchange(nullptr);
    EXPECT_EQ(shown(*copy), "29|Jam|engine1");
    EXPECT_EQ(copy->server_handle, handle);
    EXPECT_EQ(DEV_freeTessaryDeviceEvent(handle, copy), 0);
}

TEST_F(DeviceEvents, AnEventWithoutItsDeviceIsNeitherDeliveredNorCounted)
{
    subscribe();
    // The first event's lookup succeeds but brings no device, so the event is dropped.
    server.bend("DEV_getInfo", {.answer = Answer::result(0), .times = 1});
    devices.raise(0, {TESSARY_EVENT_DEVICE_JAM});
    // There is no device 9, so this lookup fails and the event is dropped too.
    server.push(device_event, occurred, TESSARY_EVENT_DEVICE_JAM, 9);
    constexpr int32 another_class = 69000;
    ASSERT_EQ(con_set_interest(handle, handle->uid, another_class, 1, 0, 0), 0);
    server.push(another_class, occurred, TESSARY_EVENT_DEVICE_JAM, 0);
    devices.raise(0, {TESSARY_EVENT_DEVICE_DOOR});

    EXPECT_THAT(heard.wait_for(1), ElementsAre("2|NULL|engine0"));
    EXPECT_EQ(count_on(ticket), 1);
    // One lookup each for the bent answer, device 9 and the door event. The report of the other
    // class causes none.
    EXPECT_EQ(server.log("DEV_getInfo").size(), 3U);
}

TEST_F(DeviceEvents, ATicketIsNeededButNoCallback)
{
    EXPECT_EQ(DEV_getEvents2(handle, heard.take, &heard, 0, nullptr), TESSARY_RESULT_BAD_PARAM);
    ASSERT_EQ(DEV_getEvents2(handle, nullptr, nullptr, 0, ticket), 0);
    ASSERT_TRUE(server.wait_for_interest(device_event));
    devices.raise(0, {TESSARY_EVENT_DEVICE_JAM});
    // With no callback there is no collector to wait on, so the ticket's count is polled.
    EXPECT_TRUE(comes_true([&] { return count_on(ticket) == 1; }));
}

TEST_F(DeviceEvents, AnUnknownOperationIsNotPosted)
{
    subscribe();
    for (const int32 operation : {0, 3})
        EXPECT_EQ(
            DEV_setEvent(handle, TESSARY_EVENT_DEVICE_JAM, static_cast<TessaryDeviceEventOperation>(operation), "", nullptr), -1);
    ASSERT_EQ(DEV_setEvent(handle, TESSARY_EVENT_DEVICE_DOOR, occurred, nullptr, nullptr), 0);
    // Had a refused operation been posted, its jam would have come before this door event.
    EXPECT_THAT(heard.wait_for(1), ElementsAre("2|NULL|engine0"));
}

class DeviceEventsWithoutTimeout : public DeviceEvents {
protected:
    // Set in the body, because the handle exists only once the base class has connected.
    DeviceEventsWithoutTimeout() : DeviceEvents({.automatic = true}) { handle->timeout_seconds = 0; }
};

TEST_F(DeviceEventsWithoutTimeout, ACancelEndsADeliveryThatWaitsForTheServer)
{
    subscribe();
    server.bend("DEV_getInfo", {.hold = true});
    devices.raise(0, {TESSARY_EVENT_DEVICE_JAM});
    // The delivery must already be waiting for its lookup when the server stops; otherwise the
    // cancel would not meet a delivery in progress.
    ASSERT_TRUE(server.wait_for("DEV_getInfo"));
    server.stop();

    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(heard.all(), IsEmpty());
}

bool loses_next_report = false;

TEST_F(DeviceEventsWithoutTimeout, AReportThatIsLostFailsAndIsNotSentAgain)
{
    loses_next_report = true;
    // The flag is used up by the first attempt. A second one would reach the real function and
    // succeed, so the failure shows that there was none.
    EXPECT_EQ(DEV_setEvent(handle, TESSARY_EVENT_DEVICE_JAM, occurred, "Jam", nullptr), TESSARY_RESULT_CONNECTION_FAILED);
}

} // namespace

// Stands in front of the core's, since no server can be made to vanish at just that moment.
int32 trpc_blocking_CON_report_event(TessaryServerHandle *handle, int32 channel, zorpcore_report *report, int32 unused)
{
    // The code is compared first, so a report of another class leaves the flag set.
    if (report->code == device_event && std::exchange(loses_next_report, false)) return ZORPCORE_CONNECTION_LOST;
    // Finds the next definition after this one. __func__ is the name looked up, which needs C
    // linkage and ties the lookup to this function's name.
    const auto core = reinterpret_cast<decltype(&trpc_blocking_CON_report_event)>(dlsym(RTLD_NEXT, __func__));
    return core(handle, channel, report, unused);
}
