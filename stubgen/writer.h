// Writes what the library is built from: one source file a family, the header that declares all layers, and the list of
// remote calls for the stand-in print server.
#pragma once

#include "model.h"

namespace stubgen {

struct File {
    std::string name;
    std::string text;
};

std::vector<File> write(const Model &model);

} // namespace stubgen
