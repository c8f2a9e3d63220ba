#include "api/printing/backchannel.h"

#include <string>

#include "api/jobs/single_job.h"
#include "api/shared/owned.h"
#include "api/shared/payload.h"
#include "api/shared/subscription.h"

using namespace zorp10;

namespace {

constexpr int32 backchannel_data = 68826;

using Subscription = EventRoute<TessaryBackchannelEvent>;

} // namespace

void trpc_callback_DL_readResultBuffer(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != backchannel_data) return;
    Payload payload(*event);
    if (payload.at_end()) return;
    std::string job_id(payload.text());
    if (job_id.size() >= job_id_size) return; // callbacks rely on that length, and a part of it might name another job

    const auto &[server, subscriber] = *static_cast<const Subscription *>(subscription);
    const Text data = payload.at_end() ? Text() : new_text(payload.rest());
    TessaryBackchannelEvent message{job_id.data(), data.get(), static_cast<int32>(payload.rest().size()), server};
    subscriber.deliver(message);
}

TessaryResult trpc_blocking_DL_readBackchannelEvents(TessaryServerHandle *server_handle, const char *,
                                                     void (*callback)(TessaryBackchannelEvent *, void *), void *local_state,
                                                     TessaryNBTicket *nbticket)
{
    Subscription subscription{server_handle, {callback, local_state, nbticket}};
    return subscribe(server_handle, {{backchannel_data}}, {.reported_on = &subscription.subscriber.count()},
                     trpc_callback_DL_readResultBuffer, &subscription, nbticket);
}
