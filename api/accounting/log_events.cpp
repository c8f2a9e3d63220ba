// Follows the job log. The server only says where a new entry is, so each one is read before it is delivered.
#include "api/accounting/log_events.h"

#include <cstdio>

#include "api/accounting/log_entries.h"
#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "api/shared/subscription.h"

using namespace zorp10;

namespace {

// The same three codes stand in change_of and in the list follow_log subscribes to. A further kind
// of event needs both places: change_of drops a code it doesn't know, and subscribe isn't asked
// for one that isn't listed.
constexpr int32 entry_added = 68793;
constexpr int32 log_cleared = 68794;
constexpr int32 log_rolled = 68795;

// Goes through the connection as a void pointer, so nothing checks its type on the way back. A
// callback that casts to Plain must be paired with a Plain subscription in follow_log, and
// likewise for Extended.
template <class Event>
struct Subscription {
    TessarySessionHandle *session;
    Subscriber<Event> subscriber;
    Owned<TessaryAttributes> selected{}; // none: entries come whole
};

// What an event says.
struct Change {
    TessaryAccountingEventType type;
    int32 offset = 0;
    std::optional<uint64> index{};
};

std::optional<uint64> index_in(const zorpcore_event &event)
{
    // The buffer starts zeroed and its last byte is left alone, so sscanf finds an end even when
    // the payload is longer. A payload that begins "57 x" gives 57. One that begins with no number
    // gives no index, and read_one then goes by the offset.
    char text[512]{};
    Payload(event).rest().copy(text, sizeof text - 1);
    unsigned long long index = 0;
    if (std::sscanf(text, "%llu", &index) != 1) return std::nullopt;
    return index;
}

std::optional<Change> change_of(const zorpcore_event &event)
{
    switch (event.code) {
    case entry_added: return Change{.type = TESSARY_ACCTEVENTTYPE_NEW_ENTRY, .offset = event.value, .index = index_in(event)};
    case log_cleared: return Change{.type = TESSARY_ACCTEVENTTYPE_JOBLOG_CLEARED};
    case log_rolled: return Change{.type = TESSARY_ACCTEVENTTYPE_JOBLOG_ROLLED, .index = index_in(event)};
    default: return std::nullopt;
    }
}

// By its index where the server has sent one, since the offset moves when older entries go.
TessaryResult read_one(TessarySessionHandle *session, const Change &at, TessaryAttributes *selected, LogEntries &read)
{
    // Selection and index make four cases. Each asks for one entry, but the calls with selected
    // attributes take the position before the outputs, and the portion calls take it after them.
    TessaryAttributes ***const entries = read.out();
    int32 *const count = read.count_out();
    if (selected)
        return at.index ? ACCT_getJobLogWithSelectedAttributesEx(session, *at.index, 1, selected, entries, count, nullptr)
                        : ACCT_getJobLogWithSelectedAttributes(session, at.offset, 1, selected, entries, count, nullptr);
    return at.index ? ACCT_getJobLogPortionEx(session, entries, count, *at.index, 1, nullptr)
                    : ACCT_getJobLogPortion(session, entries, count, at.offset, 1, nullptr);
}

// Empty: it can't be had.
LogEntry new_entry(TessarySessionHandle *session, const Change &at, TessaryAttributes *selected)
{
    LogEntries read;
    // A success with no entry, or with several, counts as a failure too. What isn't taken out
    // stays with the array, which releases it on return.
    if (failed(read_one(session, at, selected, read)) || read.size() != 1) return {};
    return take_entry(read[0]);
}

void set_position(TessaryAccountingEvent &record, const Change &change) { record.record_idx = change.offset; }

void set_position(TessaryExtendedAccountingEvent &record, const Change &change)
{
    // A cleared log gives 0 in both fields, a rolled one offset 0 and the index if it was sent.
    // For a new entry without an index, the offset alone tells the place.
    record.record_offset = change.offset;
    record.record_index = change.index.value_or(0);
}

template <class Event>
void pass_on(const zorpcore_event *event, const Subscription<Event> &to)
{
    const std::optional<Change> change = event ? change_of(*event) : std::nullopt;
    if (!change) return;

    // Declared outside the branch because the record merely borrows the pointer: the entry has to
    // live until the delivery is over. For a cleared or rolled log it stays empty and new_record
    // is NULL.
    LogEntry entry;
    if (change->type == TESSARY_ACCTEVENTTYPE_NEW_ENTRY) {
        entry = new_entry(to.session, *change, to.selected.get());
        // A new entry that can't be read isn't reported at all, so a subscriber never gets that
        // event type with a NULL record.
        if (!entry) return;
    }

    Event record{};
    record.event_type = change->type;
    record.new_record = entry.get();
    record.server_handle = to.session->server_handle;
    set_position(record, *change);
    to.subscriber.count_and_deliver(record);
}

template <class Event>
TessaryResult follow_log(Subscription<Event> subscription, zorpcore_event_callback callback, TessaryNBTicket *ticket)
{
    // The subscription is this function's own parameter. Its address, and that of the count inside
    // it, are good only until this function returns.
    return subscribe(subscription.session->server_handle,
                     {{entry_added, log_cleared, log_rolled}, Interests::Withdrawal::as_given},
                     {.reported_on = &subscription.subscriber.count()}, callback, &subscription, ticket);
}

using Plain = Subscription<TessaryAccountingEvent>;
using Extended = Subscription<TessaryExtendedAccountingEvent>;

} // namespace

void trpc_callback_ACCT_getEvents(zorpcore_event *event, void *subscription)
{
    pass_on(event, *static_cast<const Plain *>(subscription));
}

void trpc_callback_ACCT_getEventsWithSelectedAttributes(zorpcore_event *event, void *subscription)
{
    pass_on(event, *static_cast<const Extended *>(subscription));
}

TessaryResult trpc_blocking_ACCT_getEvents(TessarySessionHandle *handle, void (*callback)(TessaryAccountingEvent *),
                                           TessaryNBTicket *nbticket)
{
    return follow_log(Plain{handle, {callback, nbticket}}, trpc_callback_ACCT_getEvents, nbticket);
}

TessaryResult trpc_blocking_ACCT_getEventsEx(TessarySessionHandle *handle, void (*callback)(TessaryAccountingEvent *, void *),
                                             void *local_state, TessaryNBTicket *nbticket)
{
    return follow_log(Plain{handle, {callback, local_state, nbticket}}, trpc_callback_ACCT_getEvents, nbticket);
}

TessaryResult trpc_blocking_ACCT_getEventsWithSelectedAttributes(TessarySessionHandle *handle,
                                                                 void (*callback)(TessaryExtendedAccountingEvent *, void *),
                                                                 void *local_state, TessaryAttributes *attrs,
                                                                 TessaryNBTicket *nbticket)
{
    // The subscription owns a copy of the attributes, since they are needed again for each new
    // entry, long after the caller's list was passed in.
    return follow_log(Extended{handle, {callback, local_state, nbticket}, copy_of(attrs)},
                      trpc_callback_ACCT_getEventsWithSelectedAttributes, nbticket);
}
