#include "api/localisation/width.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <span>

#include "api/localisation/width_tables.h"
#include "layers.h"

namespace zorp10 {
namespace {

bool bisearch(int32 character, std::span<const Interval> table)
{
    if (character < table.front().first || character > table.back().last) return false;
    return std::ranges::lower_bound(table, character, {}, &Interval::last)->first <= character;
}

} // namespace

int32 character_width(int32 character)
{
    if (character == 0) return 0;
    if (character < 0x20 || (character >= 0x7F && character <= 0x9F)) return -1;
    if (bisearch(character, combining)) return 0;
    return bisearch(character, double_width) ? 2 : 1;
}

int32 east_asian_character_width(int32 character) { return bisearch(character, ambiguous) ? 2 : character_width(character); }

int32 string_width(const char *text, std::size_t most, int32 (*width_of)(int32))
{
    int64 total = 0;
    for (int32 character; most > 0; --most, text += sizeof character) {
        std::memcpy(&character, text, sizeof character);
        if (character == 0) break;
        const int32 width = width_of(character);
        if (width < 0) return -1;
        total += width;
    }
    return static_cast<int32>(std::min<int64>(total, std::numeric_limits<int32>::max()));
}

} // namespace zorp10

TessaryResult trpc_blocking_LOCL_wcswidth(const char *input_string, int32 input_size, int32 *width)
{
    if (!input_string || !width) return TESSARY_RESULT_BAD_PARAM;
    *width = zorp10::string_width(input_string, static_cast<std::size_t>(input_size)); // a negative count becomes no limit
    return TESSARY_RESULT_OK;
}
