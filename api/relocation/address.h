#pragma once

#include <string>

#include <zorp10/common.h>

namespace zorp10::relocation {

// What another server has to call the destination. A name for this machine may mean something else there.
std::string address_for_others(const char *destination, TessaryServerHandle *connection);

} // namespace zorp10::relocation
