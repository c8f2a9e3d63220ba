#include "api/shared/paths.h"

#include <cerrno>
#include <memory>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include "api/shared/results.h"
#include "api/shared/texts.h"

namespace zorp10 {
namespace {

struct CloseFolder {
    void operator()(DIR *folder) const { closedir(folder); }
};

bool remove_entry(int parent, const char *name);

// By descriptors, so that a folder which is swapped for a link meanwhile leads nowhere else.
void empty_folder(int parent, const char *name)
{
    const int descriptor = openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (descriptor < 0) return;
    const std::unique_ptr<DIR, CloseFolder> folder(fdopendir(descriptor));
    if (!folder) close(descriptor);
    while (const dirent *const entry = folder ? readdir(folder.get()) : nullptr)
        if (is_plain_name(entry->d_name)) remove_entry(descriptor, entry->d_name);
}

bool remove_entry(int parent, const char *name)
{
    if (unlinkat(parent, name, 0) == 0 || errno == ENOENT || errno == ENOTDIR) return true;
    empty_folder(parent, name);
    return unlinkat(parent, name, AT_REMOVEDIR) == 0; // fails if anything in it was left
}

} // namespace

bool is_plain_name(std::string_view name) { return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos; }

std::optional<std::string> path_in(std::string_view folder, const char *name, std::string_view separator)
{
    if (!name || !is_plain_name(name)) return std::nullopt;
    return std::string(folder).append(separator).append(name);
}

bool remove_tree(std::string_view path)
{
    path = path.substr(0, path.find_last_not_of('/') + 1); // with a final slash the system would follow a link
    return is_plain_name(path.substr(path.rfind('/') + 1)) && remove_entry(AT_FDCWD, std::string(path).c_str());
}

TemporaryDirectory::TemporaryDirectory(TessarySessionHandle *files, AfterFailure after_failure)
    : files_(files), result_(FT_mktmpdir(files, path_.out(), nullptr))
{
    const bool is_named = !is_blank(path_.get());
    if (!is_named || (failed(result_) && after_failure == AfterFailure::leave)) path_.reset();
    if (!is_named) result_ = first_failure(result_, TESSARY_RESULT_PROTOCOL_ERROR);
}

TessaryResult TemporaryDirectory::remove()
{
    const Text path = std::move(path_);
    return path ? FT_rmrfdir(files_, path.get(), nullptr) : TESSARY_RESULT_OK;
}

} // namespace zorp10
