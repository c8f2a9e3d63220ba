#pragma once

#include <optional>
#include <string>

#include "api/relocation/relocation.h"

namespace zorp10::relocation {

struct Address {
    TessaryResult result;            // a failure: nothing is known, and a guess might send the jobs to another server
    std::optional<std::string> text; // none: the source would take it for an address of its own
};

// What the source server has to call the destination. A name for this machine may mean something else there.
Address address_for_source(const Route &route, TessaryServerHandle *destination);

} // namespace zorp10::relocation
