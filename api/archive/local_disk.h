// The client's own files and directories.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "api/shared/local_end.h"

namespace zorp10::archive {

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

bool copy_file(LocalEnd from, const std::string &to);

// Waits until a file, or the list of a directory's entries, is on the disk and not in memory only. A directory's path ends with
// "/".
TessaryResult sync_to_disk(const std::string &path);

// Removes a file, or a folder with all in it, and follows no link. What isn't there is no failure. False: something is
// left, or the path is empty, the root, or ends in "." or "..".
bool remove_tree(const std::string &path) noexcept;

} // namespace zorp10::archive
