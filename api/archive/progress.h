#pragma once

#include "api/shared/results.h"
#include "api/shared/step.h"

namespace zorp10::archive {

inline constexpr float32 fine_steps = 0.1F; // of a step's own percentage between two reports

// The progress of several files, each with the share that its size gives it.
class ByteProgress {
public:
    ByteProgress(TessaryNBTicket *caller, int64 total, float32 end = 99) : caller_(caller), total_(total), end_(end) {}

    // Runs the transfer that start() starts. A cancel counts even if it comes too late to stop that.
    TessaryResult transfer(int64 size, const std::function<TessaryResult(TessaryNBTicket *)> &start)
    {
        const float32 from = percent();
        done_ += size;
        const TessaryResult result = run_step(caller_, {.window = Window{from, percent(), fine_steps}}, start);
        return nb_is_canceled(caller_) ? TESSARY_RESULT_CANCELED : result;
    }

    // For one that has been made without a ticket.
    TessaryResult transferred(int64 size)
    {
        done_ += size;
        return TicketId(caller_).report(0, percent()) ? TESSARY_RESULT_OK : TESSARY_RESULT_CANCELED;
    }

private:
    float32 percent() const { return percent_done(done_, total_, end_); }

    TessaryNBTicket *const caller_;
    const int64 total_;
    const float32 end_;
    int64 done_ = 0;
};

} // namespace zorp10::archive
