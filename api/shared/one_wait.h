// One wait for a silent server, however many items a body asks it about.
#pragma once

#include <optional>

#include "services/call.h"
#include "services/call_terms.h"

namespace zorp10 {

// For a body that makes the same call for each of several items. Once one of them has waited in vain, the server is only told of
// the others for as long as it keeps silent, and they end with TESSARY_RESULT_TIMEOUT at once. Only the thread's own calls count,
// not those of steps on inner tickets.
class OneWait {
public:
    explicit OneWait(const TessaryServerHandle *server) : server_(server) {}

    // Takes the result of each call, and gives it back.
    TessaryResult note(TessaryResult result)
    {
        if (result == TESSARY_RESULT_TIMEOUT && !over_) over_.emplace(server_, Terms{.unless_silent = true});
        return result;
    }

private:
    const TessaryServerHandle *const server_;
    std::optional<CallTerms> over_;
};

} // namespace zorp10
