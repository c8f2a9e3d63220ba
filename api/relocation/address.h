#pragma once

#include <string>

#include <zorp10/common.h>

namespace zorp10::relocation {

struct Address {
    TessaryResult result; // a failure: nothing is known, and a guess might send the jobs to another server
    std::string text;
};

// What another server has to call the destination. A name for this machine may mean something else there.
Address address_for_others(const char *destination, TessaryServerHandle *connection);

} // namespace zorp10::relocation
