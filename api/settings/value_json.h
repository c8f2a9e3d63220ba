// The text in which a key's values travel: {"name": {"attribute": "text", ..., "unpublish": true}, ...}
#pragma once

#include <string>

#include "api/settings/key_tree.h"
#include "api/shared/attributes.h"

namespace zorp10 {

// All of them have names. An attribute without a key or a text has no form in it, and is left out.
Text json_of(std::span<const KeyValue> values);

struct ImportedValue {
    std::string name;
    AttributeList attributes; // never NULL; every key stands once and has a text
    bool unpublished;
};

struct ImportedValues {
    std::vector<ImportedValue> values; // up to the first fault
    bool sound;
};

ImportedValues values_from_json(const char *json);

} // namespace zorp10
