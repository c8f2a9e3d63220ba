// Texts by key: from the session's cache where it has them, else from the server.
#include "api/localisation/sessions.h"
#include "api/shared/fallback.h"
#include "api/shared/results.h"
#include "api/shared/two_waits.h"

using namespace zorp10;

namespace {

enum Lookup : int32 { answered = 0, ask_server = 1 };

Lookup locl_getCachedStringWithContext(TessarySessionHandle *handle, const char *context, const char *key, char **value)
try {
    if (!handle || !key || !value) return ask_server;
    clear(value);
    const auto cache = cache_of(handle);
    const char *const text = cache ? cache->find(context, key) : nullptr;
    if (!text) return ask_server;
    new_text(text).hand_to(value);
    return answered;
} catch (const std::bad_alloc &) {
    return ask_server;
}

// With a cache the batch is always answered. What that lacks is fetched text by text, and stays NULL when the fetch fails.
Lookup locl_getCachedStringsWithContext(TessarySessionHandle *handle, char **contexts, char **keys, char ***values, int32 count)
try {
    if (!handle || !keys || !values || count < 1) return ask_server;
    clear(values);
    const auto cache = cache_of(handle);
    if (!cache) return ask_server;

    TwoWaits waits(handle->server_handle);
    auto texts = OwnedArray<char *>::of_zeros(static_cast<std::size_t>(count));
    for (std::size_t i = 0; i < texts.size(); ++i) {
        if (!keys[i]) continue;
        const char *const context = contexts ? contexts[i] : nullptr;
        copy_of(cache->find(context, keys[i])).hand_to(&texts[i]);
        if (!texts[i]) waits.note(trpc_physical_LOCL_getStringWithContext(handle, context, keys[i], &texts[i], nullptr));
    }
    texts.hand_to(values);
    return answered;
} catch (const std::bad_alloc &) {
    return ask_server;
}

// What a reply brought is the caller's, whatever the result. A failure that brought nothing leaves the caller's place as it is.
template <class Owner, class Place>
TessaryResult deliver(TessaryResult result, Owner &fetched, Place *place)
{
    if (fetched.get() || !failed(result)) fetched.hand_to(place);
    return result;
}

} // namespace

TessaryResult trpc_blocking_LOCL_getString(TessarySessionHandle *handle, const char *key, char **value, TessaryNBTicket *)
{
    if (!value) return TESSARY_RESULT_BAD_PARAM;
    if (locl_getCachedStringWithContext(handle, nullptr, key, value) == answered) return TESSARY_RESULT_OK;
    return trpc_physical_LOCL_getString(handle, key, value, nullptr);
}

TessaryResult trpc_blocking_LOCL_getStringWithContext(TessarySessionHandle *handle, const char *context, const char *key,
                                                      char **value, TessaryNBTicket *)
{
    if (!value) return TESSARY_RESULT_BAD_PARAM;
    if (locl_getCachedStringWithContext(handle, context, key, value) == answered) return TESSARY_RESULT_OK;

    Text text;
    const auto with_context = [&] { return trpc_physical_LOCL_getStringWithContext(handle, context, key, text.out(), nullptr); };
    const auto by_key_alone = [&] { return trpc_blocking_LOCL_getString(handle, key, text.out(), nullptr); };
    return deliver(with_fallback(with_context, by_key_alone, text), text, value);
}

TessaryResult trpc_blocking_LOCL_getStrings(TessarySessionHandle *handle, char **keys, char ***values, int32 *num_keys,
                                            TessaryNBTicket *)
{
    if (!num_keys) return TESSARY_RESULT_BAD_PARAM;
    if (locl_getCachedStringsWithContext(handle, nullptr, keys, values, *num_keys) == answered) return TESSARY_RESULT_OK;
    return trpc_physical_LOCL_getStrings(handle, keys, values, num_keys, nullptr);
}

TessaryResult trpc_blocking_LOCL_getStringsWithContext(TessarySessionHandle *handle, char **contexts, char **keys, char ***values,
                                                       int32 *num_keys, TessaryNBTicket *)
{
    if (!num_keys) return TESSARY_RESULT_BAD_PARAM;
    if (locl_getCachedStringsWithContext(handle, contexts, keys, values, *num_keys) == answered) return TESSARY_RESULT_OK;

    OwnedArray<char *> texts(num_keys);
    char ***const place = values ? texts.out() : nullptr;
    const auto with_contexts = [&] {
        return trpc_physical_LOCL_getStringsWithContext(handle, contexts, keys, place, num_keys, nullptr);
    };
    const auto by_keys_alone = [&] { return trpc_blocking_LOCL_getStrings(handle, keys, place, num_keys, nullptr); };
    return deliver(with_fallback(with_contexts, by_keys_alone, texts, num_keys), texts, values);
}
