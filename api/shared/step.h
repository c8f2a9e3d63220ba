// Calls that a body runs in the background, on tickets of its own.
#pragma once

#include <functional>
#include <optional>

#include "api/shared/progress.h"
#include "services/body_run.h"

namespace zorp10 {

// A ticket for one call, which works for the body's own. At its end that call is cancelled, awaited and released, so declare it
// after all that the call uses.
class InnerTicket {
public:
    InnerTicket() = default;
    ~InnerTicket();
    InnerTicket(const InnerTicket &) = delete;
    InnerTicket &operator=(const InnerTicket &) = delete;

    operator TessaryNBTicket *() { return &ticket_.record; } // to start the call on

    // All that follows is for a call that has started.
    void relay_progress(TessaryNBTicket *caller, const Window &window);
    void cancel(); // from any thread, and also where NB_cancel is refused

    // Waits for the call's end and gives its own result. When the caller's ticket is cancelled meanwhile, so is the call; the
    // same happens after the seconds, if they are above 0, and gives TESSARY_RESULT_TIMEOUT.
    TessaryResult await(TessaryNBTicket *caller = nullptr, int32 seconds = 0);

private:
    static void relay(char *inner_ticket);

    StepTicket ticket_;
    TicketId caller_;
    Window window_{};
};

struct Step {
    std::optional<Window> window{}; // none: it reports nothing
    bool heeds_cancel = true;       // it doesn't start after the caller's cancel, and gets one that comes later
    bool once = false;              // the body isn't repeated once the step has started
    int32 seconds = 0;              // above 0: it is cancelled after so long, and gives TESSARY_RESULT_TIMEOUT
};

// Runs the call that start() starts on the ticket that it is given, and gives its result. The call runs on another thread: its
// outputs may be read afterwards, and request_went_out() knows nothing of it.
TessaryResult run_step(TessaryNBTicket *caller, const Step &step, const std::function<TessaryResult(TessaryNBTicket *)> &start);

} // namespace zorp10
