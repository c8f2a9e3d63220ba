#include "api/archive/working_directory.h"

#include <cerrno>

#include <unistd.h>

#include "api/archive/directory.h"

namespace zorp10::archive {

TessaryResult WorkingDirectory::make()
{
    // Another process that uses it too may remove it between the two steps, which says nothing of whose it was.
    for (int attempts_left = 100; attempts_left > 0; --attempts_left) {
        if (wu_mkdir(path_.c_str(), 0700, false) == 0) {
            made_.emplace(path_);
            return TESSARY_RESULT_OK;
        }
        if (errno != EEXIST || is_ours()) return TESSARY_RESULT_OK;
        if (errno != ENOENT) break; // else it had gone when is_ours() looked
    }
    return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

void WorkingDirectory::remove_if_empty()
{
    if (is_ours()) rmdir(path_.c_str());
    if (!is_ours()) made_.reset();
}

bool WorkingDirectory::is_ours() const
{
    struct stat status {};
    if (lstat(path_.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return false;
    return status.st_uid == geteuid() || (made_ && made_->is(status));
}

} // namespace zorp10::archive
