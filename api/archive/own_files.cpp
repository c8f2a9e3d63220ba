/*
 * Chooses the entries of an archive's directory that a restore may send, and refuses the whole
 * directory if one of them isn't a regular file. job_files_in takes the listing, filters it and
 * checks each remaining entry through a PinnedEntry. That pin ends with the check, so whoever
 * opens a file later has to pin it again.
 */
#include "api/archive/own_files.h"

#include <algorithm>

#include <fcntl.h>
#include <unistd.h>

#include "api/archive/directory.h"
#include "api/shared/paths.h"
#include "api/shared/results.h"

namespace zorp10::archive {
namespace {

// Directories are the children's, unless they have taken the name of a file that archives are known to have.
bool stands_for_file(const DirectoryEntry &entry)
{
    // A directory named "00000000.000" is thus not skipped as a child's, but fails the check for a
    // regular file in job_files_in.
    constexpr std::string_view known[] = {source_file, hex_attribute_file, plain_attribute_file, description_file,
                                          completion_marker};
    return entry.kind != DirectoryEntry::Kind::directory || std::ranges::count(known, entry.name) > 0;
}

} // namespace

// With a final slash the system would follow a link.
PinnedEntry::PinnedEntry(const std::string &path)
    : name_(without_slashes(path)), descriptor_(open(name_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC))
{
    // If either call fails, type_ stays 0, which is no file, no link and no directory, so both
    // checks fail.
    struct stat status {};
    if (descriptor_ >= 0 && fstat(descriptor_, &status) == 0) type_ = status.st_mode;
}

PinnedEntry::~PinnedEntry()
{
    if (descriptor_ >= 0) close(descriptor_);
}

TessaryResult PinnedEntry::as_file() const
{
    return S_ISREG(type_) ? TESSARY_RESULT_OK : TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

TessaryResult PinnedEntry::as_directory() const
{
    // O_PATH with O_NOFOLLOW pins the link itself, so it can be told from a directory that isn't
    // there.
    if (S_ISLNK(type_)) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    return S_ISDIR(type_) ? TESSARY_RESULT_OK : TESSARY_RESULT_ITEM_NOT_FOUND;
}

std::string PinnedEntry::path() const
{
    // Good only while this object lives, since the descriptor is closed with it. Without a
    // descriptor, "/proc/self/fd/-1" doesn't exist and the name is returned.
    const std::string pinned = "/proc/self/fd/" + std::to_string(descriptor_);
    return access(pinned.c_str(), F_OK) == 0 ? pinned : name_;
}

bool PinnedEntry::is(const struct stat &other) const
{
    struct stat status {};
    // The inode number alone isn't enough, because another file system may use it too.
    return descriptor_ >= 0 && fstat(descriptor_, &status) == 0 && status.st_dev == other.st_dev && status.st_ino == other.st_ino;
}

JobFiles job_files_in(const std::string &directory)
{
    auto listing = list_directory(directory);
    if (!listing) return {TESSARY_RESULT_ITEM_NOT_FOUND};
    if (!listing->whole) return {TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH}; // the job would lack files, and nobody would know
    JobFiles found;
    for (DirectoryEntry &entry : listing->entries) {
        if (!stands_for_file(entry)) continue;
        // Added before the child list is skipped, so that list counts in the total but isn't among
        // the files.
        found.total += entry.size;
        if (entry.name == child_list_file) continue;
        if (const TessaryResult checked = PinnedEntry(directory + entry.name).as_file(); failed(checked)) return {checked};
        found.files.push_back(std::move(entry));
    }
    return found;
}

} // namespace zorp10::archive
