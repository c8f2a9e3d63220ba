// Paths, local and on the server, that hold names from outside.
#pragma once

#include <optional>
#include <string>

#include "api/shared/owned.h"

namespace zorp10 {

// Whether it names something directly in a folder: it isn't empty, "." or "..", and holds no "/".
bool is_plain_name(std::string_view name);

// Nothing for a name that is NULL or isn't plain. The three parts stand as they are given, doubled slashes included.
std::optional<std::string> path_in(std::string_view folder, const char *name, std::string_view separator = "/");

// At the path's end.
inline std::string with_slash(std::string path) { return path.ends_with('/') ? path : path + '/'; }
inline std::string without_slashes(const std::string &path) { return path.substr(0, path.find_last_not_of('/') + 1); }

// A new directory on the server, removed with all in it when the body leaves. Declare it after its session.
class TemporaryDirectory {
public:
    enum class AfterFailure { leave, remove }; // what becomes of one that the server names although it reports a failure

    TemporaryDirectory(TessarySessionHandle *files, AfterFailure after_failure);
    ~TemporaryDirectory();

    // Without a path, or with an empty one, it is TESSARY_RESULT_PROTOCOL_ERROR: that would be the server's root.
    TessaryResult result() const { return result_; }
    // After a good result. A file's name can be put right behind it.
    std::string path() const { return path_.get(); }

    // Takes the result of the call that has the server read from it, and gives it back. The directory stays while the server may
    // still be reading.
    TessaryResult note_reading(TessaryResult result);

private:
    TessarySessionHandle *const files_;
    Text path_;
    TessaryResult result_;
    bool stays_ = false;
};

} // namespace zorp10
