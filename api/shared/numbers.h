// Decimal numbers in texts from outside, read alike whatever locale the application has set.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>

#include "api/shared/texts.h"

namespace zorp10 {

// Takes the number with which the text begins off it, with the blanks and the sign before it. Nothing, and the text stays: there
// is none, or it doesn't fit the type.
template <class Number>
std::optional<Number> take_number(std::string_view &text)
{
    std::string_view rest = without_leading_space(text);
    if (rest.starts_with('+') && !rest.starts_with("+-")) rest.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
    if (error != std::errc()) return std::nullopt;
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    return number;
}

// The same, whatever follows it. NULL holds none.
template <class Number>
std::optional<Number> leading_number(const char *text)
{
    std::string_view rest = text ? text : "";
    return take_number<Number>(rest);
}

} // namespace zorp10
