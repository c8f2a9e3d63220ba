// What each type and each operation becomes: tables for the frame, and functions that hand their arguments to it.
#pragma once

#include "model.h"

namespace stubgen {

std::string tables(const Enumeration &enumeration);
std::string tables(const Record &record);
std::string tables(const Operation &operation);

std::string functions(const Operation &operation);
std::string plain_function(const Operation &function);
std::string prototypes(const Operation &operation); // of its layers, without the one that is called first

} // namespace stubgen
