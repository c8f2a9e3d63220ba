#include "api/logical_printers/printer_events.h"

#include "api/logical_printers/record.h"
#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "api/shared/subscription.h"

using namespace zorp10;

namespace {

constexpr int32 printer_changed = 68915;

using Subscription = EventRoute<TessaryLpEvent, TessarySessionHandle>;

TessaryResult lp_get_events(Subscription subscription, TessaryNBTicket *ticket)
{
    if (!subscription.handle) return TESSARY_RESULT_INVALID_HANDLE;
    return subscribe(subscription.handle->server_handle, {{printer_changed}}, {}, trpc_callback_LP_getEvents, &subscription,
                     ticket);
}

} // namespace

void trpc_callback_LP_getEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != printer_changed) return;
    const auto type = static_cast<TessaryLpEventType>(event->sub_state);
    if (type < TESSARY_LP_EVENT_TYPE_NEW || type > TESSARY_LP_EVENT_TYPE_DELETED) return;

    const auto &[session, subscriber] = *static_cast<const Subscription *>(subscription);
    const Text name = new_text(Payload(*event).text());
    lp::Record::List record;
    // The public operation, so that the event outlasts a reconnection.
    if (type != TESSARY_LP_EVENT_TYPE_DELETED && failed(LP_getAttributes(session, name.get(), record.out(), nullptr))) return;

    TessaryLpEvent change{
        .event_type = type, .new_record = record.get(), .name = name.get(), .server_handle = session->server_handle};
    subscriber.count_and_deliver(change);
}

TessaryResult trpc_blocking_LP_getEvents(TessarySessionHandle *handle, void (*callback)(TessaryLpEvent *),
                                         TessaryNBTicket *nbticket)
{
    return lp_get_events({handle, {callback, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_LP_getEventsEx(TessarySessionHandle *handle, void (*callback)(TessaryLpEvent *, void *),
                                           void *local_state, TessaryNBTicket *nbticket)
{
    return lp_get_events({handle, {callback, local_state, nbticket}}, nbticket);
}
