#include "handles.h"

#include <atomic>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

#include "connection.h"
#include "events.h"

namespace zorpcore {

namespace {

constexpr char link_tag[] = {'t', 's', 'h', 'x'};
constexpr char no_link_tag[] = {'!', '!', '!', '!'};
constexpr std::uintptr_t link_boundary = 32;

struct Binding {
    std::int32_t connection = 0; // 0: between two of them
    TessaryServerHandle *handle = nullptr;
    tshx *record = nullptr;
    std::shared_ptr<EventChannel> events;
    std::unordered_set<TessaryServerHandle *> copies; // they follow the handle to its next connection
};

// Never destroyed: connections may break while the process exits.
struct Bindings {
    std::mutex lock;
    std::unordered_map<const TessaryServerHandle *, Binding> by_handle;
    // Every copy, of which an application may keep very many. NULL: it is cut off.
    std::unordered_map<const TessaryServerHandle *, Binding *> by_copy;
};
Bindings &all()
{
    static Bindings *const all = new Bindings;
    return *all;
}

// The handle's own, or that of the one it is a copy of. NULL: neither.
Binding *find_binding(const TessaryServerHandle *handle)
{
    if (const auto own = all().by_handle.find(handle); own != all().by_handle.end()) return &own->second;
    const auto copied = all().by_copy.find(handle);
    return copied == all().by_copy.end() ? nullptr : copied->second;
}

// False when there is no memory for it.
bool add_copy(Binding *binding, TessaryServerHandle *copy)
try {
    all().by_copy.emplace(copy, binding);
    if (binding) binding->copies.insert(copy);
    return true;
} catch (const std::bad_alloc &) {
    return false;
}

// They outlive it, and belong to no connection from now on.
void cut_off_copies(Binding &binding)
{
    for (const TessaryServerHandle *const copy : binding.copies) all().by_copy.at(copy) = nullptr;
    binding.copies.clear();
}

Binding dissolve(Binding &binding)
{
    cut_off_copies(binding);
    return std::exchange(binding, {});
}

// Other threads use the handle's plain fields at the same time.
template <class Field>
Field read(Field &field)
{
    return std::atomic_ref(field).load(std::memory_order_relaxed);
}
template <class Field>
void write(Field &field, Field value)
{
    std::atomic_ref(field).store(value, std::memory_order_relaxed);
}

// Both or neither. False: there is no memory.
bool copy_credentials(const char *username, const char *password, char **username_copy, char **password_copy)
{
    *username_copy = tessary_core_strdup(username);
    *password_copy = tessary_core_strdup(password);
    if ((!username || *username_copy) && (!password || *password_copy)) return true;
    tessary_core_free(std::exchange(*username_copy, nullptr));
    tessary_core_free(std::exchange(*password_copy, nullptr));
    return false;
}

// Without a link: the record goes when its handle is disconnected, which may be before the copy does.
char *copy_host(const char *host)
{
    if (!host) return nullptr;
    const std::size_t size = std::strlen(host) + 1;
    auto *const copy = static_cast<char *>(tessary_core_malloc(static_cast<int32>(size + sizeof no_link_tag)));
    if (!copy) return nullptr;
    std::memcpy(copy, host, size);
    std::memcpy(copy + size, no_link_tag, sizeof no_link_tag);
    return copy;
}

// False when there is no memory for a part of it.
bool fill_copy(TessaryServerHandle *copy, TessaryServerHandle *source)
{
    const std::lock_guard lock(all().lock);
    const char *const host = read(source->hostname);
    copy->hostname = copy_host(host);
    if (host && !copy->hostname) return false;
    if (!copy_credentials(source->username, source->password, &copy->username, &copy->password)) return false;
    copy->uid = read(source->uid);
    copy->timeout_seconds = read(source->timeout_seconds);
    copy->trpc_version = read(source->trpc_version);
    copy->encrypted = read(source->encrypted);
    copy->last_call = read(source->last_call);
    copy->self = copy;
    return add_copy(find_binding(source), copy);
}

std::shared_ptr<Connection> connection_of(TessaryServerHandle *handle)
{
    return handle ? Connection::find(read(handle->uid)) : nullptr;
}

} // namespace

void signal_break(std::int32_t connection)
{
    const std::lock_guard lock(all().lock);
    for (const auto &[handle, binding] : all().by_handle)
        if (binding.connection == connection && binding.record && binding.record->fbsignal)
            osa_mutex_give(binding.record->fbsignal);
}

} // namespace zorpcore

using namespace zorpcore;

// The host text, its NUL, four characters that tell whether a link follows, and on the next boundary the link.
tshx *tessary_get_tshx(TessaryServerHandle *handle)
{
    char *const host = handle ? read(handle->hostname) : nullptr;
    if (!host) return nullptr;
    char *after = host + std::strlen(host) + 1;
    for (const char letter : link_tag)
        if (std::atomic_ref(*after++).load(std::memory_order_acquire) != letter) return nullptr;
    const auto address = reinterpret_cast<std::uintptr_t>(after);
    after += (link_boundary - address % link_boundary) % link_boundary;
    return std::atomic_ref(*reinterpret_cast<tshx **>(after)).load(std::memory_order_relaxed);
}

void tessary_set_connection(TessaryServerHandle *handle, int32 uid)
{
    const std::lock_guard lock(all().lock);
    const auto found = all().by_handle.find(handle);
    const bool goes_on = found != all().by_handle.end() && !found->second.connection && found->second.events;
    if (goes_on) found->second.events->answer_to(uid);
    write(handle->uid, uid);
}

void tessary_init_packager(TessaryServerHandle *handle, tshx *record)
{
    const auto connection = connection_of(handle);
    if (!connection) return;
    std::shared_ptr<EventChannel> events;
    Binding abandoned;
    {
        const std::lock_guard lock(all().lock);
        Binding &binding = all().by_handle[handle];
        // A record whose connection broke was used again without a disconnect: what it had is nobody's any more.
        if (binding.connection) abandoned = dissolve(binding);
        if (!binding.events) binding.events = std::make_shared<EventChannel>();
        binding.connection = connection->number();
        binding.handle = handle;
        binding.record = record;
        for (TessaryServerHandle *const copy : binding.copies) {
            write(copy->uid, read(handle->uid));
            write(copy->trpc_version, read(handle->trpc_version));
        }
        events = binding.events;
    }
    if (abandoned.events) abandoned.events->end();
    if (abandoned.connection != connection->number()) Connection::close(abandoned.connection);
    events->adopt(connection->number());
}

void tessary_renew_interests(TessaryServerHandle *handle)
{
    if (const auto events = EventChannel::find(read(handle->uid))) events->renew_interests();
}

void tessary_uninit_packager(TessaryServerHandle *handle, tshx *, int32 killpack)
{
    std::shared_ptr<EventChannel> ended;
    {
        const std::lock_guard lock(all().lock);
        const auto found = all().by_handle.find(handle);
        if (found == all().by_handle.end()) return;
        found->second.connection = 0;
        found->second.record = nullptr;
        if (killpack) {
            ended = dissolve(found->second).events;
            all().by_handle.erase(found);
        }
    }
    if (ended) ended->end();
}

int32 tessary_check_for_existing_server_handle(TessaryServerHandle *handle)
{
    std::int32_t number = 0;
    {
        const std::lock_guard lock(all().lock);
        if (const Binding *const binding = find_binding(handle)) number = binding->connection;
    }
    const auto connection = number ? Connection::find(number) : nullptr;
    return connection && !connection->lost();
}

void tessary_set_encrypted(TessaryServerHandle *handle, int32 encrypted)
{
    const std::lock_guard lock(all().lock);
    const Binding *const binding = find_binding(handle);
    write((binding ? binding->handle : handle)->encrypted, encrypted);
    if (!binding) return;
    for (TessaryServerHandle *const copy : binding->copies) write(copy->encrypted, encrypted);
}

int32 tessary_get_server_status_event(TessaryServerHandle *handle, int32 seconds)
{
    const auto connection = connection_of(handle);
    if (!connection) return ZORPCORE_NO_CONNECTION;
    return connection->wait_for_status(in_seconds(seconds)) ? 0 : ZORPCORE_NO_REPLY;
}

int32 tessary_lookup_con_handle(TessaryServerHandle *handle)
{
    return handle ? trpc_get_con_handle(read(handle->uid)) : ZORPCORE_NO_CONNECTION;
}

int32 trpc_blocking_CON_report_event(TessaryServerHandle *handle, int32 con_handle, zorpcore_report *report, int32)
{
    const auto connection = connection_of(handle);
    if (!connection) return ZORPCORE_NO_CONNECTION;
    if (!report || report->data_length < 0) return ZORPCORE_MALFORMED;
    const bool has_data = report->data;
    const View data(static_cast<const char *>(report->data), has_data ? static_cast<std::size_t>(report->data_length) : 0);
    try {
        return connection->report(con_handle, {report->code, report->sub_state, report->value, report->index, has_data, data},
                                  in_seconds(own_call_seconds));
    } catch (const std::bad_alloc &) {
        return ZORPCORE_MALFORMED;
    }
}

int32 tessary_is_pipe(TessaryServerHandle *) { return 0; } // every connection runs over a socket

int32 tessary_copy_credentials(TessaryServerHandle *handle, char **username, char **password)
{
    const std::lock_guard lock(all().lock);
    return copy_credentials(handle->username, handle->password, username, password) ? 0 : TESSARY_RESULT_SYSTEM_ERROR;
}

int32 tessary_replace_credentials(TessaryServerHandle *handle, const char *username, const char *password)
{
    char *new_username = nullptr;
    char *new_password = nullptr;
    if (!copy_credentials(username, password, &new_username, &new_password)) return TESSARY_RESULT_SYSTEM_ERROR;
    {
        const std::lock_guard lock(all().lock);
        std::swap(handle->username, new_username);
        std::swap(handle->password, new_password);
    }
    tessary_core_free(new_username);
    tessary_core_free(new_password);
    return 0;
}

int32 tessary_duplicateTessaryServerHandle(TessaryServerHandle **destination, TessaryServerHandle *source)
{
    if (!destination) return TESSARY_RESULT_BAD_PARAM;
    *destination = nullptr;
    if (!source) return TESSARY_RESULT_OK;
    auto *const copy = static_cast<TessaryServerHandle *>(tessary_core_calloc(1, sizeof(TessaryServerHandle)));
    if (!copy) return TESSARY_RESULT_SYSTEM_ERROR;
    if (!fill_copy(copy, source)) {
        tessary_freeTessaryServerHandle(copy);
        return TESSARY_RESULT_SYSTEM_ERROR;
    }
    *destination = copy;
    return TESSARY_RESULT_OK;
}

void tessary_freeTessaryServerHandle(TessaryServerHandle *handle)
{
    if (!handle) return;
    {
        const std::lock_guard lock(all().lock);
        if (const auto entry = all().by_copy.extract(handle); entry && entry.mapped()) entry.mapped()->copies.erase(handle);
    }
    tessary_core_free(handle->hostname);
    tessary_core_free(handle->username);
    tessary_core_free(handle->password);
    tessary_core_free(handle);
}

TessaryServerHandle *tessary_original_of(TessaryServerHandle *handle)
{
    const std::lock_guard lock(all().lock);
    const auto copy = all().by_copy.find(handle);
    if (copy == all().by_copy.end()) return handle;
    return copy->second ? copy->second->handle : nullptr;
}

void tessary_cut_off_copies(TessaryServerHandle *handle)
{
    const std::lock_guard lock(all().lock);
    if (const auto found = all().by_handle.find(handle); found != all().by_handle.end()) cut_off_copies(found->second);
}
