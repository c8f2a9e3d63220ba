// Following the job log.
#include "accounting_stage.h"
#include "comes_true.h"
#include "protocol.h"

using namespace printserver;
using testing::ElementsAre;

namespace {

constexpr auto added = TESSARY_ACCTEVENTTYPE_NEW_ENTRY;
constexpr auto cleared = TESSARY_ACCTEVENTTYPE_JOBLOG_CLEARED;
constexpr auto rolled = TESSARY_ACCTEVENTTYPE_JOBLOG_ROLLED;

// An event's type, entry, offset and index.
using Heard = std::tuple<TessaryAccountingEventType, std::optional<Attributes>, int32, uint64>;

struct PlainEvents : Collector<TessaryAccountingEvent, Heard> {
    PlainEvents() : Collector([](auto &it) { return Heard{it.event_type, attributes_of(it.new_record), it.record_idx, 0}; }) {}
};

struct ExtendedEvents : Collector<TessaryExtendedAccountingEvent, Heard> {
    ExtendedEvents()
        : Collector([](auto &it) {
              return Heard{it.event_type, attributes_of(it.new_record), it.record_offset, it.record_index};
          })
    {
    }
};

Attributes entry(const char *job) { return {{"ID", job}, {"title", "Menu"}}; }

int32 count_of(Ticket &ticket)
{
    int32 count = 0;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    return count;
}

bool counts_to(Ticket &ticket, int32 count)
{
    return comes_true([&] { return count_of(ticket) >= count; }) && count_of(ticket) == count;
}

bool listens(Ticket &ticket) { return counts_to(ticket, 1); }

class LogEvents : public AccountingTest {
protected:
    using AccountingTest::AccountingTest;

    void follow(TessaryAttributes *selected = nullptr)
    {
        ASSERT_EQ(ACCT_getEventsWithSelectedAttributes(session, events.take, &events, selected, ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(listens(ticket));
    }

    ExtendedEvents events;
    Ticket ticket;
};

class LogEventsOverAnyConnection : public testing::WithParamInterface<ConnectionOptions>, public LogEvents {
protected:
    LogEventsOverAnyConnection() : LogEvents(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, LogEventsOverAnyConnection,
                         testing::Values(ConnectionOptions{}, ConnectionOptions{.encrypted = true, .copied_inputs = true}));

TEST_P(LogEventsOverAnyConnection, ReachSubscribersOfAllKinds)
{
    log.add(entry("1"));
    PlainEvents stateless, with_state;
    ExtendedEvents reduced;
    static PlainEvents *of_stateless;
    of_stateless = &stateless;
    Ticket others[4];
    ACCT_getEvents(
        session, [](TessaryAccountingEvent *event) { PlainEvents::take(event, of_stateless); }, others[0]);
    ACCT_getEventsEx(session, with_state.take, &with_state, others[1]);
    ACCT_getEvents(session, nullptr, others[2]);
    {
        const AttributeList ids({{"ID"}}); // needed no longer than this
        ACCT_getEventsWithSelectedAttributes(session, reduced.take, &reduced, ids, others[3]);
        ASSERT_TRUE(std::ranges::all_of(others, listens));
    }
    follow();

    log.add(entry("2"));
    log.send_indexes(false);
    log.add(entry("3"));
    log.send_indexes(true);
    for (Ticket &other : others) ASSERT_TRUE(counts_to(other, 3));
    ASSERT_TRUE(counts_to(ticket, 3)); // all have read their entries before these go
    ACCT_setLimit(session, 1, nullptr);
    ACCT_applyLimit(session, nullptr);
    ACCT_clearJobLog(session, nullptr);

    const std::vector<Heard> plain{{added, entry("2"), 1, 0}, {added, entry("3"), 2, 0}, {rolled, {}, 0, 0}, {cleared, {}, 0, 0}};
    EXPECT_EQ(stateless.wait_for(4), plain);
    EXPECT_EQ(with_state.wait_for(4), plain);
    EXPECT_THAT(events.wait_for(4), ElementsAre(Heard{added, entry("2"), 1, 2}, Heard{added, entry("3"), 2, 0},
                                                Heard{rolled, {}, 0, 3}, Heard{cleared, {}, 0, 0}));
    EXPECT_THAT(reduced.wait_for(4),
                ElementsAre(Heard{added, Attributes{{"ID", "2"}}, 1, 2}, Heard{added, Attributes{{"ID", "3"}}, 2, 0},
                            Heard{rolled, {}, 0, 3}, Heard{cleared, {}, 0, 0}));
    for (Ticket &other : others) {
        EXPECT_TRUE(counts_to(other, 5));
        EXPECT_EQ(other.cancel(), TESSARY_RESULT_CANCELED);
    }
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    session.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(LogEvents, AreReadByIndexOnlyWhenThePayloadHoldsANumber)
{
    const Answer any_entry = reply_of(TESSARY_RESULT_OK, 1, {entry("1").to_value()});
    server.bend("ACCT_getJobLogPortion", {.answer = any_entry});
    server.bend("ACCT_getJobLogPortionEx", {.answer = any_entry});
    follow();

    const std::pair<std::string, std::optional<uint64>> cases[] = {
        {"123", 123},
        {"0", 0},
        {" +12abc", 12},
        {"18446744073709551614", 18446744073709551614U},
        {std::string(509, ' ') + "12345", 12},
        {std::string(511, ' ') + "1", std::nullopt},
        {"abc", std::nullopt},
        {"", std::nullopt},
    };
    std::size_t sent = 0;
    for (const auto &[payload, index] : cases) {
        SCOPED_TRACE(payload);
        server.forget();
        server.push(JobLog::entry_added, 0, -7, 0, &payload);
        const std::vector<Heard> heard = events.wait_for(++sent);
        ASSERT_EQ(heard.size(), sent);
        EXPECT_EQ(heard.back(), (Heard{added, entry("1"), -7, index.value_or(0)}));

        const std::vector<Received> reads = server.log();
        ASSERT_EQ(reads.size(), 1U);
        EXPECT_EQ(reads[0].name, index ? "ACCT_getJobLogPortionEx" : "ACCT_getJobLogPortion");
        EXPECT_EQ(reads[0].arguments[0].number, 1);
        EXPECT_EQ(reads[0].arguments[1].number, index ? static_cast<int64>(*index) : -7);
    }
}

TEST_F(LogEvents, CountOnlyOnceAllInterestsStand)
{
    const std::string interest(zorpcore::protocol::interest_call);
    server.bend(interest, {.hold = true, .after = 1});
    ASSERT_EQ(ACCT_getEventsWithSelectedAttributes(session, events.take, &events, nullptr, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for_interest(JobLog::entry_added));
    log.add(entry("1"));
    log.add(entry("2"));
    EXPECT_THAT(events.wait_for(2), ElementsAre(Heard{added, entry("1"), 0, 1}, Heard{added, entry("2"), 1, 2}));
    EXPECT_EQ(count_of(ticket), 0);

    server.release(interest);
    EXPECT_TRUE(counts_to(ticket, 3));
}

TEST_F(LogEvents, TakeAnEmptyListForASelection)
{
    follow(AttributeList(Attributes{}));
    log.add(entry("1"));
    EXPECT_THAT(events.wait_for(1), ElementsAre(Heard{added, Attributes{}, 0, 1}));
}

TEST_F(LogEvents, AreDroppedUncountedWithoutTheirOneEntry)
{
    follow();
    const Value one = entry("1").to_value();
    int reads = 0;
    for (const Answer &answer :
         {reply_of(TESSARY_RESULT_BUSY, 1, {one}), reply_of(TESSARY_RESULT_OK, 2, {one, one}), reply_of(TESSARY_RESULT_OK, 0, {}),
          reply_of(TESSARY_RESULT_OK, 1, {Value::none()}), Answer::with(to_values(0, 1, std::nullopt)), Answer::only(0)}) {
        server.bend("ACCT_getJobLogPortionEx", {.answer = answer});
        log.add(entry("1"));
        server.push(JobLog::log_rolled, 0, 5, 0); // comes after it in any case
        ++reads;
        EXPECT_EQ(events.wait_for(reads), std::vector(reads, Heard{rolled, {}, 0, 0}));
        EXPECT_EQ(count_of(ticket), 1 + reads);
    }
}

TEST_F(LogEvents, OutliveTheSubscriptionAsCopies)
{
    Collector<TessaryAccountingEvent, TessaryAccountingEvent *> copies{[this](TessaryAccountingEvent &event) {
        EXPECT_EQ(event.server_handle, handle);
        TessaryAccountingEvent *copy = nullptr;
        ACCT_duplicateTessaryAccountingEvent(event.server_handle, &copy, &event);
        return copy;
    }};
    ACCT_getEventsEx(session, copies.take, &copies, ticket);
    ASSERT_TRUE(listens(ticket));
    log.add(entry("1"));
    const auto kept = copies.wait_for(1);
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    ASSERT_EQ(kept.size(), 1U);
    EXPECT_EQ(attributes_of(kept[0]->new_record), entry("1"));
    ACCT_freeTessaryAccountingEvent(nullptr, kept[0]);
}

TEST_F(LogEvents, AreRefusedWithoutATicket)
{
    EXPECT_EQ(ACCT_getEvents(session, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(ACCT_getEventsEx(session, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(ACCT_getEventsWithSelectedAttributes(session, events.take, &events, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
}

class LogEventsOverALastingConnection : public LogEvents {
protected:
    LogEventsOverALastingConnection() : LogEvents({.automatic = true, .timeout = 0}) {}
};

TEST_F(LogEventsOverALastingConnection, EndThoughTheServerGoesInTheMiddleOfARead)
{
    follow();
    server.bend("ACCT_getJobLogPortionEx", {.silent = true});
    log.add(entry("1"));
    ASSERT_TRUE(server.wait_for("ACCT_getJobLogPortionEx"));
    server.stop();
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(events.all(), testing::IsEmpty());
    server.start(); // closing the session would wait for it for ever
}

} // namespace
