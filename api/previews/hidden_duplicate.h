// The copy of a job from which a set's images are made.
#pragma once

#include <array>
#include <chrono>

#include "api/jobs/single_job.h"

namespace zorp10::previews {

// At its end the server is asked to delete it. No client sees it, so nobody else ever would.
class HiddenDuplicate {
public:
    HiddenDuplicate(TessarySessionHandle *session, const char *original_id);
    ~HiddenDuplicate();
    HiddenDuplicate(const HiddenDuplicate &) = delete;
    HiddenDuplicate &operator=(const HiddenDuplicate &) = delete;

    // Of making it. An answer 0 that brings no ID is TESSARY_RESULT_PROTOCOL_ERROR.
    TessaryResult result() const { return result_; }
    const char *id() const { return id_.data(); }

    // Gives the RIP's own result, however long that takes, unless the connection is lost first. After the caller's cancel the
    // server is asked to stop; when it doesn't tell that it has, the result is TESSARY_RESULT_CANCELED.
    TessaryResult rip(TessaryNBTicket *caller);

private:
    TessarySessionHandle *const session_;
    std::array<char, job_id_size> id_{};
    TessaryResult result_;
    std::chrono::milliseconds deletion_waits_; // for a lost connection to come back
};

} // namespace zorp10::previews
