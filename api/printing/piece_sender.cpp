#include "api/printing/piece_sender.h"

#include <thread>

#include "api/shared/progress.h"
#include "api/shared/results.h"
#include "layers.h"

namespace zorp10 {
namespace {

constexpr std::chrono::milliseconds busy_pause{256};

bool may_push(TessaryServerHandle *server)
{
    tshx *const record = tessary_get_tshx(server);
    return record && read(record->push_allowed) != 0;
}

// The first version of the protocol says so with a system error.
bool is_busy(TessaryResult answer, TessaryServerHandle *server)
{
    return answer == TESSARY_RESULT_BUSY || (answer == TESSARY_RESULT_SYSTEM_ERROR && read(server->trpc_version) == 1);
}

} // namespace

TessaryResult PieceSender::send(std::string_view piece)
{
    TessaryServerHandle *const server = session_->server_handle;
    const bool push = may_push(server); // any open on the connection may change it
    if (push && !pushed_over_) pushed_over_.emplace(server);
    for (;;) {
        const TessaryResult result = attempt(piece, push);
        const bool busy = is_busy(result, server);
        if (busy) std::this_thread::sleep_for(busy_pause);
        if (!failed(result)) sent_ += std::ssize(piece);
        if (!ticket_.report(0, percent_done(sent_, total_))) {
            DL_cancel(session_, nullptr);
            return TESSARY_RESULT_CANCELED;
        }
        if (!busy) return result;
    }
}

TessaryResult PieceSender::attempt(std::string_view piece, bool push) const
{
    const auto size = static_cast<int32>(piece.size());
    if (!pushed_over_) return trpc_physical_DL_writeBuffer(session_, piece.data(), size, nullptr);
    const CallTerms terms = pushed_over_->hold_calls();
    if (!push) return trpc_physical_DL_writeBuffer(session_, piece.data(), size, nullptr);
    const TessaryResult result = trpc_physical_DL_pushBuffer(session_, piece.data(), size, nullptr);
    return result == TESSARY_RESULT_NO_RETURN ? TESSARY_RESULT_OK : result;
}

TessaryResult PieceSender::check_pushes() const
{
    if (!pushed_over_) return TESSARY_RESULT_OK;
    const CallTerms terms = pushed_over_->hold_calls();
    return trpc_physical_DL_checkError(session_, nullptr);
}

} // namespace zorp10
