// Two waits for a silent server, however many items a body asks it about.
#pragma once

#include <optional>

#include "api/shared/outcome.h"
#include "services/call_terms.h"

namespace zorp10 {

// For a body that makes calls for each of several items. A server that stands still for some seconds hasn't gone, so the next
// item is tried like the first. Once two in a row have waited in vain, the server is only told of the others for as long as it
// keeps silent, and they end with TESSARY_RESULT_TIMEOUT at once. That holds for the thread's own calls, not for those of steps
// on inner tickets. An item of several calls counts unless the server has answered one of them after the wait.
class TwoWaits {
public:
    explicit TwoWaits(TessaryServerHandle *server) : server_(server) {}

    // Takes the result of each item, and gives it back.
    TessaryResult note(TessaryResult result)
    {
        in_a_row_ = result == TESSARY_RESULT_TIMEOUT && keeps_silent(server_) ? in_a_row_ + 1 : 0;
        if (in_a_row_ == 0) told_.reset();
        if (in_a_row_ == 2) told_.emplace(server_, Terms{.unless_silent = true});
        return result;
    }

    // For a body that begins no further item then.
    bool are_over() const { return told_ && keeps_silent(server_); }

private:
    TessaryServerHandle *const server_;
    int in_a_row_ = 0;
    std::optional<CallTerms> told_;
};

} // namespace zorp10
