// Repeats a body while its connection is being re-established.
#include <array>

#include "services/call.h"
#include "services/call_terms.h"
#include "services/connection_state.h"
#include "services/outputs.h"
#include "services/waiting.h"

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

// False: the call is given up, and isn't sent any more.
bool pause_before_next(TessaryNBTicket *ticket, const Terms &terms)
{
    TessaryNBTicket outer = terms.given_up_with.record();
    pause(2, terms.given_up_with ? &outer : ticket);
    return !nb_is_canceled(ticket) && !terms.given_up_with.cancelled();
}

} // namespace

Slot retry_layer(const Operation &operation, const Slot *arguments)
{
    BodyRun run;
    TessaryServerHandle *const handle = operation.unchecked ? nullptr : connection_of(operation, arguments);
    Counts counts(operation, arguments);
    if (operation.carrier < 0 || operation.returns != Operation::Returns::result)
        return attempt(operation, arguments, handle, counts);

    const int64 begin = tessary_core_time(nullptr);
    const Terms terms = CallTerms::of(handle);
    TessaryNBTicket *const ticket = ticket_of(operation, arguments);
    for (;;) {
        if (handle && read(handle->self) != handle) return Slot(TESSARY_RESULT_INVALID_HANDLE);
        const int32 limit = handle ? time_limit(handle) : 0;
        bool waiting = handle && terms.waits && is_kept_alive(handle);

        outputs_arrived = false;
        const Slot result = attempt(operation, arguments, handle, counts);
        if (nb_is_canceled(ticket)) return Slot(TESSARY_RESULT_CANCELED);
        if (limit > 0 && tessary_core_time(nullptr) - begin > limit) waiting = false;
        const bool repeatable = run.repeatable && !(operation.once && run.went_out);
        if (result.as<TessaryResult>() != TESSARY_RESULT_CONNECTION_FAILED || !waiting || !repeatable) return result;
        // A server may say so itself, and send outputs along.
        if (operation.body == Operation::Body::remote && outputs_arrived) release_outputs(operation, arguments);
        if (!pause_before_next(ticket, terms)) return Slot(TESSARY_RESULT_CANCELED);
    }
}

} // namespace zorp10
