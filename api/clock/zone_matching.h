// Finds, for a time zone of one naming scheme, the one that fits best in another.
#pragma once

#include <compare>
#include <string>
#include <vector>

#include <zorp10/common.h>

namespace zorp10 {

struct ZoneKey {
    int64 offset; // minutes west of UTC; wide enough for an hour more or less than any server's
    int32 flag;   // of daylight-saving time

    auto operator<=>(const ZoneKey &) const = default;
};

struct ZoneGroup {
    ZoneKey key;
    std::vector<std::string> names; // at least one; of two that fit equally well the earlier is taken
};

// A naming scheme. No two groups have the same key, but a name may stand in several: then the first of them counts.
using ZoneTree = std::vector<ZoneGroup>;

ZoneTree get_java_zones();

struct ZoneMatch {
    std::string name;
    ZoneKey from;
    ZoneKey to;
};

// TESSARY_RESULT_KEY_NOT_FOUND: the source lacks the name. TESSARY_RESULT_VALUE_NOT_FOUND: nothing in the target is near enough.
TessaryResult best_match(std::string_view name, const ZoneTree &source, const ZoneTree &target, bool exact, ZoneMatch &match);

} // namespace zorp10
