// A push has no answer. Those that are on their way when a connection is lost leave a hole in their print job, and the server
// can't know that. So from a push until a check of it has succeeded, the job belongs to the connection that the push went over:
// on any other it can only be discarded.
#pragma once

#include <memory>

#include "services/frame.h"

namespace zorp10 {

struct PushedJob;

// One attempt of a remote call, and what it means for the job that it names. Most calls name none.
class JobCall {
public:
    JobCall(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle, int32 connection)
        : operation_(operation), arguments_(arguments), handle_(handle)
    {
        if (operation.job != JobStep::none && operation.job != JobStep::opens) admit(connection);
    }
    ~JobCall()
    {
        if (job_) leave();
    }
    JobCall(const JobCall &) = delete;
    JobCall &operator=(const JobCall &) = delete;

    // It isn't made, and ends as on a lost connection.
    bool is_refused() const { return is_refused_; }

    void note_request() { went_out_ = true; } // it may have reached the server
    void note_lost_connection() const;
    void note_answer(int32 result);

private:
    void admit(int32 connection);
    void leave();

    const Operation &operation_;
    const Slot *const arguments_;
    TessaryServerHandle *const handle_;
    std::shared_ptr<PushedJob> job_; // NULL: it has no pushes to check
    int64 pushes_ahead_ = 0;         // of this call on the wire
    bool is_bound_ = false;          // to the connection of earlier pushes
    bool is_refused_ = false;
    bool went_out_ = false;
};

// At a disconnect, when no call runs on the handle any more.
void forget_pushed_jobs(const TessaryServerHandle *handle);

} // namespace zorp10
