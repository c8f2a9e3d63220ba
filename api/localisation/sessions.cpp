// Localisation sessions, and the caches that live as long as they are open.
#include "api/localisation/sessions.h"

#include <list>
#include <mutex>

#include "api/shared/results.h"
#include "services/original.h"

using namespace zorp10;

namespace {

struct locl_cache_node {
    const TessarySessionHandle *session;
    std::shared_ptr<const StringCache> cache;
};

// One lock guards both the count and the list. Neither it nor the list is ever destroyed: a worker may still be in a lookup when
// the last session closes or the process ends.
std::mutex locl_mutex;
int32 mutex_ref_count = 0;                               // open sessions, and one for LOCL_init. At 0 no cache is kept or found.
auto &locl_cache_tail = *new std::list<locl_cache_node>; // the newest first

void take_reference()
{
    const std::lock_guard held(locl_mutex);
    ++mutex_ref_count;
}

// A server may accept more closes than there were opens.
void give_reference()
{
    const std::lock_guard held(locl_mutex);
    if (mutex_ref_count > 0) --mutex_ref_count;
}

void link(const locl_cache_node &node)
{
    const std::lock_guard held(locl_mutex);
    if (mutex_ref_count > 0) locl_cache_tail.push_front(node);
}

void drop_caches(const TessarySessionHandle *session)
{
    const TessarySessionHandle *const record = BodyArguments::callers_record(session);
    std::list<locl_cache_node> dropped; // released after the lock, since that takes long
    const std::lock_guard held(locl_mutex);
    for (auto next = locl_cache_tail.begin(); next != locl_cache_tail.end();)
        if (const auto node = next++; node->session == record) dropped.splice(dropped.end(), locl_cache_tail, node);
}

} // namespace

std::shared_ptr<const StringCache> zorp10::cache_of(const TessarySessionHandle *session)
{
    const std::lock_guard held(locl_mutex);
    const auto node = std::ranges::find(locl_cache_tail, BodyArguments::callers_record(session), &locl_cache_node::session);
    return mutex_ref_count > 0 && node != locl_cache_tail.end() ? node->cache : nullptr;
}

TessaryResult trpc_blocking_LOCL_init(TessaryServerHandle *)
{
    const std::lock_guard held(locl_mutex);
    mutex_ref_count = std::max(mutex_ref_count, 1);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_LOCL_openSession(TessaryServerHandle *server_handle, int32 device_index, const char *locale,
                                             const char *encoding, TessarySessionHandle *handle, TessaryNBTicket *)
{
    const TessaryResult result = trpc_physical_LOCL_openSession(server_handle, device_index, locale, encoding, handle, nullptr);
    if (failed(result)) return result;
    // The record's last session may have left some: a close on a dead connection is refused before it gets to its body.
    drop_caches(handle);
    take_reference();
    return result;
}

TessaryResult trpc_blocking_LOCL_closeSession(TessarySessionHandle *handle, TessaryNBTicket *)
{
    const TessaryResult result = trpc_physical_LOCL_closeSession(handle, nullptr);
    drop_caches(handle);
    if (!failed(result)) give_reference();
    return result;
}

TessaryResult trpc_blocking_LOCL_cacheStrings(TessarySessionHandle *handle, TessaryNBTicket *)
{
    int32 count = 0;
    OwnedArray<char *> keys(&count), values(&count);
    const TessaryResult result = trpc_blocking_LOCL_getTree(handle, keys.out(), values.out(), &count, nullptr);
    if (failed(result) || keys.size() == 0 || values.size() == 0) return result;
    link({BodyArguments::callers_record(handle),
          std::make_shared<StringCache>(std::span(keys.begin(), keys.end()), std::span(values.begin(), values.end()))});
    return result;
}
