// Copies of what an operation has handed out, for comparing. The originals are released.
#pragma once

#include <string>
#include <vector>

#include <zorp10/misc.h>

using Texts = std::vector<std::string>;

inline std::string taken(char *text)
{
    const std::string copy = text ? text : "NULL";
    tessary_free(text);
    return copy;
}

inline Texts taken(char **texts, int32 count)
{
    Texts copies;
    for (int32 i = 0; texts && i < count; ++i) copies.push_back(taken(texts[i]));
    tessary_free(texts);
    return copies;
}

template <class Number>
std::vector<Number> taken(Number *numbers, int32 count)
{
    const std::vector<Number> copies(numbers, numbers + count);
    tessary_free(numbers);
    return copies;
}
