#pragma once

#include <optional>

#include "api/archive/own_files.h"

namespace zorp10::archive {

// One whose name is easily guessed, and that may lie where everybody can write. It is ours if it is this user's, or if we have
// made it: on some shares all entries belong to one user. A link to it isn't.
class WorkingDirectory {
public:
    // The path has no final slash, with which the system would follow a link.
    explicit WorkingDirectory(const std::string &path) : path_(path) {}

    // A failure: there is something that isn't ours. That it can't be made shows when the first file is written.
    TessaryResult make();
    void remove_if_empty(); // one that stays is still known to be ours
    bool is_ours() const;

private:
    const std::string path_;
    std::optional<PinnedEntry> made_; // as long as we hold on to it, no other can be taken for it
};

} // namespace zorp10::archive
