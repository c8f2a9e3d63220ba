// Reads the marked headers. The grammar is strict: what it doesn't know ends the tool with file and line.
#pragma once

#include "model.h"

namespace stubgen {

std::string contents(const std::string &path);
void read_header(const std::string &path, Model &model);

} // namespace stubgen
