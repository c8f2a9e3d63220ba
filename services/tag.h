#pragma once

namespace zorp10 {

// Names this library to the core, at load time and with every remote call: always 25 characters.
inline constexpr char core_tag[] = "zorp10 client for Tessary";
static_assert(sizeof core_tag == 25 + 1);

} // namespace zorp10
