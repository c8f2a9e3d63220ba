#include "api/settings/scope_keys.h"

#include "api/shared/owned.h"
#include "api/shared/results.h"
#include "api/shared/session.h"

using namespace zorp10;

namespace {

using Texts = OwnedArray<char *>;

// As many as there are keys, however many the server sends.
Texts defaults_of(TessarySessionHandle *session, const Texts &keys)
{
    Texts sent;
    ATTR_getMultipleDefaults(session, 0, keys.get(), sent.out(), keys.count(), sent.count_out(), nullptr);
    Texts defaults = Texts::of_zeros(keys.size());
    std::ranges::swap_ranges(defaults, sent);
    return defaults;
}

} // namespace

TessaryResult get_interesting_keys2(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count,
                                    const char *scope)
try {
    clear(keys, count);
    if (!keys || !count) return TESSARY_RESULT_BAD_PARAM;
    Session session(server_handle, ATTR_openSession, ATTR_closeSession);
    if (failed(session.result())) return session.result();

    Texts listed;
    ATTR_getAttributeKeys(session, 0, scope, listed.out(), nullptr, nullptr, listed.count_out(), nullptr);
    if (listed.size() > 0) {
        if (defaults) defaults_of(session, listed).hand_to(defaults);
        listed.hand_to(keys, count);
    }
    return session.close();
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR;
}
