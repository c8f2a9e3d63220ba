// How all data gets into a job, from memory and from files.
#pragma once

#include <optional>
#include <string_view>

#include "api/shared/same_connection.h"

namespace zorp10 {

// Sends the pieces of one call. A piece has no offset, and the server adds whatever arrives to the job: so none may arrive twice,
// and none behind one that may be lost.
class PieceSender {
public:
    static constexpr std::size_t largest_piece = 262144;

    // The ticket shows 99 percent when total bytes have been sent.
    PieceSender(TessarySessionHandle *session, int64 total, TessaryNBTicket *ticket)
        : session_(session), total_(total), ticket_(ticket)
    {
    }

    // Waits as long as the server is busy. A cancelled ticket cancels the job.
    TessaryResult send(std::string_view piece);

    // After the last piece. Pushes have no answer, so the server is asked once what became of them, if there were any.
    TessaryResult check_pushes() const;
    // For a send that doesn't ask: whether pushes are already known to be lost.
    bool lost_pushes() const { return pushed_over_ && !pushed_over_->stands(); }

private:
    TessaryResult attempt(std::string_view piece, bool push) const;

    TessarySessionHandle *const session_;
    const int64 total_;
    const TicketId ticket_;
    int64 sent_ = 0;
    // From the first push on, everything goes over this connection or fails. The frame's rule (services/pushed_jobs.h) isn't
    // enough for a call under way: after a restart, its session's number may be given to a new job.
    std::optional<SameConnection> pushed_over_;
};

} // namespace zorp10
