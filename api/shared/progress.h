// What a body shows on its caller's ticket.
#pragma once

#include <zorp10/common.h>

namespace zorp10 {

// The end is reached when all is done: the rest is for what follows. 0 without a total.
constexpr float32 percent_done(int64 done, int64 total, float32 end = 99)
{
    return total > 0 ? static_cast<float32>(end * static_cast<double>(done) / static_cast<double>(total)) : 0;
}

// The part of the caller's progress that one step fills.
struct Window {
    // Where a line goes for each report that the cancelled caller refuses.
    enum class Refusals { unnoted, to_trace, to_standard_error };

    float32 from;
    float32 to;
    float32 every = 10; // percent of the step's own progress between two reports
    Refusals refusals = Refusals::unnoted;
    float32 full_at = 100; // the percentage of the step's own that fills the window; more counts as this
};

// For a step that is all there is to wait for.
inline constexpr Window whole_progress{.from = 0, .to = 99, .refusals = Window::Refusals::to_trace};

} // namespace zorp10
