#include "api/job_actions/lock_events.h"

#include <string>

#include "api/shared/payload.h"
#include "api/shared/subscription.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr int32 lock_flag_changed = 69040;
constexpr int32 system_lock_touched = 69070;

} // namespace

void trpc_callback_JOBM_getGlobalLockEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != lock_flag_changed) return;
    const std::string_view text = Payload(*event).text();
    const std::size_t slash = text.find('/');
    if (slash == text.npos) return;

    const auto &[server, subscriber] = *static_cast<const EventRoute<TessaryLockFlagEvent> *>(subscription);
    std::string name(text.substr(0, slash));
    std::string context(text.substr(slash + 1));
    TessaryLockFlagEvent change{name.data(), context.data(), event->value != 0, server};
    subscriber.deliver(change);
}

void trpc_callback_JOBM_getSystemLockEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != system_lock_touched || !event->data) return;
    const auto &[server, subscriber] = *static_cast<const EventRoute<TessarySystemLockEvent> *>(subscription);
    Payload payload(*event);
    std::string action(payload.text());
    std::string application(payload.text());
    TessarySystemLockEvent news{.appname = application.data(),
                                .action = action.data(),
                                .client_uid = event->index,
                                .event_type = static_cast<TessarySystemLockEventType>(event->value),
                                .server_handle = server};
    subscriber.count_and_deliver(news);
}

TessaryResult trpc_blocking_JOBM_getGlobalLockEvents(TessarySessionHandle *session,
                                                     void (*callback)(TessaryLockFlagEvent *, void *), void *local_state,
                                                     TessaryNBTicket *nbticket)
{
    EventRoute<TessaryLockFlagEvent> flags{session->server_handle, {callback, local_state, nbticket}};
    return subscribe(flags.handle, {{lock_flag_changed}}, {}, trpc_callback_JOBM_getGlobalLockEvents, &flags, nbticket);
}

TessaryResult trpc_blocking_JOBM_getSystemLockEvents(TessarySessionHandle *session,
                                                     void (*callback)(TessarySystemLockEvent *, void *), void *local_state,
                                                     TessaryNBTicket *nbticket)
{
    EventRoute<TessarySystemLockEvent> lock{session->server_handle, {callback, local_state, nbticket}};
    return subscribe(lock.handle, {{system_lock_touched}}, {}, trpc_callback_JOBM_getSystemLockEvents, &lock, nbticket);
}
