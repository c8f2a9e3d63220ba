// Reading a key as a server sends it: it may lack either array whatever its count says, and hold NULL anywhere.
#pragma once

#include <optional>
#include <vector>

#include "api/shared/owned.h"

namespace zorp10 {

// One value of a key, as long as the key lives. What isn't there is NULL, or a word of 0.
struct KeyValue {
    const char *name;
    const TessaryAttributes *attributes;
    int32 flags;

    bool is_named(std::string_view wanted) const { return name && wanted == name; }
    bool has(TessaryAttributeFlag flag) const { return (flags & flag) != 0; }
};

std::vector<KeyValue> values_of(const TessaryKey &key);

// The first that has the name.
std::optional<KeyValue> value_named(std::span<const KeyValue> values, std::string_view name);

struct KeyTree {
    Owned<TessaryKey> key;
    Text scopes;

    // One remote call, without trace or repetition. After result 0 there is a key; its scopes may still be missing.
    TessaryResult read(TessarySessionHandle *session, int32 device_index, const char *name);
};

} // namespace zorp10
