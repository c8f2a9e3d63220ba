// Closing connections. Everything that does so comes through here.
#include <chrono>
#include <mutex>
#include <thread>

#include "api/connection/connection.h"
#include "api/connection/connection_record.h"
#include "api/connection/debug_trace.h"
#include "api/shared/credentials.h"
#include "api/shared/results.h"
#include "layers.h"
#include "services/call_terms.h"
#include "services/original.h"
#include "services/pushed_jobs.h"

namespace zorp10 {
namespace {

// The connect call that keeps an automatic connection also closes it, at its end. That may free the handle.
TessaryResult end_automatic_connection(tshx *record, ConnectTicket connect)
{
    DEBUG_TRACE("init_disconnect_ex: canceling auto_reconnect (tshx %p)...\n", static_cast<void *>(record));
    nb_cancel(connect.get());
    DEBUG_TRACE("init_disconnect_ex: waiting for auto_reconnect to finish (tshx %p)...\n", static_cast<void *>(record));
    nb_wait(connect.get());

    TessaryResult ended = TESSARY_RESULT_OK;
    if (nb_check_progress(connect.get(), nullptr, nullptr, &ended) == 0 && ended == TESSARY_RESULT_PENDING) {
        // This is one of that call's own callbacks: it closes the connection when we return.
        write(connect->server_handle, nullptr);
        std::atomic_ref(record->reconnect_ticket) = connect.release();
        return TESSARY_RESULT_OK;
    }
    nb_destroy(connect.get());
    DEBUG_TRACE("init_disconnect_ex: auto_reconnect thread has exited (tshx %p).\n", static_cast<void *>(record));
    return read(connect->server_handle) ? TESSARY_RESULT_BUSY : TESSARY_RESULT_OK;
}

bool is_on(TessaryServerHandle *handle, const TessaryNBTicket *ticket) { return ticket && nb_ticket_handle(ticket) == handle; }

// Gives the number of other calls on the handle. When there is none, none can come through a copy any more.
int32 claim(TessaryServerHandle *handle, const TessaryNBTicket *ticket) { return Original::claim(handle, is_on(handle, ticket)); }

TessaryResult refuse(int32 others)
{
    DEBUG_TRACE("init_disconnect_ex: BUSY: %d other nbtickets are active...\n", others);
    return TESSARY_RESULT_BUSY;
}

// An automatic connection that never came about has nothing to close.
bool can_close(TessaryServerHandle *handle)
{
    return read(handle->uid) > 0 || is_being_set_up(handle);
}

void close(TessaryServerHandle *handle, tshx *record)
{
    DEBUG_TRACE("init_disconnect_ex: disconnecting trpc connection (uid %d, tshx %p)...\n", read(handle->uid),
                static_cast<void *>(record));
    init_do_the_core_disconnect(handle, record, 1);
    set_credentials(handle, nullptr, nullptr);
}

void release_record(TessaryServerHandle *handle, tshx *record)
{
    forget_pushed_jobs(handle);
    if (!record) return;
    DEBUG_TRACE("init_disconnect_ex: deallocating tshx %p (fbsignal %p)...\n", static_cast<void *>(record),
                static_cast<void *>(record->fbsignal));
    unlink_tshx(handle);
    release_tshx(record);
}

void clear(TessaryServerHandle *handle)
{
    release_record(handle, tessary_get_tshx(handle));
    tessary_core_free(handle->hostname);
    *handle = {};
    handle->uid = -1027;
}

ConnectTicket take_connect_ticket(tshx *record)
{
    return ConnectTicket(record ? std::atomic_ref(record->reconnect_ticket).exchange(nullptr) : nullptr);
}

// An automatic connection may end by itself while the application disconnects it. Only one of them closes it.
std::mutex decision;

TessaryResult disconnect(TessaryServerHandle **place, const TessaryNBTicket *ticket)
{
    TessaryServerHandle *const handle = place ? *place : nullptr;
    if (!handle) {
        DEBUG_TRACE("init_disconnect_ex: server handle is NULL...\n");
        return TESSARY_RESULT_INVALID_HANDLE;
    }

    std::unique_lock deciding(decision);
    const bool valid = read(handle->self) == handle && !is_copy(handle);
    int32 others = valid ? claim(handle, ticket) : 0;
    tshx *const record = valid && !others ? tessary_get_tshx(handle) : nullptr;
    ConnectTicket connect = take_connect_ticket(record);
    // Tells the connect call which of the calls on the handle waits for it. It takes this back once it has closed.
    if (connect) write(connect->server_handle, is_on(handle, ticket) ? handle : nullptr);
    if (record && !connect && read(handle->uid) > 0 && is_being_set_up(handle)) others = 1; // the connect, see take_record()
    const bool closes = valid && !others && !connect && can_close(handle);
    if (closes) write(handle->self, nullptr);
    deciding.unlock();

    if (!valid) {
        DEBUG_TRACE("init_disconnect_ex: server handle is invalid...\n");
        return TESSARY_RESULT_INVALID_HANDLE;
    }
    if (others) return refuse(others);
    if (connect) {
        *place = nullptr;
        return end_automatic_connection(record, std::move(connect));
    }
    if (!closes) {
        DEBUG_TRACE("init_disconnect_ex: WARNING: uid=%d, (handle %p) cannot do the core disconnect\n", read(handle->uid),
                    static_cast<void *>(handle));
        release_record(handle, record);
        return TESSARY_RESULT_BAD_PARAM;
    }
    close(handle, record);
    clear(handle);
    return TESSARY_RESULT_OK;
}

// With the lock held. False: the application has disconnected the handle since this thread's connect gave it its connection.
bool is_still_connected(TessaryServerHandle *handle)
{
    return read(handle->self) == handle && read(handle->uid) == CallTerms::of(handle).connection;
}

} // namespace

bool set_login(TessaryServerHandle *handle, const char *username, const char *password)
{
    const std::lock_guard deciding(decision);
    if (!is_still_connected(handle)) return false;
    set_credentials(handle, username, password);
    return true;
}

tshx *take_record(TessaryServerHandle *handle, const char *host, const char *protocol, tshx *existing, int32 port)
{
    const std::lock_guard deciding(decision);
    return is_still_connected(handle) ? create_or_set_new_tshx(handle, host, protocol, existing, port) : nullptr;
}

TessaryResult init_disconnect_ex(TessaryServerHandle **place, TessaryNBTicket *ticket)
{
    const TessaryResult result = disconnect(place, ticket);
    DEBUG_TRACE("init_disconnect_ex: returning result %d\n", result);
    return result;
}

TessaryResult end_kept_connection(TessaryServerHandle *handle, TessaryNBTicket *connect)
{
    tshx *const record = tessary_get_tshx(handle);
    std::unique_lock deciding(decision);
    const ConnectTicket unclaimed = take_connect_ticket(record); // a disconnect that waits for this call has it otherwise
    const int32 others = claim(handle, connect);
    if (!others) write(handle->self, nullptr);
    deciding.unlock();
    if (others) return refuse(others);

    close(handle, record);
    write(connect->server_handle, nullptr);
    const auto release = [](void *left) {
        auto *const handle = static_cast<TessaryServerHandle *>(left);
        take_connect_ticket(tessary_get_tshx(handle)); // a callback's disconnect may have put it back
        clear(handle);
        tessary_core_free(handle);
    };
    nb_leave(connect, release, handle);
    return TESSARY_RESULT_OK;
}

void end_failed_connection(TessaryServerHandle *handle)
{
    std::unique_lock deciding(decision);
    if (!is_still_connected(handle)) return; // the application was faster
    write(handle->self, nullptr);
    deciding.unlock();
    close(handle, tessary_get_tshx(handle));

    // Calls end soon without their connection. One that doesn't keeps what it may still look at.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(time_limit(handle));
    while (claim(handle, nullptr) != 0) {
        if (std::chrono::steady_clock::now() > limit) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    clear(handle);
}

void init_do_the_core_disconnect(TessaryServerHandle *handle, tshx *record, int32 killpack)
{
    const int32 uid = read(handle->uid);
    // The handle keeps the number of a closed connection: its events are still found by it.
    if (record) change_state(record, disconnected);
    if (uid <= 0) return;
    DEBUG_TRACE("init_do_the_core_disconnect: disconnecting old fubar connection... (tshx %p, uid %d, killpack %d)\n",
                static_cast<void *>(record), uid, killpack);
    tessary_uninit_packager(handle, record, killpack);
    tessary_trpc_io_disconnect(uid);
    DEBUG_TRACE("init_do_the_core_disconnect: disconnected old fubar connection... (tshx %p, uid %d, killpack %d)\n",
                static_cast<void *>(record), uid, killpack);
}

} // namespace zorp10

using namespace zorp10;

TessaryResult trpc_blocking_INIT_disconnectFromServer(TessaryServerHandle *handle, TessaryNBTicket *ticket)
{
    return init_disconnect_ex(&handle, ticket);
}

TessaryResult trpc_blocking_INIT_disconnect(TessaryServerHandle *handle, TessaryNBTicket *ticket)
{
    const TessaryResult result = init_disconnect_ex(&handle, ticket);
    if (failed(result) || !handle) return result;
    DEBUG_TRACE("INIT_disconnect: freeing server handle (%p)...\n", static_cast<void *>(handle));
    tessary_core_free(handle);
    return result;
}

TessaryResult trpc_blocking_INIT_forceDisconnect(TessaryServerHandle *handle)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    tshx *const record = tessary_get_tshx(handle);
    if (!record) return TESSARY_RESULT_GENERAL_FAILURE;
    write(record->fubar, given_up);
    return TESSARY_RESULT_OK;
}
