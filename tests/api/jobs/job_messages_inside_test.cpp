// Messages as the connection's callback gets them, and what a subscription makes of them.
#include <random>

#include "api/jobs/job_events.h"
#include "api/jobs/job_messages.h"
#include "seen_event.h"
#include "wire_text.h"

namespace {

using printserver::JobMessage;
using testing::ElementsAre;

// Hands single messages straight to the library's callback and records what its subscriber is
// told. The subscription holds this object's address, so a Listener must stay where it was made.
struct Listener {
    Listener() { subscription.hold_back.give(); }

    // From a block of just its size, so that a sanitizer sees every read beyond it.
    std::optional<Seen> take(const JobMessage &message)
    {
        std::vector<char> data(message.data.begin(), message.data.end());
        zorpcore_event event{};
        event.code = message.code;
        event.value = message.value;
        event.index = message.index;
        event.data = data.data();
        event.data_length = static_cast<int32>(data.size());
        // A message that is dropped adds nothing, so without this the event of an earlier take
        // would be returned again.
        seen.clear();
        try {
            trpc_callback_JOBM_getEvents(&event, &subscription);
        } catch (const std::length_error &) { // drops the message
        }
        // The callback gets a writable buffer and must leave its bytes as they were.
        EXPECT_TRUE(std::ranges::equal(data, message.data));
        // Gives just the first event. A test that expects several from one step has to read seen
        // itself.
        return seen.empty() ? std::nullopt : std::optional(seen.front());
    }

    // The void pointer is the `this` that was stored in the subscriber below.
    static void keep(TessaryJobEvent *event, void *listener)
    {
        static_cast<Listener *>(listener)->seen.push_back(Seen::of(*event));
    }

    std::vector<Seen> seen;
    // Session 1 matches the value 1 that the table of classes sends, which lets its initial list
    // through. The server stays null until a test needs one.
    zorp10::JobSubscription subscription{.server = nullptr, .session_id = 1, .subscriber = {keep, this, nullptr}};
};

// Every row gets the same data with value 1, index 2 and a list that names device 7, so the
// expected numbers show their source. A printed page takes device 1 from the value and 2 from the
// index, while a new job takes device 7 from its list.
TEST(JobMessages, EachClassFillsItsOwnFields)
{
    const Attributes list{{"device index", "7"}};
    const struct {
        int32 code;
        std::optional<Seen> expected;
        // Decides the fate of three classes: 68503 gives nothing when it is set, 68511 gives
        // nothing when it is not, and 68517 turns from a plain change into a coalesced one.
        bool coalesces = false;
    } cases[] = {
        {68501, Seen{TESSARY_JOBEVENTTYPE_NEW_JOB, "j", list, 7}},
        {68502, Seen{TESSARY_JOBEVENTTYPE_INITIAL, "j", list, 7}},
        {68503, std::nullopt, true},
        {68504, std::nullopt},
        {68505, Seen{TESSARY_JOBEVENTTYPE_DELETED, "j", list, 7}},
        {68506, Seen{TESSARY_JOBEVENTTYPE_PAGE_PRINTED, "j", {}, 1, 2}},
        {68507, Seen{TESSARY_JOBEVENTTYPE_RIP_PROGRESS, "j", {}, 0, -1, 1, 2}},
        {68511, std::nullopt},
        {68511, Seen{TESSARY_JOBEVENTTYPE_COALESCED_CHANGE, "j", list, 1}, true},
        {68512, Seen{TESSARY_JOBEVENTTYPE_RIP_PROGRESS_RASTER, "j", {}, 0, 2, 1}},
        {68513, Seen{TESSARY_JOBEVENTTYPE_REDIRECT_START, "j", list, 7}},
        {68514, Seen{TESSARY_JOBEVENTTYPE_REDIRECT_END, "j", list, 7}},
        {68515, Seen{TESSARY_JOBEVENTTYPE_PAGE_COMMITTED, "j", list, 1, 2}},
        {68516, Seen{TESSARY_JOBEVENTTYPE_DOCUMENT_PAGE_PRINTED, "j", list, 7, 2}},
        {68517, Seen{TESSARY_JOBEVENTTYPE_CHANGED, "j", list, 7}},
        {68517, Seen{TESSARY_JOBEVENTTYPE_COALESCED_CHANGE, "j", list, 7}, true},
        {68518, Seen{TESSARY_JOBEVENTTYPE_SHEET_FED, "j", list, 7, 2}},
    };
    Listener listener;
    for (const auto &[code, expected, coalesces] : cases) {
        listener.subscription.coalesces = coalesces;
        EXPECT_EQ(listener.take({code, job_data("j", list), 1, 2}), expected) << code;
    }
    // With an empty list there is no device to read, so these classes fall back on the message's
    // value, here 4. In the table above the list's 7 won over the value.
    for (const int32 code : {68513, 68514, 68516, 68518})
        EXPECT_EQ(listener.take({code, wire("j||"), 4}).value().device, 4) << code;
    EXPECT_EQ(listener.take({68502, wire("j||"), 9}), std::nullopt) << "another session's list";
    listener.subscription.coalesces = false;
    // The separator is the low byte of the value, and the added 0x100 must not disturb it. If '/'
    // were not recognized, the key would stay "/x" instead of "x". The device 3 comes from the
    // text.
    EXPECT_EQ(listener.take({68503, wire("j|/x|v|3|1"), 0x100 + '/', 1}),
              (Seen{TESSARY_JOBEVENTTYPE_CHANGED, "j", Attributes{{"x", "v", {}, true}}, 3}));
}

// A message without a complete id, or a single change without a complete value, gives no event.
// Once the id is whole the event is delivered, with those entries of its list that came complete:
// in the nested row "c" has no value yet and is left out, while "a" and its inner "b" stay.
TEST(JobMessages, OneThatIsCutGivesWhatCameWhole)
{
    // An empty pair of braces passed here means no list at all, not a list without entries.
    const auto created = [](std::optional<Attributes> list) { return Seen{TESSARY_JOBEVENTTYPE_NEW_JOB, "j", list}; };
    // The two deletions differ by a single character in the value, yet just the longer one keeps
    // its list. Changing the length of these texts can therefore change what is expected.
    const std::tuple<int32, const char *, std::optional<Seen>> cases[] = {
        {68501, "", std::nullopt},
        {68506, "j", std::nullopt},
        {68503, "j|x|v", std::nullopt},
        {68501, "j|", created({})},
        {68501, "j|a|1|U", created({})},
        {68501, "j|a|1|U|", created(Attributes{{"a", "1"}})},
        {68501, "j|a|1|U|S|b|2|U|T|P|c|", created(Attributes{{"a", "1", Attributes{{"b", "2"}}}})},
        {68505, "j|a|1|U|T|", Seen{TESSARY_JOBEVENTTYPE_DELETED, "j"}},
        {68505, "j|a|12|U|T|", Seen{TESSARY_JOBEVENTTYPE_DELETED, "j", Attributes{{"a", "12"}}}},
    };
    Listener listener;
    for (const auto &[code, text, expected] : cases) EXPECT_EQ(listener.take({code, wire(text)}), expected) << text;
}

// The limit holds for both ways to nest: lists within lists, and the parts of a single change's
// path. 64 levels pass and 65 do not. 100,000 shows that the depth is refused before it can use up
// the stack.
TEST(JobMessages, MoreThan64LevelsAreDropped)
{
    Listener listener;
    for (const int levels : {64, 65, 100'000}) {
        std::string list = "j|", path = "j|";
        // Each round opens one more inner list and adds one more part to the path, so both have
        // the same depth.
        for (int level = 0; level < levels; ++level) list += "k||U|S|", path += "/k";
        EXPECT_EQ(listener.take({68501, wire(list + "|")}).has_value(), levels == 64);
        EXPECT_EQ(listener.take({68503, wire(path + "|v|"), '/'}).has_value(), levels == 64);
    }
}

// The limit on levels does not apply to neighbours in one list. Code that called itself once for
// each entry would run out of stack here.
TEST(JobMessages, AListMayBeLongerThanTheStackIsDeep)
{
    Attributes list;
    list.entries.resize(100'000, {"k"});
    // Compared inside EXPECT_TRUE, so a failure does not print 100,000 entries.
    EXPECT_TRUE(Listener().take({68501, job_data("j", list)}).value().attributes == list);
}

TEST(JobMessages, ArbitraryBytesDoNoHarm)
{
    // The empty hook receives the traces during the run and is taken off at the end, so that later
    // tests don't inherit it.
    tessary_trpc_trace_set_hook([](char *, void *) {}, nullptr);
    const char *const pieces[] = {"|",  "|",       "k|", "L|", "U|", "S|",   "T|",           "P|",
                                  "N|", "k||U|S|", "/",  "\5", "0",  "\xff", "device index|"};
    // The seed is fixed, so each run sends the same messages and a failure can be repeated.
    std::mt19937 random(1);
    Listener listener;
    int delivered = 0;
    for (int round = 0; round < 30'000; ++round) {
        std::string text;
        for (auto count = random() % 24; count > 0; --count) text += pieces[random() % std::size(pieces)];
        listener.subscription.coalesces = round % 5 == 0;
        // Every second round is a single change, and the others pick from 68501 to 68518.
        const int32 code = round % 2 ? 68503 : 68501 + static_cast<int32>(random() % 18);
        // Index 3 is the literal's closing null, so a separator of zero is tried as well.
        delivered += listener.take({code, wire(text), "\5/\xff"[random() % 4]}).has_value();
    }
    // Guards the test itself: if nearly all messages were dropped early, the decoders behind that
    // point would hardly have been run.
    EXPECT_GT(delivered, 10'000);
    tessary_trpc_trace_set_hook(nullptr, nullptr);
}

// Unlocked entries are alternatives: another job's ID next to a matching "status" still passes. A
// locked ID of another job refuses the same event. A path entry matches when the carried key is
// the beginning of what follows its slash, so "/statuses" matches "status" and "/stat" does not.
TEST(JobFilter, PassesWhatAnEntryAsksFor)
{
    const Attributes status{{"status", "held"}};
    const Attributes two_locked{{"a", {}, {}, true}, {"b", {}, {}, true}};
    const struct {
        Attributes filter;
        Attributes carried;
        bool passes;
    } cases[] = {
        {{}, status, true},
        {{{"status"}}, status, true},
        {{{"size"}}, status, false},
        {{{"status", "held"}}, status, true},
        {{{"status", "done"}}, status, false},
        {{{"status", ""}}, {{"status"}}, false},
        {{{"/status/x"}}, status, true},
        {{{"/statuses"}}, status, true},
        {{{"/stat"}}, status, false},
        {{{"ID", "j"}}, status, true},
        {{{"ID", "other"}, {"status"}}, status, true},
        {{{"status"}, {"ID", "other", {}, true}}, status, false},
        {{{"ID", "other", {}, true}}, {}, true},
        {two_locked, status, true},
        {two_locked, {{"a"}, {"b"}, {"c"}}, false},
    };
    Listener listener;
    for (const auto &[filter, carried, passes] : cases) {
        const AttributeList list(filter);
        // The subscription reads the filter through this during take, so the list has to live
        // until then.
        listener.subscription.filter = list;
        EXPECT_EQ(listener.take({68517, job_data("j", carried)}).has_value(), passes) << filter << carried;
    }

    // One entry without a key, in a filter whose other arrays are null. It matches nothing, and a
    // deletion is filtered like other events unless the body asks for all of them.
    char *keys[] = {nullptr};
    TessaryAttributes bare{};
    bare.keys = keys;
    bare.num_attributes = 1;
    listener.subscription.filter = &bare;
    EXPECT_FALSE(listener.take({68505, job_data("j", status)}));
}

// The filter wants "size" and the pushed job has just a title, so its creation is held back while
// its deletion comes through.
TEST(JobFilter, PassesEveryDeletionToABodyThatAsksForIt)
{
    Stage stage;
    OpenSession jobs(stage.handle, JOBM_openSession, JOBM_closeSession);
    const AttributeList filter({{"size"}});
    JobEvents events;
    zorp10::JobListener listener{[&](TessaryJobEvent &event) { events.add(Seen::of(event)); }, true};
    Ticket ticket;
    ASSERT_EQ(JOBM_getFilteredEvents(jobs, true, true, filter, listener.callback, &listener, ticket), TESSARY_RESULT_OK);
    // One event arrives before anything is pushed. The deletion is thus the second, and a creation
    // that slipped through would have taken its place.
    events.wait_for(1);
    for (const int32 code : {68501, 68505}) stage.server.jobs.push({code, job_data("j", Attributes{{"title", "Menu"}})});
    EXPECT_EQ(events.wait_for(2).back().type, TESSARY_JOBEVENTTYPE_DELETED);
    EXPECT_EQ(events.all().size(), 2u);
}

// The change carries nothing but IDs, so the new job's title has to be read from the server, where
// it is stored under "new".
TEST(JobIdChange, IsToldAsADeletionAndANewJob)
{
    Stage stage;
    const Attributes attributes{{"title", "Menu"}};
    stage.server.jobs.add(attributes, "new");
    Listener listener;
    listener.subscription.server = stage.handle;
    // The last ID that has a value counts: "new" wins over "first", and the final entry without a
    // value is passed over.
    const AttributeList change({{"ID", "first"}, {"ID", "new"}, {"ID"}});
    char old_id[] = "old", new_id[] = "new";
    TessaryJobEvent event{TESSARY_JOBEVENTTYPE_CHANGED, old_id, 0, 0, 0, 2, change, stage.handle};
    EXPECT_EQ(plq4_hack_for_lame_id_change_handling(&listener.subscription, &event), 0);

    // The session owns its protocol string, so the old one is freed and the new one comes from the
    // library's own allocator. Before this swap the handler returns 0 and tells nothing.
    tessary_core_free(std::exchange(tessary_get_tshx(stage.handle)->protocol, tessary_core_strdup("plq4")));
    EXPECT_EQ(plq4_hack_for_lame_id_change_handling(&listener.subscription, &event), 1);
    // Now the event already has the ID that the list names, so there is no change to tell.
    event.JobID = new_id;
    EXPECT_EQ(plq4_hack_for_lame_id_change_handling(&listener.subscription, &event), 0);
    // Covers all three calls, so it also shows that the two which returned 0 sent no events.
    EXPECT_THAT(listener.seen, ElementsAre(Seen{TESSARY_JOBEVENTTYPE_DELETED, "old", {}, 2},
                                           Seen{TESSARY_JOBEVENTTYPE_NEW_JOB, "new", attributes, 2}));
    EXPECT_EQ(stage.left_behind(), "");
}

} // namespace
