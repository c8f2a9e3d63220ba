#include "api/files/drive_events.h"

#include "api/shared/event_interest.h"
#include "layers.h"
#include "services/records.h"

using namespace zorp10;

namespace {

constexpr int32 drive_changed = 69000;

struct Subscription {
    void (*callback)(TessaryFTDriveEvent *, void *);
    void *local_state;
};

} // namespace

void trpc_callback_FT_getDriveEvents(zorpcore_event *event, void *subscription)
{
    if (!event || event->code != drive_changed || !event->data) return;
    // The core ends the name with a NUL.
    TessaryFTDriveEvent change{event->data_length > 0 ? static_cast<char *>(event->data) : nullptr, event->value};
    const auto *const to = static_cast<const Subscription *>(subscription);
    to->callback(&change, to->local_state);
}

TessaryResult trpc_blocking_FT_getDriveEvents(TessarySessionHandle *handle, void (*callback)(TessaryFTDriveEvent *, void *),
                                              void *local_state, TessaryNBTicket *nbticket)
{
    Subscription subscription{callback, local_state};
    const EventInterest interest(handle->server_handle, drive_changed, trpc_callback_FT_getDriveEvents, &subscription);
    nb_block_until_canceled(nbticket);
    return TESSARY_RESULT_OK;
}

void trpc_blocking_FT_duplicateDriveEvent(TessaryFTDriveEvent **dest, TessaryFTDriveEvent *source)
{
    if (dest && source) *dest = static_cast<TessaryFTDriveEvent *>(copy_record(record_TessaryFTDriveEvent, source));
}

void trpc_blocking_FT_freeDriveEvent(TessaryFTDriveEvent *evt) { release_record(record_TessaryFTDriveEvent, evt); }
