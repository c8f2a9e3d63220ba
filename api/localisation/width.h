// How many columns of a display a text takes.
#pragma once

#include <cstddef>

#include <zorp10/common.h>

namespace zorp10 {

// 0, 1 or 2; -1 for a control character.
int32 character_width(int32 character);
// The same where characters of ambiguous width, Greek and Cyrillic letters among them, take two columns.
int32 east_asian_character_width(int32 character);

// Of 32-bit characters, which need not be aligned, up to one that is 0 and at most so many. -1 with a control character.
int32 string_width(const char *text, std::size_t most, int32 (*width_of)(int32) = character_width);
inline int32 east_asian_string_width(const char *text, std::size_t most)
{
    return string_width(text, most, east_asian_character_width);
}

} // namespace zorp10
