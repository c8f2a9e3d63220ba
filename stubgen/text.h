// Puts texts together.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

namespace stubgen {

// Puts the values in the places of their @names@.
inline std::string fill(std::string_view text, std::initializer_list<std::pair<std::string_view, std::string>> values)
{
    std::string filled;
    for (;;) {
        const std::size_t begin = text.find('@');
        filled += text.substr(0, begin);
        if (begin == text.npos) return filled;
        const std::size_t end = text.find('@', begin + 1);
        const std::string_view name = text.substr(begin + 1, end - begin - 1);
        filled += std::ranges::find(values, name, [](const auto &value) { return value.first; })->second;
        text.remove_prefix(end + 1);
    }
}

inline std::string when(bool condition, const std::string &text) { return condition ? text : ""; }

} // namespace stubgen
