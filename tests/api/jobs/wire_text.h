// A message's bytes, written with '|' for each NUL.
#pragma once

#include <algorithm>
#include <string>

inline std::string wire(std::string text)
{
    std::ranges::replace(text, '|', '\0');
    return text;
}
