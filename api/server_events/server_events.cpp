// The subscriptions to what happens to a server itself, and to its status messages.
#include "api/server_events/server_events.h"

#include <cstring>

#include "api/shared/owned.h"
#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "api/shared/subscription.h"

using namespace zorp10;

namespace {

enum EventClass : int32 {
    information_changed = 68508,
    rip_changed = 68760,
    resynchronise = 68897,
    safe_erase = 68914,
    sleep_phase = 76000,
    status_message = 77000
};

constexpr int32 rip_went_away = -1;
constexpr int32 rip_came_online = 1;
constexpr auto unknown_phase = static_cast<TessaryServerEventID>(-1);

struct ServerSubscription {
    TessaryServerHandle *server;
    Subscriber<TessaryServerEvent> subscriber;
    Owned<TessaryServerInfo> last_info{}; // only the event thread uses it
};

using StatusSubscription = EventRoute<TessaryServerStatusInfoEvent>;

using AnyCallback = void (*)();

template <class Event>
Subscriber<Event> subscriber_of(AnyCallback callback, void *state, bool takes_state, TessaryNBTicket *ticket)
{
    if (takes_state) return {reinterpret_cast<void (*)(Event *, void *)>(callback), state, ticket};
    return {reinterpret_cast<void (*)(Event *)>(callback), ticket};
}

TessaryResult follow(TessaryServerHandle *server, std::vector<int32> classes, zorpcore_event_callback callback,
                     void *subscription, TessaryNBTicket *ticket, const char *failed_wait)
{
    if (!server) return TESSARY_RESULT_INVALID_HANDLE;
    const EventInterest interest(server, {std::move(classes), Interests::Withdrawal::as_given}, callback, subscription, ticket);
    if (!wait_for_cancel(ticket, {})) tessary_trace1(server_trace_source, __LINE__, "%s", failed_wait);
    return TESSARY_RESULT_OK;
}

// NULL: the message has no bytes.
Text text_in(const zorpcore_event &message)
{
    Payload payload(message);
    return payload.at_end() ? Text() : new_text(payload.text());
}

void deliver(const ServerSubscription &subscription, TessaryServerEventID id, TessaryServerInfo *info = nullptr,
             TessaryRipInfo *rip = nullptr)
{
    TessaryServerEvent event{id, info, rip, subscription.server};
    subscription.subscriber.count_and_deliver_even_late(event);
}

void tell_information(ServerSubscription &subscription)
{
    Owned<TessaryServerInfo> info;
    if (failed(SERVER_getInfo(subscription.server, info.out(), nullptr)) || !info) return;
    if (!is_dup_event(&subscription, info.get())) deliver(subscription, TESSARY_EVENT_SERVER_INFO_CHANGE, info.get());
}

void tell_rip_online(const ServerSubscription &subscription, int32 index)
{
    Owned<TessaryRipInfo> rip;
    if (failed(SERVER_getRipInfo(subscription.server, index, rip.out(), nullptr)) || !rip) return;
    deliver(subscription, TESSARY_EVENT_RIP_ONLINE, nullptr, rip.get());
}

// The server can't be asked about it any more.
void tell_rip_gone(const ServerSubscription &subscription, const zorpcore_event &message)
{
    const auto rip = new_record<TessaryRipInfo>();
    *rip = {message.index, TESSARY_RIP_STATE_DISCONNECTED, text_in(message).release(), -1, nullptr};
    deliver(subscription, TESSARY_EVENT_RIP_DISCONNECTED, nullptr, rip.get());
}

TessaryServerEventID safe_erase_event(int32 phase)
{
    switch (phase) {
    case 1: return TESSARY_EVENT_SERVER_SAFE_ERASE_OCURRED;
    case 2: return TESSARY_EVENT_SERVER_SAFE_ERASE_FINISHED;
    default: return unknown_phase;
    }
}

TessaryServerEventID sleep_event(int32 phase)
{
    switch (phase) {
    case 0: return TESSARY_EVENT_SERVER_ABOUT_SLEEP;
    case 1: return TESSARY_EVENT_SERVER_SLEEP_MODE;
    case 2: return TESSARY_EVENT_SERVER_WAKE_UP_MODE;
    default: tessary_trace1(server_trace_source, __LINE__, "Unknown server status event\n"); return unknown_phase;
    }
}

bool equal_but_for_times(const TessaryServerInfo &one, const TessaryServerInfo &other)
{
    using Info = TessaryServerInfo;
    for (const auto text : {&Info::name, &Info::version, &Info::serial_number, &Info::locale, &Info::timezone})
        if (m_strcmp(one.*text, other.*text) != 0) return false;
    for (const auto size : {&Info::disk_available, &Info::disk_total, &Info::memory_available, &Info::memory_total})
        if (one.*size != other.*size) return false;
    return true;
}

} // namespace

int32 m_strcmp(const char *left, const char *right)
{
    if (left && right) return std::strcmp(left, right);
    return !left - !right;
}

int32 is_dup_event(void *subscription, TessaryServerInfo *info)
{
    Owned<TessaryServerInfo> &last = static_cast<ServerSubscription *>(subscription)->last_info;
    if (equal_but_for_times(last ? *last : TessaryServerInfo{}, *info)) return 1;
    SERVER_duplicateTessaryServerInfo(last.out(), info); // without memory for it, a repeat gets through
    return 0;
}

void trpc_callback_SERVER_getEvents(zorpcore_event *message, void *subscription)
{
    auto &to = *static_cast<ServerSubscription *>(subscription);
    switch (message->code) {
    case information_changed: return tell_information(to);
    case resynchronise: return deliver(to, TESSARY_EVENT_CON_BUFFER_OVERFLOW_NEED_RESYNC_EVENT);
    case safe_erase: return deliver(to, safe_erase_event(message->sub_state));
    case sleep_phase: return deliver(to, sleep_event(message->value));
    case rip_changed:
        if (message->value == rip_went_away) tell_rip_gone(to, *message);
        if (message->value == rip_came_online) tell_rip_online(to, message->index);
    }
}

void trpc_callback_SERVER_getStatusEvents(zorpcore_event *message, void *subscription)
{
    if (message->code != status_message)
        return tessary_trace1(server_trace_source, __LINE__, "Unknown server status event %d\n", message->code);
    if (!message->data) return;
    const auto &to = *static_cast<const StatusSubscription *>(subscription);
    const Text text = text_in(*message);
    TessaryServerStatusInfoEvent event{.priority = static_cast<TessaryServerEventPriority>(message->index),
                                       .event_id = TESSARY_EVENT_SERVER_STATUS_EVENT,
                                       .status_event_id = static_cast<TessaryServerEventID>(message->value),
                                       .message = text.get(),
                                       .server_handle = to.handle};
    to.subscriber.count_and_deliver_even_late(event);
}

TessaryResult server_get_events(TessaryServerHandle *server, void (*callback)(), void *local_state, int32 is_ex,
                                TessaryNBTicket *ticket)
{
    ServerSubscription subscription{server, subscriber_of<TessaryServerEvent>(callback, local_state, is_ex, ticket)};
    return follow(server, {rip_changed, information_changed, sleep_phase, safe_erase, resynchronise},
                  trpc_callback_SERVER_getEvents, &subscription, ticket,
                  "trpc_blocking_SERVER_getEvents: nb_block_until_canceled failed\n");
}

TessaryResult server_get_status_events(TessaryServerHandle *server, void (*callback)(), void *local_state, int32 is_ex,
                                       TessaryNBTicket *ticket)
{
    StatusSubscription subscription{server, subscriber_of<TessaryServerStatusInfoEvent>(callback, local_state, is_ex, ticket)};
    return follow(server, {status_message}, trpc_callback_SERVER_getStatusEvents, &subscription, ticket,
                  "trpc_blocking_SERVER_getStatusEvents: nb_blocking_until_canceled failed\n");
}

TessaryResult trpc_blocking_SERVER_getEvents(TessaryServerHandle *server_handle, void (*callback)(TessaryServerEvent *),
                                             TessaryNBTicket *nbticket)
{
    return server_get_events(server_handle, reinterpret_cast<AnyCallback>(callback), nullptr, 0, nbticket);
}

TessaryResult trpc_blocking_SERVER_getEventsEx(TessaryServerHandle *server_handle, void (*callback)(TessaryServerEvent *, void *),
                                               void *local_state, TessaryNBTicket *nbticket)
{
    return server_get_events(server_handle, reinterpret_cast<AnyCallback>(callback), local_state, 1, nbticket);
}

TessaryResult trpc_blocking_SERVER_getStatusEvents(TessaryServerHandle *server_handle,
                                                   void (*callback)(TessaryServerStatusInfoEvent *), TessaryNBTicket *nbticket)
{
    return server_get_status_events(server_handle, reinterpret_cast<AnyCallback>(callback), nullptr, 0, nbticket);
}

TessaryResult trpc_blocking_SERVER_getStatusEventsEx(TessaryServerHandle *server_handle,
                                                     void (*callback)(TessaryServerStatusInfoEvent *, void *), void *local_state,
                                                     TessaryNBTicket *nbticket)
{
    return server_get_status_events(server_handle, reinterpret_cast<AnyCallback>(callback), local_state, 1, nbticket);
}
