#include "api/settings/scope_keys.h"

#include "api/shared/outcome.h"
#include "api/shared/session.h"

using namespace zorp10;

namespace {

using Texts = OwnedArray<char *>;

// As many as there are keys, however many the server sends. A refusal leaves them all without one.
TessaryResult read_defaults(TessarySessionHandle *session, const Texts &keys, Texts &defaults)
{
    Texts sent;
    const TessaryResult read = ask(ATTR_getMultipleDefaults, session, 0, keys.get(), sent.out(), keys.count(), sent.count_out());
    std::ranges::swap_ranges(defaults, sent);
    return failure_if_unknown(read);
}

} // namespace

ScopeKeys zorp10::read_scope_keys(TessaryServerHandle *server, const char *scope, bool with_defaults)
{
    Session session(server, ATTR_openSession, ATTR_closeSession);
    if (failed(session.result())) return {session.result(), session.result()};

    Texts keys;
    TessaryResult listing = ask(ATTR_getAttributeKeys, session, 0, scope, keys.out(), nullptr, nullptr, keys.count_out());
    listing = with_output(listing, keys.is_whole());
    Texts defaults = with_defaults && keys.size() > 0 ? Texts::of_zeros(keys.size()) : Texts();
    if (defaults.get()) listing = first_failure(listing, read_defaults(session, keys, defaults));
    return {listing, session.close(), std::move(keys), std::move(defaults)};
}

TessaryResult get_interesting_keys2(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count,
                                    const char *scope)
try {
    clear(keys, count);
    if (!keys || !count) return TESSARY_RESULT_BAD_PARAM;
    ScopeKeys read = read_scope_keys(server_handle, scope, defaults != nullptr);
    if (read.keys.size() > 0) {
        read.defaults.hand_to(defaults);
        read.keys.hand_to(keys, count);
    }
    return read.session;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR;
}
