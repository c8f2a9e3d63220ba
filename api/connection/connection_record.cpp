#include "api/connection/connection_record.h"

#include <atomic>
#include <cstring>
#include <memory>

#include "services/call.h"

namespace zorp10 {
namespace {

// What a host buffer holds behind the host text: a NUL, the tag, and at the next multiple of 32 the record's address.
constexpr std::size_t tag_size = 4;
constexpr std::size_t behind_text = 77;

CoreBlock host_buffer(const char *hostname)
{
    const std::size_t length = std::strlen(hostname);
    CoreBlock buffer(static_cast<char *>(tessary_core_calloc(1, static_cast<int32>(length + behind_text))));
    if (buffer) std::memcpy(buffer.get(), hostname, length);
    return buffer;
}

void link(char *host_buffer, tshx *record)
{
    char *const tag = host_buffer + std::strlen(host_buffer) + 1;
    void *position = tag + tag_size;
    std::size_t room = behind_text - 1 - tag_size;
    std::memcpy(std::align(32, sizeof record, position, room), &record, sizeof record);
    std::memcpy(tag, "tshx", tag_size);
}

tshx *new_record(const char *protocol, int32 port)
{
    auto *const record = static_cast<tshx *>(tessary_core_calloc(1, sizeof(tshx)));
    if (!record) return nullptr;
    record->protocol = tessary_core_strdup(protocol);
    record->idle_timeout_secs = 8;
    record->fubar = not_ready;
    record->dump_file = tessary_core_strdup(trpc_tessary_global_get_dumpfile());
    record->port = port;
    return record;
}

} // namespace

bool change_state(tshx *record, ConnectionState state)
{
    const std::atomic_ref field(record->fubar);
    for (int32 seen = field; seen != given_up;)
        if (field.compare_exchange_weak(seen, state)) return true;
    return false;
}

tshx *create_or_set_new_tshx(TessaryServerHandle *handle, const char *hostname, const char *protocol, tshx *existing, int32 port)
{
    tshx *const linked = handle ? tessary_get_tshx(handle) : nullptr;
    if (existing && linked == existing) return existing;
    if (existing && linked)
        tessary_trace1(__FILE__, __LINE__, "WARNING! old_tshx (%p) != tshx (%p)\n", static_cast<void *>(existing),
                       static_cast<void *>(linked));

    const bool linking = handle && hostname;
    CoreBlock buffer = linking ? host_buffer(hostname) : nullptr;
    if (linking && !buffer) return nullptr;
    tshx *const record = existing ? existing : new_record(protocol, port);
    if (!record || !linking) return record;

    // Other threads look for the record through the handle, so the buffer is shown to them only with its link.
    link(buffer.get(), record);
    tessary_core_free(std::atomic_ref(handle->hostname).exchange(buffer.release()));
    return record;
}

void unlink_tshx(TessaryServerHandle *handle)
{
    char *const tag = handle->hostname + std::strlen(handle->hostname) + 1;
    for (std::size_t i = 0; i < tag_size; ++i) write(tag[i], '!');
}

void release_tshx(tshx *record)
{
    for (int32 i = 0; i < record->core_count; ++i) {
        tessary_core_free(record->core_names[i]);
        tessary_core_free(record->core_values[i]);
    }
    for (char **const texts : {record->core_names, record->core_values}) tessary_core_free(texts);
    for (char *const text : {record->protocol, record->application_name, record->application_key, record->client_key,
                             record->client_version, record->dump_file})
        tessary_core_free(text);
    for (osa_mutex *const signal : {record->fbsignal, record->event_channel_signal}) osa_mutex_destroy(signal);
    tessary_core_free(record);
}

} // namespace zorp10
