#pragma once

#include <algorithm>
#include <string>

// A message's bytes, written with '|' for each NUL.
inline std::string wire(std::string text)
{
    std::ranges::replace(text, '|', '\0');
    return text;
}
