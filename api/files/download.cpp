// Whole files from the server.
#include "api/files/transfer.h"
#include "api/shared/fallback.h"
#include "api/shared/local_end.h"
#include "api/shared/outcome.h"
#include "layers.h"

using namespace zorp10;

namespace {

TessaryResult length_of(TessarySessionHandle *session, const char *file, int64 &length)
{
    const auto ask_older_server = [&] {
        int32 older_length = 0;
        const TessaryResult result = FT_getFileLength(session, file, &older_length, nullptr);
        length = older_length;
        return result;
    };
    return with_fallback([&] { return FT_getFileLength64(session, file, &length, nullptr); }, ask_older_server);
}

// What is there when it is read counts, unless the copy is about to become the only one.
TessaryResult end_of_file(int64 received, int64 length)
{
    return with_output(TESSARY_RESULT_OK, received >= length || !Caller::current().needs_whole_files);
}

// Asks for the pieces of one file in the best way that the server has.
class Receiver {
public:
    Receiver(TessarySessionHandle *session, const char *file) : session_(session), file_(file) {}

    Piece receive(char *buffer, int64 offset)
    {
        int32 size = piece_size;
        if (wide_) {
            const TessaryResult result = FT_read64(session_, file_, buffer, offset, &size, nullptr);
            if (result != TESSARY_RESULT_FUNCTION_NOT_AVAILABLE) return {result, size};
            wide_ = false;
            size = piece_size;
        }
        if (!fits_older_calls(offset)) return {TESSARY_RESULT_OFFSET_OUT_OF_RANGE, 0};
        const TessaryResult result = FT_read(session_, file_, buffer, static_cast<int32>(offset), &size, nullptr);
        return {result, size};
    }

private:
    TessarySessionHandle *session_;
    const char *file_;
    bool wide_ = true;
};

} // namespace

TessaryResult trpc_blocking_FT_getFile(TessarySessionHandle *handle, const char *remoteFileName, const char *localFileName,
                                       TessaryNBTicket *nbticket)
{
    return trpc_blocking_FT_getFileEx(handle, remoteFileName, localFileName, false, nbticket);
}

// Paths are passed on as they are, so their encoding makes no difference.
TessaryResult trpc_blocking_FT_getFileEx(TessarySessionHandle *handle, const char *remoteFileName, const char *localFileName,
                                         boolean, TessaryNBTicket *nbticket)
{
    const auto buffer = make_piece_buffer();
    if (!buffer) return TESSARY_RESULT_SYSTEM_ERROR;
    int64 total = 0;
    if (const TessaryResult known = length_of(handle, remoteFileName, total); failed(known)) return known;
    LocalEnd file(handle->server_handle, localFileName, LocalEnd::Use::write);
    if (!file) {
        tessary_perror("open");
        return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    }

    Receiver receiver(handle, remoteFileName);
    const TessaryResult result = move_pieces(total, nbticket, [&](int64 received) -> Piece {
        const Piece piece = receiver.receive(buffer.get(), received);
        if (failed(piece.result)) return {piece.result, 0};
        if (piece.size < 1) return {end_of_file(received, total), 0};
        if (!file.write({buffer.get(), static_cast<std::size_t>(piece.size)})) return {writing_failed(), 0};
        return piece;
    });
    const bool closed = file.close(result);
    return !failed(result) && !closed ? writing_failed() : result;
}
