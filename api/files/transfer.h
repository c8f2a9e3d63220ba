// What uploads, downloads and the reads and writes of blocks have in common: a file travels in pieces, one request at a time.
#pragma once

#include <cerrno>
#include <cstdio>
#include <limits>
#include <memory>
#include <new>

#include <sched.h>

#include "services/call.h"
#include "services/ticket_id.h"

namespace zorp10 {

inline constexpr int32 piece_size = 131072;

// What one request has moved. A transfer ends with a size below 1 or a result that isn't TESSARY_RESULT_OK.
struct Piece {
    TessaryResult result;
    int32 size;
};

// 99 when all of total has been moved: the rest is for what follows.
constexpr float32 percent_moved(int64 moved, int64 total)
{
    return total > 0 ? static_cast<float32>(99.0 * static_cast<double>(moved) / static_cast<double>(total)) : 0;
}

// Moves pieces, each by next(bytes moved so far), until one ends the transfer or the ticket is cancelled.
template <class Next>
TessaryResult move_pieces(int64 total, TessaryNBTicket *ticket, Next next)
{
    int64 moved = 0;
    for (;;) {
        const Piece piece = next(moved);
        bool ends = piece.result != TESSARY_RESULT_OK || piece.size < 1;
        if (piece.size > 0) {
            moved += piece.size;
            if (!TicketId(ticket).report(0, percent_moved(moved, total))) ends = true;
        }
        sched_yield(); // a long transfer leaves room for the other threads of the application
        if (ends) return piece.result;
    }
}

// Older calls have offsets of 32 bits. One beyond them would lead to the file's start.
constexpr bool fits_older_calls(int64 offset) { return offset <= std::numeric_limits<int32>::max(); }

// A piece's worth of memory. NULL: there is none.
inline std::unique_ptr<char[]> make_piece_buffer() { return std::unique_ptr<char[]>(new (std::nothrow) char[piece_size]); }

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

// False when the last of what was written didn't reach the file.
inline bool close_local(LocalFile file) { return std::fclose(file.release()) == 0; }

// The result for a write or a close that has just failed.
inline TessaryResult writing_failed()
{
    if (errno == ENOSPC) return TESSARY_RESULT_DISK_FULL;
    tessary_perror("write");
    return TESSARY_RESULT_SYSTEM_ERROR;
}

} // namespace zorp10
