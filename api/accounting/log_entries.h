// Entries of the job log while a body holds them. The call trace shows the release of each.
#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

using LogEntry = Owned<TessaryAttributes, freeTessaryAttributes>;
using LogEntries = OwnedArray<TessaryAttributes *, freeTessaryAttributes>;

// Moves an entry out of its array.
inline LogEntry take_entry(TessaryAttributes *&place) { return LogEntry(std::exchange(place, nullptr)); }

} // namespace zorp10
