// The ini file in which a sibling product keeps the servers that it knows.
#pragma once

#include <vector>

#include "api/discovery/servers.h"

namespace zorp10 {

std::vector<Server> read_ini_file(const char *path); // in the file's order; none without the file

} // namespace zorp10
