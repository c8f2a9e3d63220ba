#include "api/archive/local_disk.h"

#include <cerrno>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "api/shared/local_files.h"
#include "api/shared/paths.h"

namespace zorp10::archive {
namespace {

struct CloseFolder {
    void operator()(DIR *folder) const { closedir(folder); }
};
using OpenFolder = std::unique_ptr<DIR, CloseFolder>;

bool remove_entry(int parent, const char *name);

// By descriptors, so that a folder which is swapped for a link meanwhile leads nowhere else.
void empty_folder(int parent, const char *name)
{
    const int descriptor = openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (descriptor < 0) return;
    const OpenFolder folder(fdopendir(descriptor));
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

DirectoryEntry entry_in(DIR *directory, const char *name)
{
    struct stat status {};
    if (fstatat(dirfd(directory), name, &status, 0) != 0) return {.name = name};
    return {.name = name,
            .kind = S_ISDIR(status.st_mode) ? DirectoryEntry::Kind::directory : DirectoryEntry::Kind::file,
            .size = status.st_size,
            .changed = static_cast<uint64>(status.st_mtime)};
}

} // namespace

std::optional<Listing> list_directory(const std::string &path)
{
    const OpenFolder directory(opendir(path.c_str()));
    if (!directory) return std::nullopt;
    Listing listing;
    while (const dirent *const found = (errno = 0, readdir(directory.get()))) {
        if (!is_plain_name(found->d_name)) continue;
        listing.entries.push_back(entry_in(directory.get(), found->d_name));
        if (listing.entries.back().kind == DirectoryEntry::Kind::unknown) listing.whole = false;
    }
    if (errno != 0) listing.whole = false;
    return listing;
}

TessaryResult write_file(const std::string &path, std::string_view bytes, TessaryResult if_not_opened)
{
    LocalFile file = open_unbuffered(path.c_str(), "we");
    if (!file) return if_not_opened;
    const bool written = std::fwrite(bytes.data(), 1, bytes.size(), file.get()) == bytes.size();
    return written && close_local(std::move(file)) ? TESSARY_RESULT_OK : writing_failed();
}

bool copy_file(LocalEnd from, const std::string &to)
{
    constexpr int32 piece_size = 131072;
    const auto buffer = std::make_unique_for_overwrite<char[]>(piece_size);
    LocalFile copy = open_unbuffered(to.c_str(), "we");
    if (!copy || !from) return false;
    while (const int32 size = from.read(buffer.get(), piece_size))
        if (size < 0 || std::fwrite(buffer.get(), static_cast<std::size_t>(size), 1, copy.get()) != 1) return false;
    return close_local(std::move(copy));
}

TessaryResult sync_to_disk(const std::string &path)
{
    // Some shares refuse to sync a file that is open for reading only. A directory can't be opened otherwise.
    LocalFile entry = open_local(path.c_str(), "r+e");
    if (!entry) entry = open_local(path.c_str(), "re");
    if (entry && fsync(fileno(entry.get())) == 0) return TESSARY_RESULT_OK;
    // Not every file system can sync a directory, and one that takes new entries may not be readable.
    const bool cannot_be_asked = path.ends_with('/') && (errno == EINVAL || errno == EACCES);
    return cannot_be_asked ? TESSARY_RESULT_OK : writing_failed();
}

bool remove_tree(const std::string &path) noexcept
try {
    const std::string entry = without_slashes(path); // with a final slash the system would follow a link
    return is_plain_name(entry.substr(entry.rfind('/') + 1)) && remove_entry(AT_FDCWD, entry.c_str());
} catch (const std::bad_alloc &) {
    return false;
}

} // namespace zorp10::archive
