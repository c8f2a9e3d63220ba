#include "api/directory/directory_events.h"

#include "api/shared/attributes.h"
#include "api/shared/payload.h"
#include "api/shared/subscription.h"

using namespace zorp10;

namespace {

constexpr int32 directory_changed = 68916;

using Subscription = EventRoute<TessaryAuthEvent, TessarySessionHandle>;

// What an event's record points to.
struct Contents {
    Text name;
    Owned<TessaryAttributes, freeTessaryAttributes> list;
};

// A change is news also when its entry can't be read: it may be gone again by now.
Contents fetch_entry(TessarySessionHandle *session, std::string_view name, TessaryAuthType type)
{
    Contents entry{new_text(name), nullptr};
    AUTH_getAttributes(session, entry.name.get(), type, entry.list.out(), nullptr);
    return entry;
}

// Keys and values in turn. The first value names the entry, and the other pairs describe the item, last one first. It is all of
// them or none: with a pair missing, the event could speak of another entry.
Contents unpack_item(Payload payload)
try {
    std::vector<std::pair<std::string_view, std::string_view>> pairs;
    while (const auto key = payload.whole_text())
        if (const auto value = payload.whole_text()) pairs.emplace_back(*key, *value);
    if (pairs.empty()) return {};

    Text name = new_text(pairs.front().second);
    ListBuilder item;
    for (; pairs.size() > 1; pairs.pop_back()) item.add(new_text(pairs.back().first), new_text(pairs.back().second));
    return {std::move(name), item.finish({.locked = true, .nested = false})};
} catch (const std::bad_alloc &) {
    return {};
}

// Nothing for an unknown kind of change.
std::optional<Contents> contents_of(const zorpcore_event &event, TessarySessionHandle *session)
{
    Payload payload(event);
    switch (event.sub_state) {
    case TESSARY_AUTH_EVENT_TYPE_NEW:
    case TESSARY_AUTH_EVENT_TYPE_CHANGED: return fetch_entry(session, payload.text(), static_cast<TessaryAuthType>(event.value));
    case TESSARY_AUTH_EVENT_TYPE_DELETED: return Contents{new_text(payload.text()), nullptr};
    case TESSARY_AUTH_EVENT_TYPE_ITEM_ADDED:
    case TESSARY_AUTH_EVENT_TYPE_ITEM_REMOVED: return unpack_item(payload);
    default: return std::nullopt;
    }
}

TessaryResult follow(Subscription subscription, TessaryNBTicket *ticket)
{
    return subscribe(subscription.handle->server_handle, {{directory_changed}}, {}, trpc_callback_AUTH_getEvents, &subscription,
                     ticket);
}

} // namespace

void trpc_callback_AUTH_getEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != directory_changed) return;
    const auto &[session, subscriber] = *static_cast<const Subscription *>(subscription);
    const std::optional<Contents> contents = contents_of(*event, session);
    if (!contents) return;
    TessaryAuthEvent change{.event_type = static_cast<TessaryAuthEventType>(event->sub_state),
                            .auth_type = static_cast<TessaryAuthType>(event->value),
                            .new_record = contents->list.get(),
                            .name = contents->name.get(),
                            .server_handle = session->server_handle};
    subscriber.count_and_deliver(change);
}

TessaryResult trpc_blocking_AUTH_getEvents(TessarySessionHandle *handle, void (*callback)(TessaryAuthEvent *),
                                           TessaryNBTicket *nbticket)
{
    return follow({handle, {callback, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_AUTH_getEventsEx(TessarySessionHandle *handle, void (*callback)(TessaryAuthEvent *, void *),
                                             void *local_state, TessaryNBTicket *nbticket)
{
    return follow({handle, {callback, local_state, nbticket}}, nbticket);
}
