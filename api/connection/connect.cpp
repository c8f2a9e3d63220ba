// The connect operations: as many attempts as it takes, and automatic connections, which are re-established when they break.
#include <chrono>
#include <cstring>
#include <thread>

#include "api/connection/connection.h"
#include "api/connection/connection_record.h"
#include "api/connection/debug_trace.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "layers.h"

namespace zorp10 {
namespace {

constexpr std::size_t longest_hostname = 255;

// A connection that breaks within its first second is made again at once, but after a pause from the third in a row on.
constexpr std::chrono::seconds short_life{1};
constexpr int32 spared_breaks = 2;

std::chrono::milliseconds pause_before(int32 attempt)
{
    if (attempt == 0) return std::chrono::milliseconds(0);
    if (attempt < 4) return std::chrono::milliseconds(256);
    if (attempt < 10) return std::chrono::milliseconds(512);
    return std::chrono::seconds(attempt < 33 ? 1 : 2);
}

// No further attempt would change it.
bool is_refusal(TessaryResult result)
{
    return result == TESSARY_RESULT_ACCESS_DENIED || result == TESSARY_RESULT_ITEM_NOT_FOUND;
}

bool is_given_up(const Connecting &connecting) { return connecting.record && read(connecting.record->fubar) == given_up; }

TessaryResult attempt_until_connected(const Connecting &connecting)
{
    const int32 most = connecting.settings.max_tries;
    const int32 failures = std::max(0, connecting.short_lives - spared_breaks); // a server that drops its clients needs rest, too
    TessaryResult result = TESSARY_RESULT_CONNECTION_FAILED;
    for (int32 attempt = 0; (most == 0 || attempt < most) && !is_given_up(connecting); ++attempt) {
        std::this_thread::sleep_for(pause_before(failures + attempt));
        if (failures + attempt > 0 && nb_is_canceled(connecting.ticket)) break; // an attempt may take long
        // A signal from an earlier connection. The next one's first signal has to be noticed, whenever it comes.
        if (connecting.record) osa_mutex_trytake(connecting.record->fbsignal);
        result = init_connect_once(connecting);
        if (!failed(result) || is_refusal(result) || nb_is_canceled(connecting.ticket)) break;
    }
    return result;
}

// Gives the signal that the core gives for a broken connection when the connect call is cancelled.
class Waiter {
public:
    explicit Waiter(const Connecting &connecting) : ticket_(connecting.ticket), signal_(connecting.record->fbsignal)
    {
        DEBUG_TRACE("init_connect: auto_reconnect: spawning auto_reconnect_wait_for_canceled_fn thread (old_handle %p)\n",
                    static_cast<void *>(connecting.handle));
        if (nb_spawn_thread2(&thread_, auto_reconnect_wait_for_canceled_fn, this) == 0) return;
        thread_ = nullptr;
        tessary_trace1(__FILE__, __LINE__, "init_connect: auto_reconnect: ERROR!!! nb_spawn_thread2 failed...\n");
    }
    ~Waiter()
    {
        DEBUG_TRACE("init_connect: auto_reconnect: FINAL: reaping auto_reconnect_wait_for_canceled_fn thread\n");
        nb_cancel(ticket_);
        if (thread_) nb_wait_thread(thread_);
    }
    Waiter(const Waiter &) = delete;
    Waiter &operator=(const Waiter &) = delete;

    void wait_for_signal() const
    {
        if (thread_)
            osa_mutex_take(signal_);
        else
            while (osa_mutex_take_timed(signal_, 1, 0) != 0 && !nb_is_canceled(ticket_)) continue;
    }

private:
    static int32 auto_reconnect_wait_for_canceled_fn(void *argument)
    {
        const auto *const waiter = static_cast<Waiter *>(argument);
        if (nb_block_until_canceled(waiter->ticket_) != 0)
            DEBUG_TRACE("init_connect: auto_reconnect_wait_for_canceled_fn: ERROR!!! nb_block_until_canceled failed...\n");
        DEBUG_TRACE("init_connect: auto_reconnect_wait_for_canceled_fn: canceled! giving fubar signal (%p)...\n",
                    static_cast<void *>(waiter->signal_));
        osa_mutex_give(waiter->signal_);
        return 0;
    }

    TessaryNBTicket *const ticket_;
    osa_mutex *const signal_;
    nb_thread *thread_ = nullptr;
};

// Connects again and again until the connect call is cancelled or a series of attempts fails. Gives the reason.
TessaryResult stay_connected(Connecting &connecting)
{
    tshx *const record = connecting.record;
    void *const traced = record;
    const Waiter waiter(connecting);
    for (;;) {
        const TessaryResult result = attempt_until_connected(connecting);
        if (nb_is_canceled(connecting.ticket)) {
            DEBUG_TRACE("init_connect: auto_reconnect: we have been canceled...\n");
            return TESSARY_RESULT_CANCELED;
        }
        if (failed(result) && is_given_up(connecting)) { // all that is left to come is the disconnect
            nb_block_until_canceled(connecting.ticket);
            break;
        }
        if (failed(result)) {
            DEBUG_TRACE("init_connect: auto_reconnect: exceeded max retries...\n");
            return is_refusal(result) ? result : TESSARY_RESULT_TIMEOUT;
        }
        connecting.connected_before = true;
        DEBUG_TRACE("init_connect: auto_reconnect: (%s:%d) indicating progress...\n", connecting.settings.hostname,
                    connecting.settings.port);
        DEBUG_TRACE("init_connect: tshx:fubar == %p:%d\n", traced, read(record->fubar));
        const auto begin = std::chrono::steady_clock::now();
        if (nb_update_progress(connecting.ticket, 1, 0) == 1) break;
        waiter.wait_for_signal();
        connecting.short_lives = std::chrono::steady_clock::now() - begin < short_life ? connecting.short_lives + 1 : 0;
        if (nb_check_canceled_oneshot(connecting.ticket)) break;
        DEBUG_TRACE("init_connect: auto_reconnect: handle is now fubar, disconnecting (tshx %p)...\n", traced);
        init_do_the_core_disconnect(connecting.handle, record, 0);
        DEBUG_TRACE("init_connect: auto_reconnect: handle is now fubar, reconnecting (tshx %p)...\n", traced);
    }
    DEBUG_TRACE("init_connect: auto_reconnect: canceled...\n");
    return TESSARY_RESULT_OK;
}

// Handle and record of an automatic connection, before its first attempt. NULL: no memory.
TessaryServerHandle *new_handle(const ConnectSettings &settings)
{
    std::unique_ptr<TessaryServerHandle, CoreFree> handle(
        static_cast<TessaryServerHandle *>(tessary_core_calloc(1, sizeof(TessaryServerHandle))));
    if (!handle || !create_or_set_new_tshx(handle.get(), settings.hostname, settings.protocol, nullptr, settings.port))
        return nullptr;
    handle->timeout_seconds = settings.timeout_seconds;
    handle->self = handle.get(); // it can be disconnected as soon as the application sees it
    return handle.release();
}

TessaryResult keep_connected(Connecting connecting)
{
    ConnectTicket ticket(static_cast<TessaryNBTicket *>(tessary_core_malloc(sizeof(TessaryNBTicket))));
    TessaryServerHandle *const handle = ticket ? new_handle(connecting.settings) : nullptr;
    if (!handle) return TESSARY_RESULT_GENERAL_FAILURE;
    *ticket = {nb_ticket_id(connecting.ticket), nullptr};
    tshx *const record = tessary_get_tshx(handle);
    record->fbsignal = osa_mutex_create(1);
    osa_mutex_take(record->fbsignal);

    connecting.ticket = ticket.get();
    connecting.handle = handle;
    connecting.record = record;
    record->reconnect_ticket = ticket.release();
    std::atomic_ref(*connecting.handle_out) = handle; // threads may look for it already
    const TessaryResult ended = stay_connected(connecting);
    // First: the callback may be waiting for a call that waits for the next connection.
    write(record->reconnect_ended, first_failure(ended, TESSARY_RESULT_CANCELED));
    nb_wait_for_callback(connecting.ticket);

    DEBUG_TRACE("init_connect: auto_reconnect: FINAL: disconnecting (osh=%p, tshx=%p)...\n", static_cast<void *>(handle),
                static_cast<void *>(record));
    const TessaryResult closed = end_kept_connection(handle, connecting.ticket);
    if (failed(closed)) return closed; // the application can still disconnect it
    DEBUG_TRACE("init_connect: auto_reconnect: FINAL: freeing server handle (%p)...\n", static_cast<void *>(handle));
    // Since a disconnect in the ticket's callback the variable may have been given to another connect.
    TessaryServerHandle *own = handle;
    std::atomic_ref(*connecting.handle_out).compare_exchange_strong(own, nullptr);
    return ended;
}

TessaryResult init_connect(ConnectSettings settings, TessaryServerHandle *handle, TessaryServerHandle **handle_out,
                           TessaryNBTicket *ticket)
{
    // Its callbacks may wait for the next connection, or for the thread that registers them.
    if (settings.auto_reconnect) nb_call_back_aside(ticket);
    if (!settings.hostname || ::strnlen(settings.hostname, longest_hostname + 1) > longest_hostname) {
        tessary_trace1(__FILE__, __LINE__, "init_connect: ERROR!!! hostname is NULL or too long!...\n");
        return TESSARY_RESULT_BAD_PARAM;
    }
    // Nobody could close a connection without a place for its handle, or end an automatic one without its ticket.
    if ((!handle && !handle_out) || (settings.auto_reconnect && !ticket)) return TESSARY_RESULT_BAD_PARAM;

    const Text name = copy_of(settings.application_name);
    const Text key = copy_of(settings.application_key);
    settings.application_name = name.get();
    settings.application_key = key.get();
    if (settings.max_tries < 0) settings.max_tries = settings.auto_reconnect ? 0 : 2;
    const Connecting connecting{settings, ticket, handle, handle_out};
    return settings.auto_reconnect ? keep_connected(connecting) : attempt_until_connected(connecting);
}

} // namespace
} // namespace zorp10

using zorp10::init_connect;

TessaryResult trpc_blocking_INIT_connect(const char *hostname, const char *username, const char *password,
                                         const char *application_name, const char *application_key, const char *protocol,
                                         int32 port, int32 trpc_version, int32 timeout_seconds, int32 max_tries,
                                         boolean auto_reconnect, TessaryServerHandle **server_handle, TessaryNBTicket *ticket)
{
    return init_connect({hostname, username, password, application_name, application_key, protocol, port, trpc_version,
                         timeout_seconds, max_tries, auto_reconnect != 0},
                        nullptr, server_handle, ticket);
}

TessaryResult trpc_blocking_INIT_connectUTF8(const char *hostname, const char *username, const char *password,
                                             const char *application_name, const char *application_key, const char *protocol,
                                             int32 port, int32 trpc_version, int32 timeout_seconds, int32 max_tries,
                                             boolean auto_reconnect, TessaryServerHandle **server_handle, TessaryNBTicket *ticket)
{
    return init_connect({hostname, username, password, application_name, application_key, protocol, port, trpc_version,
                         timeout_seconds, max_tries, auto_reconnect != 0, /*utf8*/ true},
                        nullptr, server_handle, ticket);
}

TessaryResult trpc_blocking_INIT_connect_auto(const char *hostname, const char *username, const char *password,
                                              const char *application_name, const char *application_key, const char *protocol,
                                              int32 port, int32 trpc_version, int32 timeout_seconds, int32 max_tries,
                                              boolean auto_reconnect, boolean, TessaryServerHandle **server_handle,
                                              TessaryNBTicket *ticket)
{
    return trpc_blocking_INIT_connect(hostname, username, password, application_name, application_key, protocol, port,
                                      trpc_version, timeout_seconds, max_tries, auto_reconnect, server_handle, ticket);
}

TessaryResult trpc_blocking_INIT_connectUTF8_auto(const char *hostname, const char *username, const char *password,
                                                  const char *application_name, const char *application_key, const char *protocol,
                                                  int32 port, int32 trpc_version, int32 timeout_seconds, int32 max_tries,
                                                  boolean auto_reconnect, boolean, TessaryServerHandle **server_handle,
                                                  TessaryNBTicket *ticket)
{
    return trpc_blocking_INIT_connectUTF8(hostname, username, password, application_name, application_key, protocol, port,
                                          trpc_version, timeout_seconds, max_tries, auto_reconnect, server_handle, ticket);
}

TessaryResult trpc_blocking_INIT_connectToServer(const char *hostname, const char *username, const char *password,
                                                 TessaryServerHandle *handle, TessaryNBTicket *ticket)
{
    return init_connect({.hostname = hostname, .username = username, .password = password}, handle, nullptr, ticket);
}

TessaryResult trpc_blocking_INIT_connectToNonStandardServer(const char *hostname, const char *username, const char *password,
                                                            const char *protocol, int32 port, int32 trpc_version,
                                                            int32 timeout_seconds, TessaryServerHandle *handle,
                                                            TessaryNBTicket *ticket)
{
    return trpc_blocking_INIT_connectNonStdWithKey(hostname, username, password, nullptr, nullptr, protocol, port, trpc_version,
                                                   timeout_seconds, handle, ticket);
}

TessaryResult trpc_blocking_INIT_connectWithKey(const char *hostname, const char *username, const char *password,
                                                const char *application_name, const char *application_key,
                                                TessaryServerHandle *handle, TessaryNBTicket *ticket)
{
    return init_connect({hostname, username, password, application_name, application_key}, handle, nullptr, ticket);
}

TessaryResult trpc_blocking_INIT_connectNonStdWithKey(const char *hostname, const char *username, const char *password,
                                                      const char *application_name, const char *application_key,
                                                      const char *protocol, int32 port, int32 trpc_version, int32 timeout_seconds,
                                                      TessaryServerHandle *handle, TessaryNBTicket *ticket)
{
    return init_connect(
        {hostname, username, password, application_name, application_key, protocol, port, trpc_version, timeout_seconds}, handle,
        nullptr, ticket);
}
