/*
 * Subscribes to a server's two streams of settings events, changes of attributes and edits of
 * scopes, and checks what calls through the session or events pushed by hand put into them. The
 * fixture starts both subscriptions before a test body runs. Each event is turned into one line of
 * text in a collector, and each subscription's ticket counts 1 once it stands and one more for
 * each event, so tests wait on collectors for content and on tickets for numbers.
 */
#include <thread>

#include "layers.h"
#include "settings_stage.h"

namespace {

using namespace std::string_literals;

constexpr int32 attribute_changed = 68757;
constexpr int32 scope_changed = 68758;

// A null text becomes "NULL" and an empty one stays empty, so expectations can tell them apart:
// device 3 with "K", nullptr and "" gives "3|K|NULL|".
std::string shown(int32 device, std::initializer_list<const char *> texts)
{
    std::string line = std::to_string(device);
    for (const char *text : texts) line += "|"s + (text ? text : "NULL");
    return line;
}

// False: the ticket doesn't get that far.
bool counts(Ticket &ticket, int32 expected)
{
    // Polls up to 20,000 times with at least 1 ms between, so it gives up after 20 seconds or
    // more. A count beyond the expected one ends the loop too, but returns false.
    int32 count = 0;
    for (int tries = 0; tries < 20'000 && count < expected; ++tries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        NB_checkTicket(ticket, nullptr, &count, nullptr);
    }
    return count == expected;
}

class SettingEvents : public SettingsTest {
protected:
    // EXPECT is used because gtest's ASSERT macros can't be used in a constructor. Waiting for
    // both counts keeps a test's first change from coming ahead of the subscriptions.
    SettingEvents()
    {
        settings.add_samples();
        EXPECT_EQ(ATTR_getEventsEx(handle, changes.take, &changes, change_ticket), 0);
        EXPECT_EQ(ATTR_getScopeEvents(handle, edits.take, &edits, edit_ticket), 0);
        EXPECT_TRUE(counts(change_ticket, 1) && counts(edit_ticket, 1));
    }

    // Members are destroyed in reverse order, so the collectors, declared first, outlive the
    // tickets of the calls that write to them.
    Collector<TessaryAttrEvent, std::string> changes{[this](auto &event) {
        EXPECT_EQ(event.server_handle, handle);
        return shown(event.device_index, {event.key, event.old_value, event.new_value});
    }};
    Collector<TessaryScopeEvent, std::string> edits{[this](auto &event) {
        EXPECT_EQ(event.server_handle, handle);
        // The temporary string of the type lives until the end of the full expression, so its
        // c_str() is valid throughout the call of shown.
        return shown(event.device_index,
                     {std::to_string(event.type).c_str(), event.key, event.scope, event.old_value, event.new_value});
    }};
    Ticket change_ticket;
    Ticket edit_ticket;
};

TEST_F(SettingEvents, EveryWayToChangeADefaultIsHeard)
{
    boolean on = 1;
    ASSERT_EQ(ATTR_setDefault(session, 0, "MediaType", "Coated", nullptr), 0);
    // Duplex is "No" already, so only MediaType is heard from this call.
    ASSERT_EQ(ATTR_setMultipleDefaults(session, 1, AttributeList({{"Duplex", "No"}, {"MediaType", "Coated"}}), nullptr), 0);
    ASSERT_EQ(ATTR_setBinaryDefaults(session, 1, TextArray{"Duplex"}, &on, 1, nullptr), 0);
    // Puts back both keys changed on device 1, which gives the last two of the five events.
    ASSERT_EQ(ATTR_resetFactoryDefaults(session, 1, "print", nullptr), 0);
    EXPECT_THAT(changes.wait_for(5), ElementsAre("0|MediaType|Plain|Coated", "1|MediaType|Plain|Coated", "1|Duplex|No|Yes",
                                                 "1|Duplex|Yes|No", "1|MediaType|Coated|Plain"));
    // 1 for the start and 5 events make 6. The other ticket stays at 1, as changing a default is
    // no edit of a scope.
    EXPECT_TRUE(counts(change_ticket, 6) && counts(edit_ticket, 1));

    EXPECT_EQ(change_ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(edit_ticket.cancel(), TESSARY_RESULT_CANCELED);
    session.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(SettingEvents, EditsOfValuesAreHeard)
{
    ASSERT_EQ(ATTR_importValues(session, 1, "MediaType", R"({"Card": {}})", nullptr), 0);
    ASSERT_EQ(ATTR_deleteTessaryValue(session, 0, "MediaType", "Coated", nullptr), 0);
    // An added value has no old text and a deleted one no new text, hence the NULL at either end.
    EXPECT_THAT(edits.wait_for(2), ElementsAre("1|8|MediaType|print|NULL|Card", "0|10|MediaType|print|Coated|NULL"));
    EXPECT_THAT(changes.all(), IsEmpty());
}

TEST_F(SettingEvents, MissingTextsCountAsEmpty)
{
    // The suffix keeps the null characters, so the data has 4 characters: "K", an empty text and
    // an "O" without a terminator. Attribute events show an empty text as empty, scope events as
    // NULL.
    const std::string cut = "K\0\0O"s;
    for (const int32 code : {attribute_changed, scope_changed})
        for (const std::string *data : {&cut, static_cast<const std::string *>(nullptr)}) server.push(code, 9, 3, 99, data);
    EXPECT_THAT(changes.wait_for(2), ElementsAre("3|K|O|", "3|||"));
    EXPECT_THAT(edits.wait_for(2), ElementsAre("3|99|K|NULL|O|NULL", "3|99|NULL|NULL|NULL|NULL"));
}

TEST_F(SettingEvents, ThePlainFormAndNoCallbackAtAll)
{
    // This form of the call passes no state, so the callback can capture nothing and reaches the
    // collector through a static pointer.
    static Collector<TessaryAttrEvent, std::string> *heard;
    heard = &changes;
    // The fixture's subscription feeds the same collector and would add a second line for the one
    // event below.
    change_ticket.end();
    Ticket plain, nobody;
    ASSERT_EQ(ATTR_getEvents(
                  handle, [](TessaryAttrEvent *event) { heard->take(event, heard); }, plain),
              0);
    ASSERT_EQ(ATTR_getEvents(handle, nullptr, nobody), 0);
    ASSERT_TRUE(counts(plain, 1) && counts(nobody, 1));
    settings.set_defaults(0, {{"Duplex", "Yes"}});
    EXPECT_THAT(changes.wait_for(1), ElementsAre("0|Duplex|No|Yes"));
    // Events are counted even where there is no callback to take them.
    EXPECT_TRUE(counts(nobody, 2));
}

TEST(SettingEventsAlone, NeedAHandleAndSomethingToWaitFor)
{
    // Without a ticket the call itself returns the error. With one, starting succeeds and the
    // error is the ticket's result.
    EXPECT_EQ(ATTR_getEvents(nullptr, nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    Ticket ticket;
    ASSERT_EQ(ATTR_getScopeEvents(nullptr, nullptr, nullptr, ticket), 0);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_INVALID_HANDLE);

    Stage stage;
    testing::internal::CaptureStderr();
    // With no ticket there is no cancel to wait for, so the call comes back at once with a message
    // on stderr and must leave nothing behind on the server.
    EXPECT_EQ(trpc_blocking_ATTR_getEventsEx(stage.handle, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "trpc_blocking_ATTR_getEvents: nb_block_until_canceled failed\n");
    EXPECT_EQ(stage.left_behind(), "");
}

} // namespace
