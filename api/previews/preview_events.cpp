#include "api/previews/preview_events.h"

#include <array>

#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "layers.h"

using namespace zorp10;
using namespace zorp10::previews;

// The image, a NUL, and the job's ID. The image may hold NULs of its own, so it is the last one that parts them.
void trpc_callback_thumbevent_JOBM_getPreviewEvents(zorpcore_event *event, void *route)
{
    if (!event || event->code != thumbnail_made) return;
    const std::string_view bytes = Payload(*event).rest();
    const std::size_t image_size = bytes.rfind('\0');
    if (image_size == bytes.npos) return;
    const std::string_view id = bytes.substr(image_size + 1);
    std::array<char, 128> job_id{};
    if (id.size() >= job_id.size()) return; // cut, it would name another job
    id.copy(job_id.data(), id.size());

    const auto &to = *static_cast<const EventRoute<TessaryPreviewEvent> *>(route);
    TessaryPreviewEvent thumbnail{job_id.data(), event->value, static_cast<char *>(event->data), static_cast<int32>(image_size),
                                  to.handle};
    to.subscriber.deliver(thumbnail);
}

// The data are the job's ID. Should the server not end it, the NUL does that the core puts behind them.
void trpc_callback_JOBM_getInvisibleRipEvents(zorpcore_event *event, void *route)
{
    if (!event || event->code != invisible_rip_ended) return;
    const auto &to = *static_cast<const EventRoute<TessaryInvisibleRipEvent> *>(route);
    TessaryInvisibleRipEvent end{static_cast<char *>(event->data), event->value, to.handle};
    to.subscriber.deliver(end);
}

TessaryResult trpc_blocking_JOBM_getPreviewEvents(TessarySessionHandle *session, void (*callback)(TessaryPreviewEvent *, void *),
                                                  void *local_state, TessaryNBTicket *nbticket)
{
    if (const TessaryResult result = trpc_physical_JOBM_sendThumbnailEvents(session, nullptr); failed(result)) return result;
    EventRoute<TessaryPreviewEvent> route{session->server_handle, {callback, local_state, nbticket}};
    return subscribe(session->server_handle, {{thumbnail_made}}, {}, trpc_callback_thumbevent_JOBM_getPreviewEvents, &route,
                     nbticket);
}

TessaryResult trpc_blocking_JOBM_getInvisibleRipEvents(TessarySessionHandle *session,
                                                       void (*callback)(TessaryInvisibleRipEvent *, void *), void *local_state,
                                                       TessaryNBTicket *nbticket)
{
    EventRoute<TessaryInvisibleRipEvent> route{session->server_handle, {callback, local_state, nbticket}};
    return subscribe(session->server_handle, {{invisible_rip_ended}}, {}, trpc_callback_JOBM_getInvisibleRipEvents, &route,
                     nbticket);
}
