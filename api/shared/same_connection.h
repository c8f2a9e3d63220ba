#pragma once

#include <chrono>
#include <condition_variable>

#include "services/call.h"
#include "services/call_terms.h"

namespace zorp10 {

// The connection that a handle has when something begins. Pushes and events are lost with it, and a re-established one makes up
// for none of them.
class SameConnection {
public:
    explicit SameConnection(TessaryServerHandle *handle) : handle_(handle), number_(handle ? read(handle->uid) : -1) {}

    // Neither lost nor replaced. In this order, since a handle has its new number before the core takes that for its connection.
    bool stands() const { return tessary_check_for_existing_server_handle(handle_) && read(handle_->uid) == number_; }

    bool brought(const zorpcore_event &event) const { return event.connection == number_; }

    // While the result lives, this thread's calls go over this connection, or fail at once as on a lost one.
    [[nodiscard]] CallTerms hold_calls() const { return {handle_, {.waits = false, .connection = number_}}; }

    // Waits until done() holds, for at most the seconds if they are above 0. Otherwise TESSARY_RESULT_TIMEOUT, or
    // TESSARY_RESULT_CONNECTION_FAILED a moment after the connection has gone.
    template <class Done>
    TessaryResult wait(std::condition_variable &changed, std::unique_lock<std::mutex> &held, int32 seconds, Done done) const
    {
        using namespace std::chrono;
        const auto end = steady_clock::now() + std::chrono::seconds(seconds);
        for (;;) {
            const bool stood = stands(); // before the pause, in which the last events of a lost connection are still delivered
            if (changed.wait_for(held, milliseconds(250), done)) return TESSARY_RESULT_OK;
            if (!stood) return TESSARY_RESULT_CONNECTION_FAILED;
            if (seconds > 0 && steady_clock::now() >= end) return TESSARY_RESULT_TIMEOUT;
        }
    }

private:
    TessaryServerHandle *handle_;
    int32 number_;
};

} // namespace zorp10
