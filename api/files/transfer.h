// What uploads, downloads and the reads and writes of blocks have in common: a file travels in pieces, one request at a time.
#pragma once

#include <limits>
#include <memory>
#include <new>

#include <sched.h>

#include "api/shared/progress.h"
#include "api/shared/results.h"
#include "services/call.h"
#include "services/ticket_id.h"

namespace zorp10 {

inline constexpr int32 piece_size = 131072;

// What one request has moved. A transfer ends with a size below 1 or a result that isn't TESSARY_RESULT_OK.
struct Piece {
    TessaryResult result;
    int32 size;
};

// Moves pieces, each by next(bytes moved so far), until one ends the transfer or the ticket is cancelled.
template <class Next>
TessaryResult move_pieces(int64 total, TessaryNBTicket *ticket, Next next)
{
    int64 moved = 0;
    for (;;) {
        const Piece piece = next(moved);
        bool ends = failed(piece.result) || piece.size < 1;
        if (piece.size > 0) {
            moved += piece.size;
            if (!TicketId(ticket).report(0, percent_done(moved, total))) ends = true;
        }
        sched_yield(); // a long transfer leaves room for the other threads of the application
        if (ends) return piece.result;
    }
}

// Older calls have offsets of 32 bits. One beyond them would lead to the file's start.
constexpr bool fits_older_calls(int64 offset) { return offset <= std::numeric_limits<int32>::max(); }

// A piece's worth of memory. NULL: there is none.
inline std::unique_ptr<char[]> make_piece_buffer() { return std::unique_ptr<char[]>(new (std::nothrow) char[piece_size]); }

} // namespace zorp10
