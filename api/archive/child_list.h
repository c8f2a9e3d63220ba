// The file that says which directory of a container's archive holds which child: a line for each, with the job ID that it had,
// a blank, and the directory's name.
#pragma once

#include "api/archive/local_disk.h"

namespace zorp10::archive {

struct ChildLine {
    std::string job_id;
    std::string directory;
};
using ChildList = std::vector<ChildLine>;

// Whether a line with this ID could be read back.
bool fits_child_list(std::string_view job_id);

// The directory's path ends with "/".
TessaryResult write_child_list(const std::string &directory, const ChildList &children);
// The lines before the first bad one. Nothing: the file can't be opened.
std::optional<ChildList> read_child_list(const std::string &directory);

} // namespace zorp10::archive
