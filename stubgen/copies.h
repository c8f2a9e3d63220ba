// The operations that only copy or release a record. Their bodies are those of services/copies.h.
#pragma once

#include "model.h"

namespace stubgen {

// The definition of the function with this prototype. Stops at parameters that the body can't serve.
std::string supplied_body(const Operation &operation, const std::string &prototype);

} // namespace stubgen
