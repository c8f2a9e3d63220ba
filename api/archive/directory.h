// A job that is archived on the client is one directory. Stored archives have these names, so they stay as they are.
#pragma once

#include "api/archive/local_disk.h"

namespace zorp10::archive {

// The server's files; it may list further ones.
inline constexpr char source_file[] = "00000000.000";
inline constexpr char hex_attribute_file[] = "deadf33d.010";
inline constexpr char plain_attribute_file[] = "deadf00d.010";
// The client's own.
inline constexpr char description_file[] = "00000000.004"; // a line each for the title, the user and three notes
inline constexpr char completion_marker[] = "lastfile.000";
inline constexpr char child_list_file[] = "ctnrlist.000"; // of a container, beside its children's directories

// The job's attributes that lead to its archive.
inline constexpr char path_key[] = "archive path";
inline constexpr char on_client_key[] = "is archived on client?";
constexpr bool says_no(const char *value) { return value && *value == 'n'; }

inline constexpr char server_folder[] = "/archive";

// Whether the folder's path, which ends with "/", is short enough to get an archive's directory.
bool has_room_for_archive(const std::string &folder);

struct NewDirectory {
    std::string name;
    int error; // 0: it is made. Else the system's reason, and the name is of nothing, or of something that isn't ours
};
NewDirectory make_archive_directory(const std::string &folder, const char *title, std::string_view suffix = "/");

// A path that a server names is used only if this holds.
bool is_archive_directory(const std::string &path);
// As a child's directory is.
bool is_in_archive_directory(const std::string &path);

} // namespace zorp10::archive

ZORP_BEGIN

// The time in seconds, but greater than whatever this has given before.
int64 getWackyTime(void);

// Makes a new archive directory in the folder path, which ends with "/". Both buffers have 1024 bytes: name gets the directory's
// name, and path gets that and the suffix appended. Nothing tells of a failure, except that without room the name is empty.
void valid_path2(const char *suffix, char *name, char *path, const char *title, boolean utf8_path);
void valid_path(const char *suffix, char *name, char *path, const char *title);

// Removes a directory's files, and then the directory. Subdirectories stay. 0: it is gone, or was never there; else -1.
int32 nukedir(const char *dir);

// The system's own calls; a new file may be read and written by all. Paths are used as they are.
int32 wu_open(const char *path, int32 flags, boolean utf8_path);
int32 wu_mkdir(const char *path, int32 mode, boolean utf8_path);

ZORP_END

namespace zorp10::archive {

// Removes a directory of ours when the body leaves, unless it is kept. A link that has been put in its place isn't followed.
class DirectoryGuard {
public:
    explicit DirectoryGuard(const std::string &path) : path_(&path) {}
    ~DirectoryGuard()
    {
        if (path_) remove_tree(*path_);
    }
    DirectoryGuard(const DirectoryGuard &) = delete;
    DirectoryGuard &operator=(const DirectoryGuard &) = delete;

    void keep() { path_ = nullptr; }

private:
    const std::string *path_; // read at the end; empty while there is no directory
};

} // namespace zorp10::archive
