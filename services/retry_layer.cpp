// Repeats a body while its connection is being re-established.
#include <array>

#include "services/call.h"
#include "services/call_terms.h"
#include "services/connection_state.h"
#include "services/outputs.h"

using namespace std::chrono_literals;

namespace zorp10 {
namespace {

// The counts that go both ways: an attempt may have left its own answer there.
class Counts {
public:
    Counts(const Operation &operation, const Slot *arguments)
    {
        for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
            const Item &item = operation.parameters[i];
            if (item.kind == Kind::int32_ && item.shape == Shape::pointer && item.way == Way::in_out &&
                arguments[i].as<int32 *>())
                kept_[size_++] = {arguments[i].as<int32 *>(), *arguments[i].as<int32 *>()};
        }
    }
    // Only for a body that does run again: a call that gives up reports what its last run has left.
    void put_back_for_run()
    {
        if (!std::exchange(has_run_, true)) return;
        for (std::size_t i = 0; i < size_; ++i) *kept_[i].where = kept_[i].value;
    }

private:
    struct Count {
        int32 *where;
        int32 value;
    };
    std::array<Count, max_parameters> kept_;
    std::size_t size_ = 0;
    bool has_run_ = false;
};

// Any state of a NULL handle will do.
Slot attempt(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle, Counts &counts)
{
    const TessaryResult state = handle ? state_of(handle) : TESSARY_RESULT_OK;
    if (state != TESSARY_RESULT_OK) return Slot(state);
    counts.put_back_for_run();
    return run_body(operation, arguments);
}

// A call's own cancel ends it at once. The calls that work for it have no such end: a short outage mustn't keep them from
// finishing or tidying up. They give up after a grace, and then fail as they do when their time is up.
class Outage {
public:
    Outage(const BodyRun &run, TessaryServerHandle *handle, const Terms &terms)
        : run_(run), handle_(handle), grace_(terms.grace > 0 ? std::chrono::seconds(terms.grace) : usual_grace)
    {
    }

    bool is_too_long() const { return run_.has_outlasted(grace_, handle_); }

    // Ends early with the grace, so that a last attempt finds a connection that has come back just in time. It looks again and
    // again, since the core has no wait that any of several tickets ends.
    void pause(TessaryNBTicket *ticket) const
    {
        const auto end = std::chrono::steady_clock::now() + between_attempts;
        while (!nb_is_canceled(ticket) && !is_too_long() && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(10ms);
    }

private:
    static constexpr std::chrono::seconds between_attempts{2};
    static constexpr std::chrono::seconds usual_grace{3};

    const BodyRun &run_;
    TessaryServerHandle *const handle_;
    const std::chrono::seconds grace_;
};

} // namespace

bool is_given_up(TessaryServerHandle *handle)
{
    if (!handle || state_of(handle) == TESSARY_RESULT_OK) return false;
    const BodyRun as_a_call{TicketId()};
    return Outage(as_a_call, handle, CallTerms::of(handle)).is_too_long();
}

Slot retry_layer(const Operation &operation, const Slot *arguments)
{
    TessaryServerHandle *const handle = operation.unchecked ? nullptr : connection_of(operation, arguments);
    TessaryNBTicket *const ticket = ticket_of(operation, arguments);
    Counts counts(operation, arguments);
    // The calls that are made during a connect, a search or the application's own work don't work for that.
    if (operation.carrier < 0) return attempt(operation, arguments, handle, counts);
    BodyRun run{TicketId(handle ? ticket : nullptr)};
    if (operation.returns != Operation::Returns::result) return attempt(operation, arguments, handle, counts);

    const int64 begin = tessary_core_time(nullptr);
    const Terms terms = CallTerms::of(handle);
    const Outage outage(run, handle, terms);
    const bool began_down = terms.insists && handle && state_of(handle) != TESSARY_RESULT_OK;
    for (;;) {
        if (handle && read(handle->self) != handle) return Slot(TESSARY_RESULT_INVALID_HANDLE);
        const int32 limit = !handle ? 0 : began_down ? patience_of(time_limit(handle)) : time_limit(handle);
        bool waiting = handle && terms.waits && is_kept_alive(handle);

        outputs_arrived = false;
        const Slot result = attempt(operation, arguments, handle, counts);
        if (nb_is_canceled(ticket)) return Slot(TESSARY_RESULT_CANCELED);
        if (limit > 0 && tessary_core_time(nullptr) - begin > limit) waiting = false;
        const bool repeatable = run.repeatable() && !(operation.once && run.went_out());
        if (result.as<TessaryResult>() != TESSARY_RESULT_CONNECTION_FAILED || !waiting || !repeatable) return result;
        if (outage.is_too_long()) return result;
        // A server may say so itself, and send outputs along.
        if (operation.body == Operation::Body::remote && outputs_arrived) release_outputs(operation, arguments);
        outage.pause(ticket);
        if (nb_is_canceled(ticket)) return Slot(TESSARY_RESULT_CANCELED);
    }
}

} // namespace zorp10
