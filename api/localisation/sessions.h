#pragma once

#include <memory>

#include "api/localisation/string_cache.h"

namespace zorp10 {

// The newest cache that was built through this very record; a copy of it has none. It is searched without a lock.
std::shared_ptr<const StringCache> cache_of(const TessarySessionHandle *session);

} // namespace zorp10
