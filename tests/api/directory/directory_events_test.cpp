// Changes of the directory, on their way to a subscriber.
#include "failing_allocation.h"
#include "server_test.h"

#include <dlfcn.h>

#include <zorp10/auth.h>

using namespace printserver;
using namespace std::literals;

static std::atomic<bool> no_room_for_next_interest = false;

int32 con_change_interests(int32 uid, const int32 *codes, int32 count, int32 wanted, int64 begun)
{
    static auto *const change = reinterpret_cast<decltype(con_change_interests) *>(dlsym(RTLD_NEXT, "con_change_interests"));
    return no_room_for_next_interest.exchange(false) ? throw std::bad_alloc() : change(uid, codes, count, wanted, begun);
}

namespace {

constexpr auto user = TESSARY_AUTH_TYPE_USER;
constexpr auto group = TESSARY_AUTH_TYPE_GROUP;
constexpr auto created = TESSARY_AUTH_EVENT_TYPE_NEW;
constexpr auto changed = TESSARY_AUTH_EVENT_TYPE_CHANGED;
constexpr auto deleted = TESSARY_AUTH_EVENT_TYPE_DELETED;
constexpr auto added = TESSARY_AUTH_EVENT_TYPE_ITEM_ADDED;
constexpr auto removed = TESSARY_AUTH_EVENT_TYPE_ITEM_REMOVED;
constexpr auto null = std::nullopt;

// Kind of change, type, name and list.
using Change = std::tuple<int32, int32, std::optional<std::string>, std::optional<Attributes>>;

class DirectoryEvents : public ServerTest {
protected:
    explicit DirectoryEvents(const ConnectionOptions &options = {}) : ServerTest(options) {}

    void subscribe()
    {
        ASSERT_EQ(AUTH_getEventsEx(session, changes.take, &changes, ticket), 0);
        ASSERT_TRUE(server.wait_for_interest(Directory::event_class));
    }
    void push(int32 kind, const std::optional<std::string> &data, int32 type = user)
    {
        ASSERT_TRUE(server.push(Directory::event_class, kind, type, 0, data ? &*data : nullptr));
    }
    Change next()
    {
        const std::vector<Change> all = changes.wait_for(++seen);
        return all.size() >= seen ? all[seen - 1] : Change(-1, -1, "nothing came", null);
    }
    static int32 count_of(Ticket &subscription)
    {
        int32 count = -1;
        NB_checkTicket(subscription, nullptr, &count, nullptr);
        return count;
    }

    std::atomic<int> failing_in_next_event = 0;
    OpenSession session{handle, AUTH_openSession, AUTH_closeSession};
    Collector<TessaryAuthEvent, Change> changes{[this](TessaryAuthEvent &event) {
        failing_allocation = failing_in_next_event.exchange(0);
        EXPECT_EQ(event.server_handle, handle);
        EXPECT_FALSE(event.event_type >= added && event.new_record && event.new_record->subattrs);
        return Change(event.event_type, event.auth_type, event.name ? std::optional<std::string>(event.name) : null,
                      attributes_of(event.new_record));
    }};
    std::size_t seen = 0;
    Ticket ticket;
};

struct LastingDirectoryEvents : DirectoryEvents {
    LastingDirectoryEvents() : DirectoryEvents({.automatic = true, .encrypted = true, .copied_inputs = true, .timeout = 0}) {}
};

TEST_F(DirectoryEvents, TellAllFiveKindsOfChangeUntilTheCancel)
{
    const Attributes room{{"room", "12"}}, other_room{{"room", "7"}}, membership{{"type", "1"}, {"member", "ann"}};
    server.directory.put({"staff", group}, {});
    subscribe();
    AUTH_addAndCreateWithAttributes(session, "staff", group, "ann", user, AttributeList(room), nullptr);
    EXPECT_EQ(next(), Change(created, user, "ann", room));
    EXPECT_EQ(next(), Change(added, group, "staff", membership));
    AUTH_setAttributes(session, "ann", user, AttributeList(other_room), nullptr);
    EXPECT_EQ(next(), Change(changed, user, "ann", other_room));
    AUTH_delete(session, "ann", user, nullptr);
    EXPECT_EQ(next(), Change(removed, group, "staff", membership));
    EXPECT_EQ(next(), Change(deleted, user, "ann", null));
    EXPECT_EQ(server.log("AUTH_getAttributes").size(), 2u);

    EXPECT_EQ(count_of(ticket), 5);
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    session.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(DirectoryEvents, AreReadOnlyWithinTheirData)
{
    const struct {
        int32 kind;
        std::optional<std::string> data;
        std::optional<std::string> name;
        std::optional<Attributes> list;
    } cases[] = {
        {deleted, "an\0n"s, "an", null},
        {deleted, "", "", null},
        {created, null, "", null},
        {added, null, null, null},
        {added, "key\0"s, null, null},
        {added, "key\0cut"s, null, null},
        {added, "\0\0"s, "", Attributes{}},
        {removed, "k\0staff\0lone\0"s, "staff", Attributes{}},
        {removed, "k\0staff\0a\0b\0c\0cut"s, "staff", Attributes{{"a", "b"}}},
        {added, "k\0staff\0a\0b\0a\0\0\0c\0"s, "staff", Attributes{{"", "c"}, {"a", ""}, {"a", "b"}}},
    };
    subscribe();
    for (const auto &each : cases) {
        push(5, "unknown");
        push(-1, "unknown");
        push(each.kind, each.data, 99);
        EXPECT_EQ(next(), Change(each.kind, 99, each.name, each.list));
    }
    EXPECT_EQ(count_of(ticket), std::ssize(cases));
}

TEST_F(DirectoryEvents, ComeWhateverTheFetchAnswers)
{
    subscribe();
    push(changed, "gone");
    EXPECT_EQ(next(), Change(changed, user, "gone", null));
    const Attributes room{{"room", "12"}};
    server.bend("AUTH_getAttributes", {.answer = Answer::with(to_values(TESSARY_RESULT_BUSY, room))});
    push(changed, "ann");
    EXPECT_EQ(next(), Change(changed, user, "ann", room));
}

TEST_F(DirectoryEvents, NeverSpeakOfAnotherEntryForLackOfMemory)
{
    const auto starve_next_event = [&](int allocation) {
        failing_in_next_event = allocation;
        push(deleted, "before");
        EXPECT_EQ(next(), Change(deleted, user, "before", null));
    };
    subscribe();
    for (int allocation = 1; allocation <= 7; ++allocation) { // three texts, the list and its three arrays
        starve_next_event(allocation);
        push(added, "name\0staff\0member\0ann\0"s);
        EXPECT_EQ(next(), Change(added, user, null, null));
    }
    starve_next_event(1);
    push(created, "dropped");
    push(deleted, "after");
    EXPECT_EQ(next(), Change(deleted, user, "after", null));
}

TEST_F(DirectoryEvents, DoNotReachASubscriptionThatCouldNotStart)
{
    Ticket failed;
    no_room_for_next_interest = true;
    ASSERT_EQ(AUTH_getEventsEx(session, changes.take, &changes, failed), 0);
    EXPECT_EQ(failed.result(), TESSARY_RESULT_SYSTEM_ERROR);
    con_set_interest(handle, handle->uid, Directory::event_class, 1, 0, 0);
    Collector<zorpcore_event, int32> later{[](zorpcore_event &event) { return event.code; }};
    con_add_callback(handle->uid, later.take, &later);
    push(created, "ann");
    later.wait_for(1);
    con_delete_callback(handle->uid, later.take, &later);
    EXPECT_TRUE(server.log("AUTH_getAttributes").empty());
}

TEST_F(DirectoryEvents, AreFetchedAndCountedForEachSubscriberEvenWithoutACallback)
{
    static Collector<TessaryAuthEvent, std::string> names{[](auto &event) { return event.name; }};
    Ticket without_callback;
    ASSERT_EQ(AUTH_getEvents(session, nullptr, without_callback), 0);
    ASSERT_TRUE(server.wait_for("trpc_set_interest"));
    ASSERT_EQ(AUTH_getEvents(
                  session, [](TessaryAuthEvent *event) { names.take(event, &names); }, ticket),
              0);
    ASSERT_TRUE(server.wait_for_interest(Directory::event_class));
    // Nothing tells when the second one listens.
    while (count_of(ticket) == 0) push(deleted, "early"), std::this_thread::sleep_for(5ms);

    push(created, "ann");
    push(deleted, "last");
    ASSERT_TRUE(names.wait_until([](const auto &all) { return !all.empty() && all.back() == "last"; }));
    EXPECT_EQ(server.log("AUTH_getAttributes").size(), 2u);
    EXPECT_GE(count_of(without_callback), 2);
}

TEST_F(LastingDirectoryEvents, OutlastAReconnectionInTheMiddleOfAFetch)
{
    subscribe();
    server.bend("AUTH_getAttributes", {.cut = Bend::Cut::before_reply, .times = 1});
    AUTH_create(session, "ann", user, nullptr);
    EXPECT_EQ(next(), Change(created, user, "ann", Attributes{}));
    ASSERT_TRUE(server.wait_for_interest(Directory::event_class));
    push(deleted, "ann");
    EXPECT_EQ(next(), Change(deleted, user, "ann", null));
}

TEST_F(LastingDirectoryEvents, EndWhileTheServerIsAwayInTheMiddleOfAFetch)
{
    subscribe();
    server.bend("AUTH_getAttributes", {.silent = true});
    push(created, "ann");
    ASSERT_TRUE(server.wait_for("AUTH_getAttributes"));
    server.stop();
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_TRUE(changes.all().empty());
    server.start(); // closing the session would wait for it for ever
}

} // namespace
