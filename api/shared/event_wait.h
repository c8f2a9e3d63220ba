// Waiting for the event that a request brings about: listen, then act, then wait.
//
//     EventWait wait(server);
//     InnerTicket subscription;                     or an EventInterest, whose result() says that it listens
//     ... start a subscription on it, whose callback calls wait.end() ...
//     wait.until_listening(subscription, caller);
//     ... the request, under wait.hold_calls() ...
//     wait.await(caller);
//
// Declare it before the subscription, whose callback uses it. What else the callback writes may be read once that is gone.
#pragma once

#include <mutex>
#include <optional>

#include "api/shared/same_connection.h"
#include "api/shared/step.h"

namespace zorp10 {

// Both waits give TESSARY_RESULT_CANCELED a moment after the caller's cancel, and TESSARY_RESULT_CONNECTION_FAILED a moment after
// the connection is lost or replaced, since the event may be lost with it. A subscription that ends by itself gives its failure.
class EventWait {
public:
    explicit EventWait(TessaryServerHandle *server) : connection_(server) {}

    // For a subscription that has been started, and counts on its ticket once it listens. After a failure, don't act.
    TessaryResult until_listening(InnerTicket &subscription, TessaryNBTicket *caller);

    // Keeps a request, or a callback's own calls, from waiting for a connection on which nothing is awaited any more.
    [[nodiscard]] CallTerms hold_calls() const { return connection_.hold_calls(); }

    // Gives the outcome, which counts before all else and may have come before the request's reply. TESSARY_RESULT_TIMEOUT after
    // the seconds, if they are above 0. It may be called again, for instance without the caller's ticket after a cancel.
    TessaryResult await(TessaryNBTicket *caller, int32 seconds = 0);

    // For the callback. The first outcome stands.
    void end(TessaryResult outcome);
    void end_after(int32 seconds, TessaryResult outcome); // unless another comes sooner
    bool has_ended();

private:
    using Clock = std::chrono::steady_clock;
    struct Outcome {
        Clock::time_point from;
        TessaryResult result;
    };

    template <class Reached>
    TessaryResult wait(TessaryNBTicket *caller, int32 seconds, Reached reached);
    std::optional<TessaryResult> outcome() const;
    std::optional<TessaryResult> interruption(TessaryNBTicket *caller) const;
    static void wake(char *wait);

    const SameConnection connection_;
    TessaryNBTicket *subscription_ = nullptr;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<Outcome> outcome_;
};

} // namespace zorp10
