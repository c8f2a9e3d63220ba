// The settings of one connection, and what can be asked about it.
#include <array>

#include <netdb.h>

#include "api/connection/service_call.h"
#include "api/shared/credentials.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "api/shared/texts.h"
#include "layers.h"
#include "services/call_terms.h"
#include "services/original.h"

using namespace zorp10;

namespace {

// The server's answers to the request for a thread of its own, among the codes of the call.
constexpr int32 thread_dedicated = -7248;
constexpr int32 no_thread_left = -7249;

int32 ask_server(TessaryServerHandle *handle, const char *name, TessaryNBTicket *ticket)
{
    return service_call(handle, name, nullptr, time_limit(handle), ticket);
}

// Both sides have to change together, so a server that refuses leaves everything as it is.
TessaryResult switch_encryption(TessaryServerHandle *handle, const char *name, int32 encrypted, TessaryNBTicket *ticket)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    int32 code = ask_server(handle, name, ticket);
    if (code >= 0) code = con_seal_events(read(handle->uid), encrypted);
    if (code < 0) return tessary_client_trpc_map_return_codes(code, handle, name);
    tessary_set_encrypted(handle, encrypted);
    return TESSARY_RESULT_OK;
}

bool server_is_in_this_process(TessaryServerHandle *handle)
{
    if (!init_he_is_me(handle)) return false;
    const auto test = reinterpret_cast<char *(*)()>(trpc_lpc_lookup("trpc_server_lpc_test"));
    return test && are_equal(test(), TRPC_SERVER_LPC_ANSWER);
}

// Applications call the bodies that switch the trace themselves, so no layer has put an original in a copy's place.
template <class Change>
TessaryResult change_trace(TessaryServerHandle *handle, Change change)
{
    const Original original(handle, Original::Use::moment);
    if (original.is_gone()) return TESSARY_RESULT_CONNECTION_FAILED;
    tshx *const record = tessary_get_tshx(original.get());
    return record ? change(record->dump_file) : TESSARY_RESULT_INVALID_HANDLE;
}

} // namespace

// --- Time limits

TessaryResult trpc_blocking_INIT_getTimeout(TessaryServerHandle *handle, int32 *timeout_seconds, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    put(timeout_seconds, read(handle->timeout_seconds));
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_setTimeout(TessaryServerHandle *handle, int32 timeout_seconds, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    write(handle->timeout_seconds, timeout_seconds);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_getTimeoutValues(TessaryServerHandle *handle, int32 *total_timeout_secs,
                                                  int32 *idle_timeout_secs, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    tshx *const record = tessary_get_tshx(handle);
    put(total_timeout_secs, read(handle->timeout_seconds));
    put(idle_timeout_secs, record ? read(record->idle_timeout_secs) : -1);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_setIdleTimeout(TessaryServerHandle *handle, int32 timeout_seconds, TessaryNBTicket *)
{
    tshx *const record = tessary_get_tshx(handle);
    if (!record) return TESSARY_RESULT_GENERAL_FAILURE;
    write(record->idle_timeout_secs, timeout_seconds);
    return TESSARY_RESULT_OK;
}

// --- How calls travel

TessaryResult trpc_blocking_INIT_useDedicatedThread(TessaryServerHandle *handle, TessaryNBTicket *nbticket)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    switch (ask_server(handle, "trpc_dedicated_thread", nbticket)) {
    case thread_dedicated: write(handle->dedicated_thread, 1); return TESSARY_RESULT_OK;
    case no_thread_left: return TESSARY_RESULT_BUSY;
    default: return TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
    }
}

TessaryResult trpc_blocking_INIT_encrypt(TessaryServerHandle *handle, TessaryNBTicket *nbticket)
{
    return switch_encryption(handle, "trpc_encrypt", 1, nbticket);
}

TessaryResult trpc_blocking_INIT_unencrypt(TessaryServerHandle *handle, TessaryNBTicket *nbticket)
{
    return switch_encryption(handle, "trpc_unencrypt", 0, nbticket);
}

TessaryResult trpc_blocking_INIT_useLPC(TessaryServerHandle *handle, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    const bool on = read(handle->use_lpc);
    if (!on && !server_is_in_this_process(handle)) return TESSARY_RESULT_ACTION_NOT_SUPPORTED;
    if (!on) tessary_core_heap_enable_lpc();
    write(handle->use_lpc, !on);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_usePipe(TessaryServerHandle *handle, TessaryNBTicket *)
{
    return handle ? TESSARY_RESULT_ACTION_NOT_SUPPORTED : TESSARY_RESULT_INVALID_HANDLE;
}

TessaryResult trpc_blocking_INIT_copyNBInputBuffers(TessaryServerHandle *handle, boolean do_copy)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (tshx *const record = tessary_get_tshx(handle)) write(record->copy_nb_inputs, do_copy ? 1 : 0);
    return TESSARY_RESULT_OK;
}

// --- What the connection is

TessaryResult trpc_blocking_INIT_getConnectionVersion(TessaryServerHandle *handle, int32 *protocol_version, char **protocol_name,
                                                      char **transport, boolean *is_encrypted, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    clear(protocol_name, transport);
    const char *const other = tessary_is_pipe(handle) ? "pipe" : "socket";
    Text name = new_text("trpc");
    new_text(read(handle->use_lpc) ? "lpc" : other).hand_to(transport);
    name.hand_to(protocol_name);
    put(protocol_version, read(handle->trpc_version));
    put(is_encrypted, static_cast<boolean>(read(handle->encrypted) != 0));
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_getConnectedAddress(TessaryServerHandle *handle, char **address)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    sockaddr *peer = nullptr;
    socklen_t length = 0;
    if (tessary_get_connection_address(read(handle->uid), &peer, &length) < 0) return TESSARY_RESULT_BAD_PARAM;
    std::array<char, NI_MAXHOST> host{};
    if (getnameinfo(peer, length, host.data(), host.size(), nullptr, 0, NI_NUMERICHOST) != 0)
        return TESSARY_RESULT_HOST_NOT_FOUND;
    new_text(host.data()).hand_to(address);
    return TESSARY_RESULT_OK;
}

// --- Who is connected

TessaryResult trpc_blocking_INIT_reviseConnection(TessaryServerHandle *handle, const char *new_username, const char *new_password,
                                                  TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    tshx *const record = tessary_get_tshx(handle);
    const auto verify =
        record && read(record->utf8_requested) ? trpc_blocking_AUTH_verifyPasswordUTF8 : trpc_blocking_AUTH_verifyPassword;
    const TessaryResult result = verify(handle, new_username, new_password, nullptr);
    if (!failed(result)) set_credentials(handle, new_username, new_password);
    return result;
}

TessaryResult trpc_blocking_INIT_setClientVersion(TessaryServerHandle *handle, const char *client_key, const char *client_version,
                                                  TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    tshx *const record = tessary_get_tshx(handle);
    if (!record) return TESSARY_RESULT_GENERAL_FAILURE;
    if (client_key) replace_text(record->client_key, client_key);
    if (client_version) replace_text(record->client_version, client_version);
    return TESSARY_RESULT_OK;
}

// --- For developers

TessaryResult trpc_blocking_INIT_forceUnsafeArchiveBehaviour(TessaryServerHandle *handle)
{
    tshx *const record = tessary_get_tshx(handle);
    if (!record) return TESSARY_RESULT_INVALID_HANDLE;
    write(record->archive_workaround, 0);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_INIT_enableDumpFile(TessaryServerHandle *handle, const char *target)
{
    const char *const wanted = target ? target : trpc_tessary_global_get_dumpfile();
    return change_trace(handle, [wanted](char *&dump_file) {
        if (!wanted) return TESSARY_RESULT_FILE_NOT_FOUND;
        replace_text(dump_file, wanted);
        return TESSARY_RESULT_OK;
    });
}

TessaryResult trpc_blocking_INIT_disableDumpFile(TessaryServerHandle *handle)
{
    return change_trace(handle, [](char *&dump_file) {
        replace_text(dump_file, nullptr);
        return TESSARY_RESULT_OK;
    });
}
