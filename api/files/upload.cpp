// Whole files to the server.
#include "api/files/transfer.h"
#include "api/shared/features.h"
#include "api/shared/local_end.h"
#include "api/shared/outcome.h"
#include "api/shared/same_connection.h"
#include "layers.h"

using namespace zorp10;

namespace {

// What a server says of a whole file. Older ones lack such calls, which is no failure.
TessaryResult verdict(TessaryResult answer) { return is_not_offered(answer) ? TESSARY_RESULT_OK : answer; }

// Sends the pieces of one file in the best way that the server has.
class Sender {
public:
    Sender(TessarySessionHandle *session, const char *file, bool push) : session_(session), file_(file), push_(push) {}

    bool pushes() const { return push_; }

    TessaryResult begin()
    {
        if (const TessaryResult cleared = make_room(); failed(cleared)) return cleared;
        if (!push_) return TESSARY_RESULT_OK;
        connection_ = SameConnection(session_->server_handle); // on which the session has just been seen to stand
        adapt_pushes();
        return TESSARY_RESULT_OK;
    }

    TessaryResult send(const char *piece, int64 offset, int32 size)
    {
        if (wide_) {
            if (push_) return push(trpc_physical_FT_pushBuffer64, piece, offset, size);
            const TessaryResult result = trpc_physical_FT_write64(session_, file_, piece, offset, size, nullptr);
            if (result != TESSARY_RESULT_FUNCTION_NOT_AVAILABLE) return result;
            tessary_trace1(__FILE__, __LINE__, "FT_write64 not supported!!\n");
            wide_ = false;
        }
        if (!fits_older_calls(offset)) return TESSARY_RESULT_OFFSET_OUT_OF_RANGE;
        const auto at = static_cast<int32>(offset);
        if (push_) return push(trpc_physical_FT_pushBuffer, piece, at, size);
        return trpc_physical_FT_write(session_, file_, piece, at, size, nullptr);
    }

    // An empty push ends a pushed file.
    TessaryResult end_pushes()
    {
        const TessaryResult ended = verdict(push(trpc_physical_FT_pushBuffer, nullptr, 0, 0));
        return connection_.stands() ? ended : TESSARY_RESULT_CONNECTION_FAILED;
    }

private:
    // Writes never shorten a file, so the new bytes mustn't land over old ones that couldn't be deleted.
    TessaryResult make_room()
    {
        const TessaryResult deleted = FT_delete(session_, file_, nullptr);
        if (!failed(deleted) || deleted == TESSARY_RESULT_FILE_NOT_FOUND) return TESSARY_RESULT_OK;
        if (is_out_of_reach(deleted)) return deleted; // the server may still do it, and would then delete the new file
        boolean is_there = false;
        const TessaryResult asked = ask(FT_fileExists, session_, file_, &is_there);
        if (is_out_of_reach(asked)) return asked; // so that a lost connection has the upload repeated
        // Where the server can't be asked the upload goes on, but not in a session that is known to be lost.
        if (is_not_offered(asked)) return deleted == TESSARY_RESULT_INVALID_HANDLE ? deleted : TESSARY_RESULT_OK;
        const bool is_gone = failed(asked) ? asked == TESSARY_RESULT_FILE_NOT_FOUND : !is_there;
        return is_gone ? TESSARY_RESULT_OK : deleted;
    }

    // They came with version 1.8 of the server's interface, and their offsets grew with 1.10.
    void adapt_pushes()
    {
        TessaryServerHandle *const server = session_->server_handle;
        const Version version = server ? version_of(FT_query_api_version, server) : Version();
        if (version < Version{1, 8}) push_ = false;
        if (version.major == 1 && version.minor < 10) wide_ = false;
    }

    // Earlier pushes may be lost with their connection. One more over the next would make a file with holes look complete.
    template <class Push, class Offset>
    TessaryResult push(Push *call, const char *piece, Offset offset, int32 size)
    {
        const CallTerms terms = connection_.hold_calls();
        const TessaryResult result = call(session_, file_, piece, offset, size, nullptr);
        return result == TESSARY_RESULT_NO_RETURN ? TESSARY_RESULT_OK : result;
    }

    TessarySessionHandle *session_;
    const char *file_;
    bool push_;
    SameConnection connection_{nullptr}; // that the pushes go over
    bool wide_ = true;
};

TessaryResult send_file(Sender &sender, TessaryServerHandle *server, const char *path, TessaryNBTicket *ticket)
{
    const auto buffer = make_piece_buffer();
    if (!buffer) return TESSARY_RESULT_SYSTEM_ERROR;
    LocalEnd file(server, path, LocalEnd::Use::read);
    if (!file) return TESSARY_RESULT_FILE_NOT_FOUND;
    const int64 total = file.measure();

    // The server's earlier file is lost only for one that can be read.
    int32 size = file.read(buffer.get(), piece_size);
    if (size < 0) return TESSARY_RESULT_SYSTEM_ERROR;
    if (const TessaryResult begun = sender.begin(); failed(begun)) return begun;

    const TessaryResult result = move_pieces(total, ticket, [&](int64 sent) -> Piece {
        if (sent > 0) size = file.read(buffer.get(), piece_size);
        if (size < 1) return {size < 0 ? TESSARY_RESULT_SYSTEM_ERROR : TESSARY_RESULT_OK, 0};
        const TessaryResult taken = sender.send(buffer.get(), sent, size);
        return {taken, failed(taken) ? 0 : size};
    });
    return sender.pushes() && !failed(result) ? sender.end_pushes() : result;
}

TessaryResult upload(bool push, TessarySessionHandle *session, const char *local_file, const char *remote_file,
                     TessaryNBTicket *ticket)
{
    Sender sender(session, remote_file, push);
    const TessaryResult result = send_file(sender, session->server_handle, local_file, ticket);
    if (sender.pushes()) return result;

    // A server may take a piece and lose it.
    return first_failure(result, verdict(trpc_blocking_FT_checkError(session, nullptr)));
}

} // namespace

TessaryResult trpc_blocking_FT_putFile(TessarySessionHandle *handle, const char *localFileName, const char *remoteFileName,
                                       TessaryNBTicket *nbticket)
{
    return upload(false, handle, localFileName, remoteFileName, nbticket);
}

// Paths are passed on as they are, so their encoding makes no difference.
TessaryResult trpc_blocking_FT_putFileEx(TessarySessionHandle *handle, const char *localFileName, boolean,
                                         const char *remoteFileName, TessaryNBTicket *nbticket)
{
    return upload(false, handle, localFileName, remoteFileName, nbticket);
}

TessaryResult trpc_blocking_FT_pushFile(TessarySessionHandle *handle, const char *localFileName, const char *remoteFileName,
                                        TessaryNBTicket *nbticket)
{
    return upload(true, handle, localFileName, remoteFileName, nbticket);
}
