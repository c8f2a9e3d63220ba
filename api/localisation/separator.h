// The entry of a server's tree of texts that stands between those with a context and those without.
#pragma once

#include <string_view>

namespace zorp10 {

inline constexpr std::string_view separator_key = "here end the texts that belong to a context";
inline constexpr std::string_view separator_value = "from here on, it's just the key";

} // namespace zorp10
