// Waiting for a connection's first event.
#include <mutex>

#include "layers.h"
#include "services/call.h"

using zorp10::read;
using zorp10::write;

namespace {

constexpr int32 initial_event = 68898;

constexpr int32 first_step = 10; // milliseconds
constexpr int32 growth = 20;
constexpr int32 longest_step = 510;

// May come at any time, also long after the wait that asked for it.
void take_initial_event(zorpcore_event *event, void *state)
{
    auto *const record = static_cast<tshx *>(state);
    if (event->code != initial_event || event->value != read(record->event_con_handle)) return;
    tessary_trace1(__FILE__, __LINE__, "initial_event_callback (%d) for con handle %d\n", event->index, event->value);
    write(record->event_channel_ready, 1);
    osa_mutex_give(record->event_channel_signal);
}

// The callback lasts until the connection is given up, and its signal as long as the record.
osa_mutex *listen(TessaryServerHandle *handle, tshx *record)
{
    static std::mutex lock;
    const std::lock_guard held(lock);
    if (!record->event_channel_signal) record->event_channel_signal = osa_mutex_create(3);
    con_add_callback(read(handle->uid), take_initial_event, record);
    return record->event_channel_signal;
}

// Sends the event into the channel, which brings it back once it works.
void wait_for_initial_event(TessaryServerHandle *handle, tshx *record, int32 con_handle, osa_mutex *signal, int32 timeout_msec,
                            TessaryNBTicket *ticket)
{
    osa_mutex_trytake(signal); // given since the last wait
    zorpcore_report report{};
    report.code = initial_event;
    report.sub_state = 1;
    report.value = con_handle;
    int64 waited = 0;
    int32 step = first_step;
    do {
        trpc_blocking_CON_report_event(handle, con_handle, &report, 0);
        ++report.index;
        waited += step;
        osa_mutex_take_timed(signal, 0, step * 1000);
        if (read(record->event_channel_ready) || nb_is_canceled(ticket)) return;
        step = std::min(step + growth, longest_step);
    } while (waited <= timeout_msec);
    tessary_trace1(__FILE__, __LINE__, "do_con_channel_init: timed out after %lld msec\n", static_cast<long long>(waited));
}

} // namespace

TessaryResult trpc_blocking_INIT_waitForEventChannelInit(TessaryServerHandle *handle, TessaryNBTicket *nbticket)
{
    return trpc_blocking_INIT_waitForEventChannelInit2(handle, 4000, nbticket);
}

// The time limit is no failure: a caller that has to know asks again, which costs nothing once the channel works.
TessaryResult trpc_blocking_INIT_waitForEventChannelInit2(TessaryServerHandle *handle, int32 timeout_msec,
                                                          TessaryNBTicket *nbticket)
{
    tshx *const record = tessary_get_tshx(handle);
    if (!record) return TESSARY_RESULT_GENERAL_FAILURE;
    if (read(record->event_channel_ready)) return TESSARY_RESULT_OK;
    const int32 con_handle = tessary_lookup_con_handle(handle);
    if (con_handle < 0) {
        tessary_trace1(__FILE__, __LINE__, "ERROR, cannot find con handle (%d) for server handle\n", con_handle);
        return TESSARY_RESULT_GENERAL_FAILURE;
    }

    const int32 uid = read(handle->uid);
    const int32 encrypted = read(handle->encrypted);
    write(record->event_con_handle, con_handle);
    osa_mutex *const signal = listen(handle, record);
    con_set_interest(handle, uid, initial_event, 1, 0, encrypted);
    wait_for_initial_event(handle, record, con_handle, signal, timeout_msec, nbticket);
    con_unset_interest(handle, uid, initial_event, 1, 0, encrypted);
    return TESSARY_RESULT_OK;
}
