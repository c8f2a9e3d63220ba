// The server's temporary directory has one name in file transfer and another in the configuration service.
#pragma once

#include <cstring>
#include <optional>
#include <string>

namespace zorp10 {

inline constexpr char transfer_root[] = "/not-scsi0/";
inline constexpr char service_root[] = "/scsi0/";

// The path from its first `kept` on, below the root. Nothing for a path that is NULL or doesn't hold that.
inline std::optional<std::string> moved_below(const char *root, const char *path, const char *kept)
{
    const char *const rest = path ? std::strstr(path, kept) : nullptr;
    return rest ? std::optional(std::string(root) + rest) : std::nullopt;
}

} // namespace zorp10
