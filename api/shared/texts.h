// Texts from outside, which may be NULL.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

namespace zorp10 {

inline constexpr std::string_view white_space = " \t\n\v\f\r"; // whatever locale the application has set

constexpr bool is_blank(const char *text) { return !text || !*text; }

// NULL equals nothing, not even NULL.
constexpr bool are_equal(const char *one, const char *other) { return one && other && std::string_view(one) == other; }

constexpr std::string_view without_leading_space(std::string_view text)
{
    return text.substr(std::min(text.find_first_not_of(white_space), text.size()));
}

// For a call that takes an array of texts.
inline std::vector<char *> pointers_to(std::vector<std::string> &texts)
{
    std::vector<char *> pointers;
    for (std::string &text : texts) pointers.push_back(text.data());
    return pointers;
}

} // namespace zorp10
