// The file in which a server has written down an archived job's attributes.
#pragma once

#include <string>

#include "api/shared/attributes.h"

namespace zorp10::archive {

// NULL: the directory has no such file, or nothing in it can be read.
AttributeList read_attribute_file(const std::string &directory);

} // namespace zorp10::archive
