// What a device is doing now: its events and messages, and what they amount to.
#include "api/devices/device_hooks.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"

using namespace zorp10;

namespace {

enum class Activity { idle, active, error }; // a later one wins

Activity activity_of(int32 id)
{
    switch (id) {
    case TESSARY_EVENT_DEVICE_BUSY:
    case TESSARY_EVENT_DEVICE_PRINTING:
    case TESSARY_EVENT_DEVICE_SCANNING: return Activity::active;
    case TESSARY_EVENT_DEVICE_UNKNOWN_EVENT:
    case TESSARY_EVENT_DEVICE_OK:
    case TESSARY_EVENT_DEVICE_ONLINE:
    case TESSARY_EVENT_DEVICE_IDLE:
    case TESSARY_EVENT_DEVICE_STATUS_MESSAGE:
    case TESSARY_EVENT_DEVICE_ERROR_MESSAGE: return Activity::idle;
    default: return Activity::error;
    }
}

struct CurrentEvents {
    int32 count = 0;
    OwnedArray<TessaryDeviceEventID> ids{&count};
    OwnedArray<char *> messages{&count};
};

} // namespace

void TranslateBufServerToClient(int32, char *, uint64) {}

void zorp10::translate_for_client(char *text)
{
    if (text) TranslateBufServerToClient(0, text, std::strlen(text));
}

void classify_event(int32 id, int32 *active, int32 *error)
{
    put(active, activity_of(id) == Activity::active);
    put(error, activity_of(id) == Activity::error);
}

TessaryResult trpc_blocking_DEV_getCurrentEvents2(TessaryServerHandle *server_handle, int32 device_index,
                                                  TessaryDeviceEventID **events, char ***messages, int32 *num_events,
                                                  int32 want_ansi_translation, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!events || !messages || !num_events) return TESSARY_RESULT_BAD_PARAM;

    CurrentEvents current;
    const TessaryResult result = trpc_physical_DEV_getCurrentEvents(server_handle, device_index, current.ids.out(),
                                                                    current.messages.out(), &current.count, nullptr);
    if (failed(result) && !current.ids.get() && !current.messages.get()) return result;
    if (!failed(result) && want_ansi_translation) std::ranges::for_each(current.messages, translate_for_client);
    current.ids.hand_to(events, num_events);
    current.messages.hand_to(messages);
    return result;
}

TessaryResult trpc_blocking_DEV_getCurrentEvents(TessaryServerHandle *server_handle, int32 device_index,
                                                 TessaryDeviceEventID **events, char ***messages, int32 *num_events,
                                                 TessaryNBTicket *nbticket)
{
    return trpc_blocking_DEV_getCurrentEvents2(server_handle, device_index, events, messages, num_events, 1, nbticket);
}

TessaryResult trpc_blocking_DEV_getMessages2(TessaryServerHandle *server_handle, int32 device_index, char **status_message,
                                             char **error_message, int32 want_ansi_translation, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!status_message || !error_message) return TESSARY_RESULT_BAD_PARAM;

    Text status, error;
    const TessaryResult result = trpc_physical_DEV_getMessages(server_handle, device_index, status.out(), error.out(), nullptr);
    if (failed(result) && !status && !error) return result;
    if (!failed(result) && want_ansi_translation) {
        translate_for_client(status.get());
        translate_for_client(error.get());
    }
    status.hand_to(status_message);
    error.hand_to(error_message);
    return result;
}

TessaryResult trpc_blocking_DEV_getMessages(TessaryServerHandle *server_handle, int32 device_index, char **status_message,
                                            char **error_message, TessaryNBTicket *nbticket)
{
    return trpc_blocking_DEV_getMessages2(server_handle, device_index, status_message, error_message, 1, nbticket);
}

TessaryResult trpc_blocking_DEV_classifyCurrentEvents(TessaryServerHandle *server_handle, int32 device_index, int32 *device_idle,
                                                      int32 *device_active, int32 *device_error, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!device_idle || !device_active || !device_error) return TESSARY_RESULT_BAD_PARAM;

    CurrentEvents current;
    const TessaryResult result = trpc_blocking_DEV_getCurrentEvents(server_handle, device_index, current.ids.out(),
                                                                    current.messages.out(), &current.count, nullptr);
    if (failed(result)) return result;

    const bool has_jobs_at_work = trpc_blocking_SERVER_isIdle(server_handle, nullptr) == TESSARY_RESULT_BUSY;
    Activity activity = has_jobs_at_work ? Activity::active : Activity::idle;
    for (const TessaryDeviceEventID id : current.ids) activity = std::max(activity, activity_of(id));

    clear(device_error, device_active, device_idle); // first, since a caller may give one variable for several
    *(activity == Activity::error ? device_error : activity == Activity::active ? device_active : device_idle) = 1;
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_DEV_getDeviceEventDescription(TessaryServerHandle *server_handle, TessaryDeviceEventID id,
                                                          char **description, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!description) return TESSARY_RESULT_BAD_PARAM;
    clear(description);
    copy_of(trpc_enum_TessaryDeviceEventID_get_name(id)).hand_to(description);
    return TESSARY_RESULT_OK;
}
