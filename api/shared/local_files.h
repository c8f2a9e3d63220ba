// Files on the client's own disk.
#pragma once

#include <cerrno>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "zorpcore.h"

namespace zorp10 {

struct CloseFile {
    void operator()(std::FILE *file) const { std::fclose(file); }
};
using LocalFile = std::unique_ptr<std::FILE, CloseFile>;

// NULL: it can't be opened.
inline LocalFile open_local(const char *path, const char *mode) { return LocalFile(path ? std::fopen(path, mode) : nullptr); }

// For one that is read or written by the piece.
inline LocalFile open_unbuffered(const char *path, const char *mode)
{
    LocalFile file = open_local(path, mode);
    if (file) std::setvbuf(file.get(), nullptr, _IONBF, 0);
    return file;
}

// Before a body first reads or writes a file that it transfers or prints. Only a regular one can be taken from its start again:
// what has come out of a pipe is gone, and what has gone into it stays. So from here on neither this body nor any that it works
// for is repeated with such a file, and a lost connection is their result.
void note_first_use(const LocalFile &file);

// False when the last of what was written didn't reach the file.
inline bool close_local(LocalFile file) { return std::fclose(file.release()) == 0; }

// The result for a write or a close that has just failed.
inline TessaryResult writing_failed()
{
    if (errno == ENOSPC) return TESSARY_RESULT_DISK_FULL;
    tessary_perror("write");
    return TESSARY_RESULT_SYSTEM_ERROR;
}

// Writes to standard error. Where that is a pipe whose reader has left, the text is lost and nothing else happens.
[[gnu::format(printf, 1, 2)]] void to_standard_error(const char *format, ...);

// Up to so many bytes from its start. Nothing: it can't be opened. One that can't be read, or is no regular file, is empty.
std::optional<std::string> read_file(const std::string &path, std::size_t most = std::string::npos);

} // namespace zorp10
