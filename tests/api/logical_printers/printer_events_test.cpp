// Changes of logical printers, on their way to a subscriber.
#include "comes_true.h"
#include "failing_allocation.h"
#include "server_test.h"

#include <zorp10/lp.h>

using namespace printserver;
using namespace std::literals;

namespace {

constexpr auto created = TESSARY_LP_EVENT_TYPE_NEW;
constexpr auto changed = TESSARY_LP_EVENT_TYPE_CHANGED;
constexpr auto deleted = TESSARY_LP_EVENT_TYPE_DELETED;
constexpr auto null = std::nullopt;

// Kind of change, name and record.
using Change = std::tuple<int32, std::string, std::optional<Attributes>>;

class PrinterEvents : public ServerTest {
protected:
    explicit PrinterEvents(const ConnectionOptions &options = {}) : ServerTest(options) {}

    void listen()
    {
        ASSERT_EQ(LP_getEventsEx(session, changes.take, &changes, ticket), 0);
        ASSERT_TRUE(server.wait_for_interest(LogicalPrinters::event_class));
    }
    void push(int32 kind, const std::optional<std::string> &name)
    {
        ASSERT_TRUE(server.push(LogicalPrinters::event_class, kind, 0, 0, name ? &*name : nullptr));
    }
    Change latest(std::size_t of)
    {
        const std::vector<Change> all = changes.wait_for(of);
        return all.size() == of ? all.back() : Change(-1, "another number came", null);
    }
    int32 counted()
    {
        int32 count = -1;
        NB_checkTicket(ticket, nullptr, &count, nullptr);
        return count;
    }

    OpenSession session{handle, LP_openSession, LP_closeSession};
    Collector<TessaryLpEvent, Change> changes{[this](TessaryLpEvent &event) {
        if (event.name == "starve the next"sv) failing_allocation = 1;
        EXPECT_EQ(event.server_handle, handle);
        return Change(event.event_type, event.name, attributes_of(event.new_record));
    }};
    Ticket ticket;
};

struct LastingPrinterEvents : PrinterEvents {
    LastingPrinterEvents() : PrinterEvents({.automatic = true, .encrypted = true, .copied_inputs = true, .timeout = 0}) {}
};

TEST_F(PrinterEvents, BringEachChangeWithItsRecordUntilTheCancel)
{
    listen();
    ASSERT_EQ(LP_create(session, "menus", AttributeList({{"description", "old"}}), nullptr), 0);
    EXPECT_EQ(latest(1), Change(created, "menus", Attributes{{"description", "old"}}));
    ASSERT_EQ(LP_setAttribute(session, "menus", "description", "new", nullptr), 0);
    EXPECT_EQ(latest(2), Change(changed, "menus", Attributes{{"description", "new"}}));
    server.forget();
    ASSERT_EQ(LP_delete(session, "menus", nullptr), 0);
    EXPECT_EQ(latest(3), Change(deleted, "menus", null));
    EXPECT_TRUE(server.log("LP_getAttributes").empty());
    EXPECT_EQ(LP_delete(session, "menus", nullptr), TESSARY_RESULT_LP_NOT_FOUND);

    EXPECT_EQ(counted(), 3);
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    session.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(PrinterEvents, AreDroppedUncountedWhenUnknownOrUnreadable)
{
    const Attributes record{{"a", "1"}};
    server.logical_printers.put("", {record});
    listen();
    push(3, "");
    push(-1, "");
    push(changed, "gone");
    push(created, null);
    EXPECT_EQ(latest(1), Change(created, "", record));

    server.bend("LP_getAttributes", {.answer = Answer::with(to_values(TESSARY_RESULT_BUSY, record))});
    push(changed, "refused");
    push(deleted, "starve the next");
    push(deleted, "starved");
    push(deleted, "cut\0off"s);
    EXPECT_EQ(latest(3), Change(deleted, "cut", null));

    server.bend("LP_getAttributes", {.answer = Answer::result(0)});
    push(changed, "no record");
    EXPECT_EQ(latest(4), Change(changed, "no record", null));
    EXPECT_EQ(counted(), 4);
}

TEST_F(PrinterEvents, AreFetchedAndCountedWithoutACallback)
{
    ASSERT_EQ(LP_getEvents(session, nullptr, ticket), 0);
    ASSERT_TRUE(server.wait_for_interest(LogicalPrinters::event_class));
    ASSERT_EQ(LP_create(session, "menus", nullptr, nullptr), 0);
    EXPECT_TRUE(comes_true([&] { return counted() == 1; }));
    EXPECT_EQ(server.log("LP_getAttributes").size(), 1u);
}

TEST_F(LastingPrinterEvents, OutlastAReconnectionInAFetchButNotACancel)
{
    listen();
    server.bend("LP_getAttributes", {.cut = Bend::Cut::before_reply, .times = 1});
    server.logical_printers.put("menus", {});
    push(created, "menus");
    EXPECT_EQ(latest(1), Change(created, "menus", Attributes()));

    ASSERT_TRUE(server.wait_for_interest(LogicalPrinters::event_class));
    server.forget();
    server.bend("LP_getAttributes", {.silent = true});
    push(changed, "menus");
    ASSERT_TRUE(server.wait_for("LP_getAttributes"));
    server.stop();
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(changes.all().size(), 1u);
    server.start(); // closing the session would wait for it for ever
}

} // namespace
