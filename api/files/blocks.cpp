// Reading and writing blocks of the server's files.
#include <algorithm>

#include "api/files/transfer.h"
#include "api/shared/results.h"
#include "layers.h"

using namespace zorp10;

TessaryResult trpc_blocking_FT_open(TessarySessionHandle *, const char *, TessaryNBTicket *) { return TESSARY_RESULT_OK; }

TessaryResult trpc_blocking_FT_close(TessarySessionHandle *, const char *, TessaryNBTicket *) { return TESSARY_RESULT_OK; }

TessaryResult trpc_blocking_FT_write(TessarySessionHandle *handle, const char *remoteFileName, const char *buf, int32 offset,
                                     int32 length, TessaryNBTicket *nbticket)
{
    if (!buf || length < 1) return TESSARY_RESULT_BAD_PARAM;
    return move_pieces(length, nbticket, [&](int64 written) -> Piece {
        const auto size = static_cast<int32>(std::min<int64>(piece_size, length - written));
        if (size < 1) return {TESSARY_RESULT_OK, 0};
        if (!fits_older_calls(offset + written)) return {TESSARY_RESULT_OFFSET_OUT_OF_RANGE, 0};
        const auto at = static_cast<int32>(offset + written);
        // One that fails may have been written all the same, so it counts.
        return {trpc_physical_FT_write(handle, remoteFileName, buf + written, at, size, nullptr), size};
    });
}

TessaryResult trpc_blocking_FT_write64(TessarySessionHandle *handle, const char *remoteFileName, const char *buf, int64 offset,
                                       int32 length, TessaryNBTicket *)
{
    if (!buf && length > 0) return TESSARY_RESULT_BAD_PARAM;
    return trpc_physical_FT_write64(handle, remoteFileName, buf, offset, length, nullptr);
}

TessaryResult trpc_blocking_FT_read(TessarySessionHandle *handle, const char *remoteFileName, char *buf, int32 offset,
                                    int32 *length, TessaryNBTicket *nbticket)
{
    const int32 wanted = length ? std::exchange(*length, 0) : 0;
    if (!buf || wanted < 1) return TESSARY_RESULT_BAD_PARAM;
    return move_pieces(wanted, nbticket, [&](int64) -> Piece {
        int32 size = std::min(piece_size, wanted - *length);
        if (size < 1) return {TESSARY_RESULT_OK, 0};
        const int64 at = int64{offset} + *length;
        if (!fits_older_calls(at)) return {TESSARY_RESULT_OFFSET_OUT_OF_RANGE, 0};
        const TessaryResult result =
            trpc_physical_FT_read(handle, remoteFileName, buf + *length, static_cast<int32>(at), &size, nullptr);
        if (failed(result) || size < 1) return {result, 0};
        *length += size;
        return {result, size};
    });
}
