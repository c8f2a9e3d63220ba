#include "api/files/drive_events.h"

#include <string>

#include "api/shared/payload.h"
#include "api/shared/subscription.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr int32 drive_changed = 69000;

using DriveSubscriber = Subscriber<TessaryFTDriveEvent>;

} // namespace

void trpc_callback_FT_getDriveEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != drive_changed || !event->data) return;
    std::string name(Payload(*event).text());
    TessaryFTDriveEvent change{event->data_length > 0 ? name.data() : nullptr, event->value};
    static_cast<const DriveSubscriber *>(subscription)->deliver(change);
}

TessaryResult trpc_blocking_FT_getDriveEvents(TessarySessionHandle *handle, void (*callback)(TessaryFTDriveEvent *, void *),
                                              void *local_state, TessaryNBTicket *nbticket)
{
    DriveSubscriber subscriber(callback, local_state, nbticket);
    return subscribe(handle->server_handle, {{drive_changed}}, {}, trpc_callback_FT_getDriveEvents, &subscriber, nbticket);
}
