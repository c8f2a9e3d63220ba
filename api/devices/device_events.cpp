// Following the events of a server's devices, and posting one.
#include "api/devices/device_hooks.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "api/shared/subscription.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr int32 device_event = 68504;

struct Subscription {
    TessaryServerHandle *handle;
    Subscriber<TessaryDeviceEvent> subscriber;
    bool translates = true;
};

TessaryResult dev_get_events(Subscription subscription, TessaryNBTicket *ticket)
{
    return subscribe(subscription.handle, {{device_event}},
                     {.failed_wait = "trpc_blocking_DEV_getEvents: nb_block_until_canceled failed\n"},
                     trpc_callback_DEV_getEvents, &subscription, ticket);
}

} // namespace

void trpc_callback_DEV_getEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != device_event) return;
    const auto &[handle, subscriber, translates] = *static_cast<const Subscription *>(subscription);

    Owned<TessaryDeviceInfo> info;
    if (failed(DEV_getInfo(handle, event->index, info.out(), nullptr)) || !info) return;

    // Without memory for its text the event is still worth telling.
    const Text message(tessary_core_strdup(static_cast<const char *>(event->data)));
    if (translates) translate_for_client(message.get());
    TessaryDeviceEvent delivered{static_cast<TessaryDeviceEventID>(event->value), message.get(), info.get(), handle};
    subscriber.count_and_deliver(delivered);
}

TessaryResult trpc_blocking_DEV_getEvents(TessaryServerHandle *server_handle, void (*callback)(TessaryDeviceEvent *),
                                          TessaryNBTicket *nbticket)
{
    return dev_get_events({server_handle, {callback, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_DEV_getEventsEx(TessaryServerHandle *server_handle, void (*callback)(TessaryDeviceEvent *, void *),
                                            void *local_state, TessaryNBTicket *nbticket)
{
    return dev_get_events({server_handle, {callback, local_state, nbticket}}, nbticket);
}

TessaryResult trpc_blocking_DEV_getEvents2(TessaryServerHandle *server_handle, void (*callback)(TessaryDeviceEvent *, void *),
                                           void *local_state, int32 want_ansi_translation, TessaryNBTicket *nbticket)
{
    return dev_get_events({server_handle, {callback, local_state, nbticket}, want_ansi_translation != 0}, nbticket);
}

TessaryResult trpc_blocking_DEV_setEvent(TessaryServerHandle *server_handle, TessaryDeviceEventID eventID,
                                         TessaryDeviceEventOperation eventOperation, const char *eventMessage, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (eventOperation != TESSARY_DEVICE_EVENT_OP_EVENT_OCCURRED && eventOperation != TESSARY_DEVICE_EVENT_OP_EVENT_CANCELED)
        return TESSARY_RESULT_BAD_PARAM;

    const Text message = is_blank(eventMessage) ? Text() : new_text(eventMessage);
    zorpcore_report report{};
    report.code = device_event;
    report.sub_state = eventOperation;
    report.value = eventID;
    report.data = message.get();
    report.data_length = message ? static_cast<int32>(std::strlen(message.get()) + 1) : 0;

    const int32 channel = tessary_lookup_con_handle(server_handle);
    if (channel < 0) return TESSARY_RESULT_GENERAL_FAILURE;
    forbid_repetition(); // a report that fails may have arrived
    const int32 answer = trpc_blocking_CON_report_event(server_handle, channel, &report, 0);
    return tessary_client_trpc_map_return_codes(answer, server_handle, "DEV_setEvent");
}
