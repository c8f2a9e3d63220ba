// What a restore may send of an archive's directory. Somebody else may have laid that out, and may still be changing it: a link
// would send the user's private files to the server, and a pipe or a device would never end.
#pragma once

#include <sys/stat.h>

#include "api/archive/local_disk.h"

namespace zorp10::archive {

// Holds on to what a path names now, without opening it and without following a link at its end.
class PinnedEntry {
public:
    explicit PinnedEntry(const std::string &path);
    ~PinnedEntry();
    PinnedEntry(const PinnedEntry &) = delete;
    PinnedEntry &operator=(const PinnedEntry &) = delete;

    // After TESSARY_RESULT_OK, path() is of a regular file.
    TessaryResult as_file() const;
    // After TESSARY_RESULT_OK it is of a directory. One that isn't there is TESSARY_RESULT_ITEM_NOT_FOUND.
    TessaryResult as_directory() const;

    // Leads to this very entry, whatever takes its name meanwhile. On a system without /proc it is the path that was given.
    std::string path() const;

    // Whether this is its status too.
    bool is(const struct stat &other) const;

private:
    const std::string name_;
    const int descriptor_;
    mode_t type_ = 0;
};

struct JobFiles {
    TessaryResult result = TESSARY_RESULT_OK; // TESSARY_RESULT_ITEM_NOT_FOUND: the directory can't be opened
    std::vector<DirectoryEntry> files{};      // all regular
    int64 total = 0;                          // for the progress, with a container's child list
};

// The files that make up the job. The directory's path ends with "/".
JobFiles job_files_in(const std::string &directory);

} // namespace zorp10::archive
