// A job's data from memory.
#include <sched.h>

#include "api/printing/piece_sender.h"
#include "api/shared/results.h"
#include "layers.h"

using namespace zorp10;

namespace {

TessaryResult send_pieces(PieceSender &sender, const char *buffer, int32 length)
{
    if (length < 1) return TESSARY_RESULT_OK;
    if (!buffer) return TESSARY_RESULT_BAD_PARAM;
    const std::string_view data(buffer, static_cast<std::size_t>(length));
    for (std::size_t at = 0; at < data.size(); at += PieceSender::largest_piece) {
        if (const TessaryResult sent = sender.send(data.substr(at, PieceSender::largest_piece)); failed(sent)) return sent;
        sched_yield(); // a long send leaves room for the other threads of the application
    }
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_DL_writeBuffer(TessarySessionHandle *handle, const char *buf, int32 length, TessaryNBTicket *nbticket)
{
    PieceSender sender(handle, length, nbticket);
    const TessaryResult sent = send_pieces(sender, buf, length);
    return failed(sent) ? sent : sender.check_pushes();
}

TessaryResult trpc_blocking_DL_pushBuffer(TessarySessionHandle *handle, const char *buf, int32 length, TessaryNBTicket *nbticket)
{
    PieceSender sender(handle, length, nbticket);
    const TessaryResult sent = send_pieces(sender, buf, length);
    return !failed(sent) && sender.lost_pushes() ? TESSARY_RESULT_CONNECTION_FAILED : sent;
}

TessaryResult trpc_blocking_DL_checkError(TessarySessionHandle *handle, TessaryNBTicket *)
{
    return trpc_physical_DL_checkError(handle, nullptr);
}
