// The client's own files and directories.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <zorp10/common.h>

#include "api/shared/texts.h"

namespace zorp10::archive {

inline std::string with_slash(std::string path) { return path.ends_with('/') ? path : path + '/'; }
inline std::string without_slashes(const std::string &path) { return path.substr(0, path.find_last_not_of('/') + 1); }

// Links count as what they lead to.
struct DirectoryEntry {
    enum class Kind { directory, file, unknown }; // a file is anything else whose status can be read

    std::string name;
    Kind kind = Kind::unknown;
    int64 size = 0;
    uint64 changed = 0; // in seconds since 1970
};

struct Listing {
    std::vector<DirectoryEntry> entries; // in the system's order
    bool whole = true;                   // false: there may be more, or one is of unknown kind
};

// Nothing, and errno says why: it can't be opened.
std::optional<Listing> list_directory(const std::string &path);

// Replaces a file of that name.
TessaryResult write_file(const std::string &path, std::string_view bytes,
                         TessaryResult if_not_opened = TESSARY_RESULT_SYSTEM_ERROR);

bool copy_file(const char *from, const std::string &to);

} // namespace zorp10::archive
