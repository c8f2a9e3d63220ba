/*
 * Opens a session in the constructor, closes it at most once, and lets a roll-back run again in
 * fresh sessions after the server has lost the old one.
 */
#include "api/shared/session.h"

#include <limits>
#include <utility>

#include "api/shared/outcome.h"
#include "api/shared/same_connection.h"

namespace zorp10 {
namespace {

constexpr int32 no_session = std::numeric_limits<int32>::min(); // stays when no reply brings an ID
// With the first try in the caller's own session, undo runs at most five times.
constexpr int most_fresh_sessions = 4;

} // namespace

Session::Session(TessaryServerHandle *server, Open *open, Close *close)
    : Session([=](TessarySessionHandle *handle) { return open(server, handle, nullptr); }, close)
{
}

// The handle is declared before the result, so it holds the marker ID by the time open gets its
// address.
Session::Session(const std::function<TessaryResult(TessarySessionHandle *)> &open, Close *close)
    : handle_{.session_id = no_session, .server_handle = nullptr}, close_(close), result_(open(&handle_))
{
    result_ = with_output(result_, handle_.session_id != no_session);
    is_open_ = !failed(result_);
}

void Session::end()
{
    const CallTerms terms(handle_.server_handle, {.unless_silent = true});
    close();
}

TessaryResult Session::close_with(Close *close)
{
    // The flag falls before the call goes out, so after a close, even a failed one, the destructor
    // sends nothing more.
    if (!std::exchange(is_open_, false)) return TESSARY_RESULT_OK;
    // Taken before the close, so that a connection lost during it shows afterwards.
    const SameConnection connection(handle_.server_handle);
    const TessaryResult closed = close(&handle_, nullptr);
    // A close whose reply was lost is repeated, and then refused because it has done its work.
    return failed(closed) && !connection.stands() ? TESSARY_RESULT_CONNECTION_FAILED : closed;
}

TessaryResult roll_back(TessarySessionHandle *session, Session::Open *open, Session::Close *close,
                        const std::function<TessaryResult(TessarySessionHandle *)> &undo)
{
    const CallTerms terms(session->server_handle, {.insists = true});
    TessaryResult result = undo(session);
    for (int sessions = 0; result == TESSARY_RESULT_INVALID_HANDLE && sessions < most_fresh_sessions; ++sessions) {
        // Noted before the fresh session is opened, so a connection lost while opening counts too.
        const SameConnection connection(session->server_handle);
        Session fresh(session->server_handle, open, close);
        // Without a session undo can't run, so the failed open is the result.
        if (failed(fresh.result())) return fresh.result();
        result = undo(fresh);
        if (connection.stands()) break; // no further restart, so another session would fare no better
    }
    return result;
}

} // namespace zorp10
