#pragma once

#include <optional>
#include <string>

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

// While it lives, no other call of this process has a turn at the same path. False when none has come before the cancel or within
// the seconds: the call that has it may be waiting for this one, in a callback.
class Turn {
public:
    Turn(const std::string &path, int32 seconds, TessaryNBTicket *ticket);
    ~Turn();
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

    explicit operator bool() const { return has_come_; }

private:
    const std::string path_;
    bool has_come_;
};

} // namespace zorp10::archive
