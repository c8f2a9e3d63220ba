/*
 * Checks what the library reports about a device's state, events, messages and settings, and what
 * becomes of the outputs when a call fails or the reply is empty. Outputs start with recognisable
 * leftovers, so a test can tell an output left alone from one that was emptied. Events and jobs
 * are then combined into one of three activities, first through the server and then by calling the
 * classifying function directly for a range of event numbers.
 */
#include "api/devices/device_hooks.h"
#include "devices_stage.h"

namespace {

class DeviceStatus : public DevicesTest {
protected:
    // Or the failure.
    std::string activity(int32 device = 0)
    {
        // Three sevens make 21, which shows that a failure wrote nothing. After a success exactly
        // one of the three is 1 and the others are 0.
        int32 idle = 7, active = 7, error = 7;
        const TessaryResult result = DEV_classifyCurrentEvents(handle, device, &idle, &active, &error, nullptr);
        EXPECT_EQ(idle + active + error, result == 0 ? 1 : 21);
        return result != 0 ? std::to_string(result) : error ? "error" : active ? "active" : "idle";
    }

    // Leftovers that differ from null and 0, so both overwriting and leaving alone can be seen.
    TessaryDeviceEventID *events = stale<TessaryDeviceEventID>();
    char **messages = stale<char *>();
    char *status = stale<char>(), *error = stale<char>();
    int32 count = 77;
};

TEST_F(DeviceStatus, DevicesAreListedReadAndPaused)
{
    // The samples are devices 0 and 1, so this adds a third and makes 3 the first index out of
    // range.
    devices.set(2, {.name = "engine2", .pretty_name = "Proofer", .events = {{TESSARY_EVENT_DEVICE_DOOR}}});
    ASSERT_EQ(DEV_getNumDevices(handle, &count, nullptr), 0);
    EXPECT_EQ(count, 3);
    char **names = nullptr;
    ASSERT_EQ(DEV_getDeviceNameList(handle, &names, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("engine0", "engine1", "engine2"));

    // The pause has to come first: resuming a device that was never paused would prove nothing.
    for (const auto &[change, state] :
         {std::pair{&DEV_pause, TESSARY_DEVICE_STATE_OFFLINE}, {DEV_resume, TESSARY_DEVICE_STATE_ONLINE}}) {
        ASSERT_EQ(change(handle, 2, nullptr), 0);
        TessaryDeviceInfo *info = nullptr;
        ASSERT_EQ(DEV_getInfo(handle, 2, &info, nullptr), 0);
        EXPECT_EQ(info->state, state);
        EXPECT_STREQ(info->pretty_name, "Proofer");
        EXPECT_THAT(std::vector(info->events, info->events + info->num_events), ElementsAre(TESSARY_EVENT_DEVICE_DOOR));
        DEV_freeInfo(handle, info, nullptr);
        EXPECT_EQ(change(handle, 3, nullptr), TESSARY_RESULT_BAD_DEVICE_INDEX);
    }
}

TEST_F(DeviceStatus, ADeviceKeepsItsCalibrationModeAndTables)
{
    // Of the two numbers, the second, 5, is what DEV_getCalibrationMode reads back.
    ASSERT_EQ(DEV_setCalibrationMode2(handle, 1, 7, 5, nullptr, nullptr, nullptr), 0);
    ASSERT_EQ(DEV_getCalibrationMode(handle, 1, &count, nullptr), 0);
    EXPECT_EQ(count, 5);

    // A negative byte and a zero inside the table show that it travels by its length and not as
    // text.
    const int8 table[] = {-1, 0, 9};
    ASSERT_EQ(DEV_setEngineTable(handle, 1, 4, table, 3, nullptr), 0);
    int8 *read = nullptr;
    ASSERT_EQ(DEV_readEngineTable(handle, 1, 4, &read, &count, nullptr), 0);
    EXPECT_THAT(taken(read, count), testing::ElementsAreArray(table));
}

// A server's refusal arrives in the count while the result is 0, so a caller has to look at the
// count's sign as well. With -16 from the server the result is 0 and the count -16; if no count
// comes at all, both carry the same error.
TEST_F(DeviceStatus, OnlyACountThatNeverCameIsAFailure)
{
    const struct {
        Bend bend;
        int32 result, count;
    } cases[] = {{not_offered, 0, -100},
                 {answering(-16), 0, -16},
                 {without_reply, -10, -10},
                 {{.truncate = 2}, -10, -10},
                 {{.cut = Bend::Cut::before_reply}, -9, -9}};
    for (const auto &expected : cases) {
        server.bend("DEV_getNumDevices", expected.bend);
        EXPECT_EQ(DEV_getNumDevices(handle, &count, nullptr), expected.result);
        EXPECT_EQ(count, expected.count);
    }
}

TEST_F(DeviceStatus, EventsAndMessagesArriveAsTheServerHasThem)
{
    // The byte \xe4 is not valid UTF-8 here and has to pass through unchanged. The door event has
    // no message, so its entry in the list is null.
    devices.set(1, {.name = "engine1",
                    .events = {{TESSARY_EVENT_DEVICE_JAM, "St\xe4u"}, {TESSARY_EVENT_DEVICE_DOOR}},
                    .error_message = "Open the door"});
    ASSERT_EQ(DEV_getCurrentEvents(handle, 1, &events, &messages, &count, nullptr), 0);
    EXPECT_THAT(taken(events, count), ElementsAre(TESSARY_EVENT_DEVICE_JAM, TESSARY_EVENT_DEVICE_DOOR));
    EXPECT_THAT(taken(messages, count), ElementsAre("St\xe4u", "NULL"));
    ASSERT_EQ(DEV_getMessages(handle, 1, &status, &error, nullptr), 0);
    EXPECT_EQ(taken(status) + "|" + taken(error), "NULL|Open the door");
}

TEST_F(DeviceStatus, AFailureLeavesTheOutputsAndSilenceEmptiesThem)
{
    for (const char *call : {"DEV_getCurrentEvents", "DEV_getMessages"}) server.bend(call, not_offered);
    EXPECT_EQ(DEV_getCurrentEvents2(handle, 0, &events, &messages, &count, 0, nullptr), -100);
    EXPECT_EQ(DEV_getMessages2(handle, 0, &status, &error, 0, nullptr), -100);
    // After the failure every output still holds its leftover.
    EXPECT_TRUE(events && messages && count == 77 && status && error);

    for (const char *call : {"DEV_getCurrentEvents", "DEV_getMessages"}) server.bend(call, without_reply);
    EXPECT_EQ(DEV_getCurrentEvents(handle, 0, &events, &messages, &count, nullptr), 0);
    EXPECT_EQ(DEV_getMessages(handle, 0, &status, &error, nullptr), 0);
    // An empty reply counts as success and clears all five outputs, so nothing stale can be read
    // as an answer.
    EXPECT_FALSE(events || messages || count || status || error);
    // With no events and no jobs the device is idle.
    EXPECT_EQ(activity(), "idle");
}

TEST_F(DeviceStatus, WhatComesWithAFailureIsHandedOnOrReleased)
{
    // The server sends a failure together with a complete list.
    server.bend("DEV_getCurrentEvents", answering(-11, std::vector{29}, Texts{"Jam"}, 1));
    ASSERT_EQ(DEV_getCurrentEvents(handle, 0, &events, &messages, &count, nullptr), -11);
    // The list reaches the caller despite the -11, so the caller has to take it over even then.
    EXPECT_THAT(taken(events, count), ElementsAre(29));
    EXPECT_THAT(taken(messages, count), ElementsAre("Jam"));
    // DEV_classifyCurrentEvents has no output for that list and hands on only the failure.
    EXPECT_EQ(activity(), "-11");
}

TEST_F(DeviceStatus, MissingOutputsAreRefusedBeforeAnythingIsSent)
{
    EXPECT_EQ(DEV_getNumDevices(handle, nullptr, nullptr), -1);
    EXPECT_EQ(DEV_getCurrentEvents(handle, 0, &events, nullptr, &count, nullptr), -1);
    EXPECT_EQ(DEV_getMessages(handle, 0, &status, nullptr, nullptr), -1);
    EXPECT_EQ(DEV_classifyCurrentEvents(handle, 0, &count, &count, nullptr, nullptr), -1);
    EXPECT_EQ(DEV_getDeviceEventDescription(handle, TESSARY_EVENT_DEVICE_JAM, nullptr, nullptr), -1);
    // The handle is checked before the outputs: with both missing the answer is -12, not -1.
    EXPECT_EQ(DEV_getMessages(nullptr, 0, nullptr, nullptr, nullptr), -12);
    EXPECT_THAT(new_calls(server, "trpc_ping"), IsEmpty());
}

TEST_F(DeviceStatus, AnErrorWinsOverActivityAndJobsCountAsThat)
{
    EXPECT_EQ(activity(), "idle");
    devices.raise(0, {TESSARY_EVENT_DEVICE_PRINTING});
    // Despite its name, this event does not make the device count as being in error.
    devices.raise(0, {TESSARY_EVENT_DEVICE_ERROR_MESSAGE});
    EXPECT_EQ(activity(), "active");
    EXPECT_EQ(activity(1), "idle");
    devices.raise(0, {TESSARY_EVENT_DEVICE_JAM});
    // Raised after the jam, so that the result cannot simply follow the latest event.
    devices.raise(0, {TESSARY_EVENT_DEVICE_BUSY});
    EXPECT_EQ(activity(), "error");

    server.jobs.add({{"is ripping?", "yes"}});
    // Device 1 has no events; the job that is ripping is enough to make it active.
    EXPECT_EQ(activity(1), "active");
    server.forget();
    EXPECT_EQ(activity(), "error");
    // The jobs are asked for even though the jam alone already decides the answer.
    EXPECT_THAT(new_calls(server, "trpc_ping"), testing::Contains("JOBM_openSession"));
    server.bend("JOBM_openSession", {.answer = Answer::result(-11)});
    // If the jobs cannot be read, the events alone decide and the call still succeeds.
    EXPECT_EQ(activity(1), "idle");
    EXPECT_EQ(activity(2), "-16");
    EXPECT_EQ(left_behind(), "");
}

TEST(DeviceEventClasses, EveryEventThatIsNotListedIsAnError)
{
    std::vector<int32> actives, harmless;
    // The range reaches past the listed numbers on both sides: -2 is an error while -1 is
    // harmless. An event added to the library counts as an error until it is listed.
    for (int32 id = -2; id <= 100; ++id) {
        int32 active = 7, error = 7;
        classify_event(id, &active, &error);
        // Both are 0 for a harmless event. A leftover 7 would fail here too.
        EXPECT_LE(active + error, 1);
        if (!error) (active ? actives : harmless).push_back(id);
    }
    EXPECT_THAT(actives, ElementsAre(12, 39, 40));
    EXPECT_THAT(harmless, ElementsAre(-1, 0, 16, 38, 51, 52));
}

TEST_F(DeviceStatus, AnEventIsDescribedByItsName)
{
    // 100 has no name, which gives a null text and a result of 0, not a failure.
    for (const auto &[id, name] : {std::pair{29, "TESSARY_EVENT_DEVICE_JAM"}, {100, "NULL"}}) {
        char *text = stale<char>();
        ASSERT_EQ(DEV_getDeviceEventDescription(handle, static_cast<TessaryDeviceEventID>(id), &text, nullptr), 0);
        EXPECT_EQ(taken(text), name);
    }
}

} // namespace
