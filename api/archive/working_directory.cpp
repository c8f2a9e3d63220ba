#include "api/archive/working_directory.h"

#include <cerrno>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>

#include <unistd.h>

#include "api/archive/directory.h"

namespace zorp10::archive {
namespace {

struct Turns {
    std::mutex mutex;
    std::condition_variable changed;
    std::set<std::string> taken;
};
Turns &turns = *new Turns; // never destroyed: a call may run on while the process exits

// The same for each way to write the path. What it names comes and goes meanwhile, so only the folder is looked at.
std::string canonical(const std::filesystem::path &path)
{
    std::error_code failure;
    const auto folder = std::filesystem::canonical(path.parent_path(), failure);
    return failure ? path : folder / path.filename();
}

} // namespace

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

Turn::Turn(const std::string &path, int32 seconds, TessaryNBTicket *ticket) : path_(canonical(path))
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    std::unique_lock held(turns.mutex);
    do {
        has_come_ = turns.changed.wait_for(held, std::chrono::milliseconds(50), [&] { return turns.taken.insert(path_).second; });
    } while (!has_come_ && !nb_is_canceled(ticket) && std::chrono::steady_clock::now() < end);
}

Turn::~Turn()
{
    if (!has_come_) return;
    const std::lock_guard held(turns.mutex);
    turns.taken.erase(path_);
    turns.changed.notify_all();
}

} // namespace zorp10::archive
