#include "api/archive/working_directory.h"

#include <cerrno>

#include <unistd.h>

#include "api/archive/directory.h"

namespace zorp10::archive {

TessaryResult WorkingDirectory::make()
{
    if (wu_mkdir(path_.c_str(), 0700, false) == 0)
        made_.emplace(path_);
    else if (errno == EEXIST && !is_ours())
        return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    return TESSARY_RESULT_OK;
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
