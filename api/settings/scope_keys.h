// The keys of one scope of device 0, for bodies that treat a job's settings by their kind.
#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

// What get_interesting_keys2 reads, for a body that has to tell an empty scope from one that can't be read.
struct ScopeKeys {
    TessaryResult listing; // of the session's open, or else of the keys' read, or else of the defaults' if that tells nothing
    TessaryResult session; // of its open, or else of its close
    OwnedArray<char *> keys{};
    OwnedArray<char *> defaults{};
};
ScopeKeys read_scope_keys(TessaryServerHandle *server, const char *scope, bool with_defaults);

} // namespace zorp10

ZORP_BEGIN

// Reads them in an attribute session of its own, and answers only for that session's open and close: a scope that can't be read
// has no keys. defaults may be NULL. Otherwise it gets one for each key, NULL where the server sent none, and stays as it is
// when there are no keys. A key may be NULL. Release both lists with freeStringList and the count, also after a failed close.
TessaryResult get_interesting_keys2(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count,
                                    const char *scope);

ZORP_END
