#pragma once

#include <string_view>

#include "api/shared/local_files.h"

namespace zorp10 {

// The local file of a transfer, which may be a pipe. Opening, reading and writing then wait for the program at its other end, and
// fail when the transfer is given up meanwhile.
class LocalEnd {
public:
    // The last is for pieces of any size: a file takes them through a buffer.
    enum class Use { read, write, write_buffered };

    LocalEnd(TessaryServerHandle *server, const char *path, Use use);
    explicit operator bool() const { return file_ != nullptr; } // false: it can't be opened

    int64 measure(); // before the first read; -1: it has no size

    // Fills the buffer, unless the file ends. Below 0: it can't be read.
    int32 read(char *buffer, int32 room);

    // False, with errno set: not all has reached the file.
    bool write(std::string_view bytes);
    bool close(TessaryResult of_transfer);

private:
    LocalFile open_pipe(const char *path, int access) const;
    bool wait_until(short ready) const;
    void use();

    TessaryServerHandle *const server_;
    const bool is_pipe_;
    LocalFile file_;
    bool may_wait_ = false; // a pipe or a terminal: what came up short goes on
    bool is_used_ = false;
};

} // namespace zorp10
