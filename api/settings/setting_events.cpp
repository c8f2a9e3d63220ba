#include "api/settings/setting_events.h"

#include <string>

#include "api/shared/payload.h"
#include "api/shared/subscription.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr int32 attribute_changed = 68757;
constexpr int32 scope_changed = 68758;

char *unless_empty(std::string &text) { return text.empty() ? nullptr : text.data(); }

TessaryResult follow_attributes(EventRoute<TessaryAttrEvent> subscription, TessaryNBTicket *ticket)
{
    return subscribe(subscription.handle, {{attribute_changed}},
                     {.reported_on = &subscription.subscriber.count(),
                      .failed_wait = "trpc_blocking_ATTR_getEvents: nb_block_until_canceled failed\n"},
                     trpc_callback_ATTR_getEvents, &subscription, ticket);
}

} // namespace

void trpc_callback_ATTR_getEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != attribute_changed) return;
    const auto &[handle, subscriber] = *static_cast<const EventRoute<TessaryAttrEvent> *>(subscription);
    Payload payload(*event);
    std::string key(payload.text());
    std::string new_value(payload.text()); // the other way round than in a scope change
    std::string old_value(payload.text());
    TessaryAttrEvent change{.device_index = event->value,
                            .key = key.data(),
                            .old_value = old_value.data(),
                            .new_value = new_value.data(),
                            .server_handle = handle};
    subscriber.count_and_deliver(change);
}

void trpc_callback_ATTR_getScopeEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != scope_changed) return;
    const auto &[handle, subscriber] = *static_cast<const EventRoute<TessaryScopeEvent> *>(subscription);
    Payload payload(*event);
    std::string key(payload.text());
    std::string scope(payload.text());
    std::string old_value(payload.text());
    std::string new_value(payload.text());
    TessaryScopeEvent change{.device_index = event->value,
                             .server_handle = handle,
                             .type = TessaryScopeEventType{event->index},
                             .key = unless_empty(key),
                             .scope = unless_empty(scope),
                             .old_value = unless_empty(old_value),
                             .new_value = unless_empty(new_value)};
    subscriber.count_and_deliver(change);
}

TessaryResult trpc_blocking_ATTR_getEvents(TessaryServerHandle *server_handle, void (*callback)(TessaryAttrEvent *),
                                           TessaryNBTicket *nbticket)
{
    return follow_attributes({server_handle, {callback, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_ATTR_getEventsEx(TessaryServerHandle *server_handle, void (*callback)(TessaryAttrEvent *, void *),
                                             void *local_state, TessaryNBTicket *nbticket)
{
    return follow_attributes({server_handle, {callback, local_state, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_ATTR_getScopeEvents(TessaryServerHandle *server_handle, void (*callback)(TessaryScopeEvent *, void *),
                                                void *local_state, TessaryNBTicket *nbticket)
{
    EventRoute<TessaryScopeEvent> subscription{server_handle, {callback, local_state, nbticket}};
    return subscribe(server_handle, {{scope_changed}},
                     {.reported_on = &subscription.subscriber.count(),
                      .failed_wait = "trpc_blocking_ATTR_getScopeEvents: nb_block_until_canceled failed\n"},
                     trpc_callback_ATTR_getScopeEvents, &subscription, nbticket);
}
