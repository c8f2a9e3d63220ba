#include "api/clock/zone_matching.h"

#include <algorithm>
#include <cstdlib>

namespace zorp10 {
namespace {

constexpr int64 hour = 60;
constexpr std::size_t scored_bytes = 63;

// The best first.
std::vector<ZoneKey> keys_to_try(ZoneKey own, bool exact)
{
    std::vector<ZoneKey> keys{own};
    if (!exact) {
        const int32 other_flag = !own.flag;
        const int64 whole_hours = own.offset / hour * hour;
        keys.push_back({own.offset, other_flag});
        for (const int32 flag : {own.flag, other_flag})
            for (const int64 offset : {whole_hours, whole_hours + hour, whole_hours - hour}) keys.push_back({offset, flag});
    }
    if (std::abs(own.offset) == 12 * hour) keys.push_back({-own.offset, own.flag}); // across the date line the clocks agree
    return keys;
}

std::string scored_part(std::string_view name)
{
    std::string part(name);
    std::erase(part, '_');
    return part.substr(0, scored_bytes);
}

// The most bytes that are equal when the rest of one text, from any place on, is laid against the beginning of the other.
int32 best_overlap(std::string_view shifted, std::string_view other)
{
    int32 best = 0;
    for (; !shifted.empty(); shifted.remove_prefix(1)) {
        int32 equal = 0;
        for (std::size_t i = 0; i < std::min(shifted.size(), other.size()); ++i) equal += shifted[i] == other[i];
        best = std::max(best, equal);
    }
    return best;
}

int32 match_level(std::string_view one, std::string_view other)
{
    return std::max(best_overlap(one, other), best_overlap(other, one));
}

const std::string &most_like(std::string_view name, const ZoneGroup &group)
{
    const std::string wanted = scored_part(name);
    return *std::ranges::max_element(group.names, {}, [&](const auto &other) { return match_level(wanted, scored_part(other)); });
}

} // namespace

TessaryResult best_match(std::string_view name, const ZoneTree &source, const ZoneTree &target, bool exact, ZoneMatch &match)
{
    const auto from =
        std::ranges::find_if(source, [&](const ZoneGroup &group) { return std::ranges::count(group.names, name) > 0; });
    if (from == source.end()) return TESSARY_RESULT_KEY_NOT_FOUND;
    for (const ZoneKey key : keys_to_try(from->key, exact)) {
        const auto to = std::ranges::find(target, key, &ZoneGroup::key);
        if (to == target.end()) continue;
        match = {most_like(name, *to), from->key, key};
        return TESSARY_RESULT_OK;
    }
    return TESSARY_RESULT_VALUE_NOT_FOUND;
}

} // namespace zorp10
