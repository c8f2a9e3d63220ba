#pragma once

#include <functional>

#include <zorp10/common.h>

namespace zorp10 {

// A session that a body opens for itself, and that is closed when the body leaves. Neither call gets a ticket, so a cancel can't
// leave it open. The public operations show in the call trace, and one that loses its connection on the way waits for it to come
// back; their trpc_blocking_ layers do neither. A call that begins while the connection is down fails at once in both forms, so a
// close at such a moment leaves the session on the server.
class Session {
public:
    using Open = TessaryResult(TessaryServerHandle *, TessarySessionHandle *, TessaryNBTicket *);
    using Close = TessaryResult(TessarySessionHandle *, TessaryNBTicket *);

    Session(TessaryServerHandle *server, Open *open, Close *close);
    // For an open that takes more. A print job names its cancel here, and is submitted by close_with.
    Session(const std::function<TessaryResult(TessarySessionHandle *)> &open, Close *close);
    ~Session() { end(); }
    Session(const Session &) = delete;
    Session &operator=(const Session &) = delete;

    // Of the open. One that answers 0 and brings no session is TESSARY_RESULT_PROTOCOL_ERROR.
    TessaryResult result() const { return result_; }
    operator TessarySessionHandle *() { return &handle_; }

    // For one that has to go before another. Nobody learns the result, so a server that keeps silent isn't waited for.
    void end();

    // For a body that wants the result. Without an open session nothing is sent, and it is 0. A failure after a lost
    // connection is TESSARY_RESULT_CONNECTION_FAILED: the close may have done its work.
    TessaryResult close() { return close_with(close_); }
    TessaryResult close_with(Close *close);

private:
    TessarySessionHandle handle_;
    Close *const close_;
    TessaryResult result_;
    bool is_open_;
};

// For a roll-back that protects data. Its calls wait for a connection that is being re-established, also when they begin while it
// is down. A server that has restarted has its jobs and files, but no sessions: when undo gives TESSARY_RESULT_INVALID_HANDLE, it
// runs again in a fresh one, up to four times: the server may be failing over the undo itself.
TessaryResult roll_back(TessarySessionHandle *session, Session::Open *open, Session::Close *close,
                        const std::function<TessaryResult(TessarySessionHandle *)> &undo);

} // namespace zorp10
