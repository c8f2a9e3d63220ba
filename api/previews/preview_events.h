// What turns a connection's events into thumbnails, and into the ends of invisible jobs' RIPs.
#pragma once

#include <zorp10/jobm.h>

#include "api/shared/subscription.h"

namespace zorp10::previews {

inline constexpr int32 thumbnail_made = 68510;
inline constexpr int32 invisible_rip_ended = 68849;

} // namespace zorp10::previews

ZORP_BEGIN

// The state of each is an EventRoute for its record.
void trpc_callback_thumbevent_JOBM_getPreviewEvents(zorpcore_event *event, void *route);
void trpc_callback_JOBM_getInvisibleRipEvents(zorpcore_event *event, void *route);

ZORP_END
