#include "api/archive/directory.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "api/shared/paths.h"
#include "zorpcore.h"

namespace zorp10::archive {
namespace {

constexpr std::size_t buffer_size = 1024;
constexpr char prefix[] = "Ovu";
constexpr std::size_t digit_count = 5;
constexpr int64 last_number = 0xFFFFF; // that has so many digits

std::string new_digits()
{
    char digits[digit_count + 1];
    std::snprintf(digits, sizeof digits, "%05x", static_cast<unsigned>(getWackyTime() & last_number));
    return digits;
}

std::string plain_name() { return prefix + new_digits(); }

// A title adds no level to the path, and no line to a child list.
std::string titled_name(std::string title)
{
    std::ranges::replace_if(
        title, [](char c) { return c == '/' || c == '\n' || c == '\r'; }, '_');
    return prefix + ('-' + title) + '-' + new_digits();
}

std::string printable(std::string name)
{
    std::ranges::replace_if(
        name, [](unsigned char c) { return c < 0x20 || c > 0x7E; }, '_');
    return name;
}

bool has_room(std::size_t taken) { return taken + std::strlen(prefix) + digit_count < buffer_size; }

} // namespace

bool has_room_for_archive(const std::string &folder) { return has_room(folder.size() + 1); }

NewDirectory make_archive_directory(const std::string &folder, const char *title, std::string_view suffix)
{
    const std::size_t taken = folder.size() + suffix.size();
    if (!has_room(taken)) return {"", ENAMETOOLONG};
    // 0, or why there is none of that name.
    const auto make = [&](const std::string &name) {
        return wu_mkdir((folder + name).append(suffix).c_str(), 0700, false) == 0 ? 0 : errno;
    };

    std::string name = titled_name(title ? title : "");
    if (taken + name.size() >= buffer_size) name = plain_name();
    int error = make(name);
    if (error) error = make(name = printable(name));
    if (error) error = make(name = plain_name());
    // Other processes draw the same numbers, so in one second they may have taken any of these names and many of the next.
    for (int64 tried = 0; error == EEXIST && tried < last_number; ++tried) error = make(name = plain_name());
    return {error ? plain_name() : std::move(name), error};
}

// The name of a link says nothing of what it leads to.
bool is_archive_directory(const std::string &path)
{
    const std::string directory = without_slashes(path);
    struct stat status {};
    if (lstat(directory.c_str(), &status) != 0) return false;
    if (S_ISDIR(status.st_mode) && directory.substr(directory.rfind('/') + 1).starts_with(prefix)) return true;
    return access((directory + '/' + description_file).c_str(), F_OK) == 0;
}

bool is_in_archive_directory(const std::string &path)
{
    const std::string entry = without_slashes(path);
    const std::size_t slash = entry.rfind('/');
    return slash != entry.npos && is_archive_directory(entry.substr(0, slash));
}

} // namespace zorp10::archive

using namespace zorp10::archive;

int64 getWackyTime(void)
{
    static std::mutex lock;
    static int64 last = 0;
    const std::lock_guard held(lock);
    return last = std::max(tessary_core_time(nullptr), last + 1);
}

void valid_path2(const char *suffix, char *name, char *path, const char *title, boolean)
try {
    *name = '\0';
    const NewDirectory directory = make_archive_directory(path, title, suffix);
    if (directory.name.empty()) return;
    std::strcpy(name, directory.name.c_str());
    std::strcat(std::strcat(path, name), suffix);
} catch (const std::bad_alloc &) {
}

void valid_path(const char *suffix, char *name, char *path, const char *title) { valid_path2(suffix, name, path, title, false); }

int32 nukedir(const char *dir)
try {
    if (!dir) return -1;
    const std::string directory = dir;
    const auto listing = list_directory(directory);
    if (!listing) return errno == ENOENT ? 0 : -1;
    for (const DirectoryEntry &entry : listing->entries)
        if (entry.kind == DirectoryEntry::Kind::file) unlink((directory + '/' + entry.name).c_str());
    return rmdir(dir);
} catch (const std::bad_alloc &) {
    return -1;
}

int32 wu_open(const char *path, int32 flags, boolean) { return open(path, flags, 0666); }

int32 wu_mkdir(const char *path, int32 mode, boolean) { return mkdir(path, static_cast<mode_t>(mode) & 0xFFFF); }
