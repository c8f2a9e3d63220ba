// Whether a connection can be used, and whether the server behind it is ready.
#include "api/connection/debug_trace.h"
#include "api/connection/service_call.h"
#include "api/shared/results.h"
#include "layers.h"
#include "services/call_terms.h"
#include "services/connection_state.h"
#include "services/original.h"
#include "services/waiting.h"

using namespace zorp10;

namespace {

// The server's answers, among the codes of the call.
constexpr int32 all_services_ready = -7246;
constexpr int32 services_starting = -7245;

tshx *record_of(TessaryServerHandle *handle)
{
    return handle && read(handle->self) == handle ? tessary_get_tshx(handle) : nullptr;
}

bool is_usable(TessaryServerHandle *handle)
{
    tshx *const record = record_of(handle);
    return record && read(record->fubar) == connected;
}

struct ConnectProgress {
    bool connected = false; // at least once
    TessaryResult result = TESSARY_RESULT_PENDING;
};

ConnectProgress progress_of(TessaryNBTicket *connect, int32 iteration)
{
    float32 percent = 0;
    int32 count = 0;
    TessaryResult result = TESSARY_RESULT_PENDING;
    if (const int32 code = nb_check_progress(connect, &percent, &count, &result); code != 0) {
        tessary_trace1(__FILE__, __LINE__, "INIT_waitForServerReady (iter %d): nb_check_progress returns ERROR %d\n", iteration,
                       code);
        return {.result = TESSARY_RESULT_INVALID_HANDLE};
    }
    DEBUG_TRACE("INIT_waitForServerReady (iter %d): count=%d, percent=%g, nb_result=%d\n", iteration, count,
                static_cast<double>(percent), result);
    return {count > 0, result};
}

} // namespace

TessaryResult trpc_blocking_INIT_handleIsValid(TessaryServerHandle *handle, TessaryNBTicket *)
{
    const Original original(handle, Original::Use::moment);
    return is_usable(original.get()) ? TESSARY_RESULT_OK : TESSARY_RESULT_INVALID_HANDLE;
}

TessaryResult trpc_blocking_INIT_serverIsReady(TessaryServerHandle *handle, TessaryNBTicket *nbticket)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    const int32 code = service_call(handle, "are_all_services_ready", nullptr, time_limit(handle), nbticket);
    switch (code) {
    case all_services_ready: return TESSARY_RESULT_OK;
    case services_starting: return TESSARY_RESULT_BUSY;
    default: return tessary_client_trpc_map_return_codes(code, handle, "INIT_serverIsReady");
    }
}

// The connect may store another handle at any time, so each pass looks at what is there now.
TessaryResult trpc_blocking_INIT_waitForServerReady(TessaryServerHandle **handle, TessaryNBTicket *connect_nbticket,
                                                    TessaryNBTicket *nbticket)
{
    if (!handle) return TESSARY_RESULT_BAD_PARAM;
    bool connect_canceled = false;
    for (int32 iteration = 0; !nb_is_canceled(nbticket); ++iteration) {
        ConnectProgress connect{.connected = true};
        if (connect_nbticket) connect = progress_of(connect_nbticket, iteration);
        // An automatic connect that is cancelled while connected ends with 0, and takes its handle along.
        if (connect.result == TESSARY_RESULT_OK && (connect.connected || !read(*handle))) return TESSARY_RESULT_CANCELED;
        if (connect.result != TESSARY_RESULT_PENDING) return connect.result;

        const Original current(connect.connected ? read(*handle) : nullptr, Original::Use::call);
        if (current.is_gone()) return TESSARY_RESULT_CONNECTION_FAILED;
        // The connect may have to wait for us before it ends, in its progress callback.
        tshx *const record = record_of(current.get());
        if (record && failed(read(record->reconnect_ended))) return read(record->reconnect_ended);
        if (is_usable(current.get())) {
            const TessaryResult ready = trpc_blocking_INIT_serverIsReady(current.get(), nbticket);
            if (!failed(ready)) return ready;
            tessary_trace1(__FILE__, __LINE__, "INIT_waitForServerReady (iter %d): server is not ready (%d)\n", iteration, ready);
            pause(1, nbticket);
        } else if (connect_nbticket) {
            DEBUG_TRACE("INIT_waitForServerReady (iter %d): server handle is not valid, waiting for NB progress...\n", iteration);
            if (connect_canceled) return TESSARY_RESULT_CANCELED;
            connect_canceled = nb_is_canceled(connect_nbticket);
            if (connect_canceled) // it does that itself at its end, and then has a result
                nb_wait_on_nbt_or_cancel_or_timeout(connect_nbticket, nbticket, 1);
            else // the core has no wait for its progress that our ticket ends too
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
        } else {
            tessary_trace1(__FILE__, __LINE__,
                           "INIT_waitForServerReady (iter %d): server handle is not valid, and no connect nbticket!\n",
                           iteration);
            pause(2, nbticket);
        }
    }
    return TESSARY_RESULT_CANCELED;
}
