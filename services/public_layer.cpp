// The layers on both sides of a thread change: the one that the application calls, and the one that the core runs.
#include "services/argument_block.h"
#include "services/call_terms.h"
#include "services/original.h"
#include "services/outputs.h"
#include "services/trace.h"

namespace zorp10 {
namespace {

TessaryResult admit(const Operation &operation, TessaryServerHandle *handle)
{
    if (!handle || operation.unchecked) return TESSARY_RESULT_OK;
    const TessaryResult state = state_of(handle);
    if (state == TESSARY_RESULT_INVALID_HANDLE) return state;
    tshx *const record = tessary_get_tshx(handle);
    if (record && (read(record->copy_nb_inputs) & ~1)) {
        tessary_trace1(__FILE__, __LINE__, "ERROR: uninitialized field in tshx, when calling %s\n", operation.name);
        return TESSARY_RESULT_INVALID_HANDLE;
    }
    return state;
}

bool is_closed_session(const Operation &operation, int8 index, const Slot *arguments)
{
    return index >= 0 && operation.parameters[index].kind == Kind::session_handle &&
           !handle_behind(operation.parameters[index], arguments[index]);
}

// What stands between a caller and its call. A connection that is down isn't refused at once: that call is traced to its end.
struct Checked {
    TessaryServerHandle *handle;
    TessaryResult state;
    bool refused;
};

Checked check(const Operation &operation, const Slot *arguments, const Original &original)
{
    TessaryServerHandle *const handle = operation.unchecked ? connection_of(operation, arguments) : original.get();
    const TessaryResult state = original.is_gone() ? TESSARY_RESULT_CONNECTION_FAILED : admit(operation, handle);
    if (state == TESSARY_RESULT_INVALID_HANDLE) return {handle, state, true};
    if (handle) write(handle->last_call, operation.name);
    if (is_closed_session(operation, operation.carrier, arguments) ||
        is_closed_session(operation, operation.other_session, arguments))
        return {handle, TESSARY_RESULT_INVALID_HANDLE, true};
    return {handle, state, false};
}

bool lacks_callback_or_ticket(const Operation &operation, const Slot *arguments)
{
    return std::ranges::any_of(operation.parameters, [&](const Item &item) {
        return item.required && (item.kind == Kind::callback || item.kind == Kind::ticket) &&
               !argument_of(operation, item, arguments).as<void *>();
    });
}

// So that an application that reads the answer without looking at the result finds a no.
void begin_with_no(const Operation &operation, const Slot *arguments)
{
    for (const Item &item : operation.parameters) {
        if (!item.required || item.kind != Kind::boolean_ || item.shape != Shape::pointer) continue;
        if (auto *const answer = argument_of(operation, item, arguments).as<boolean *>()) *answer = 0;
    }
}

// Makes the private copy of the inputs that a connection may ask for. What can't be sent can't be copied either, and is
// refused in the same way.
TessaryResult copy_inputs(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle, CoreBlock &copy)
{
    if (!handle || operation.unchecked || !operation.rebuild_inputs) return TESSARY_RESULT_OK;
    tshx *const record = tessary_get_tshx(handle);
    if (!record || read(record->copy_nb_inputs) != 1) return TESSARY_RESULT_OK;
    char *copied = nullptr;
    const int32 length = operation.encode(private_copy, &copied, arguments);
    copy.reset(copied);
    return length < 0 ? tessary_client_trpc_map_return_codes(length, handle, operation.name) : TESSARY_RESULT_OK;
}

zorpcore_work work_of(const Operation &operation)
{
    if (operation.subscription) return ZORPCORE_SUBSCRIPTION;
    return operation.body == Operation::Body::remote ? ZORPCORE_REMOTE_CALL : ZORPCORE_CLIENT_BODY;
}

// Hands the call to the core, which runs the non-blocking layer. Without a caller's ticket the result is the call's own.
TessaryResult start(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle, int32 call_id)
{
    CoreBlock copy;
    if (const TessaryResult copied = copy_inputs(operation, arguments, handle, copy); copied != TESSARY_RESULT_OK) return copied;

    // The core lends the waiting thread to a ticket whose ID is 0.
    TessaryNBTicket local{operation.worker ? -1 : 0, nullptr};
    TessaryNBTicket *const given = ticket_of(operation, arguments);
    TessaryNBTicket *const ticket = given ? given : &local;
    if (given && given->ID == 0) given->ID = -1; // zeroed by its owner in place of NB_zero

    std::array<Slot, max_parameters> handed;
    std::copy_n(arguments, operation.parameters.size(), handed.begin());
    handed[operation.parameters.size() - 1] = Slot(ticket);
    ArgumentBlock block = pack(operation, handed.data(), StepTicket::hand_on_caller(given), copy.get(), call_id);
    if (!block) return TESSARY_RESULT_GENERAL_FAILURE;

    TessaryServerHandle *const earlier = ticket->server_handle;
    const bool sets_up = !given && CallTerms::of(handle).sets_up;
    ticket->server_handle = sets_up ? nullptr : handle;
    const int32 started = trpc_nb_spawn2(ticket, operation.nonblocking, block.get(), work_of(operation), operation.name,
                                         handle ? read(handle->uid) : -1);
    if (started != 0) {
        ticket->server_handle = earlier; // another call may still run on it
        return static_cast<TessaryResult>(started);
    }
    (void)block.release();
    (void)copy.release();
    if (given) {
        // The call may release the handle, which NB_cancel must not look at then.
        if (operation.unchecked) given->server_handle = nullptr;
        return TESSARY_RESULT_OK;
    }

    TessaryResult result = TESSARY_RESULT_GENERAL_FAILURE;
    nb_wait_check_progress_and_destroy(&local, nullptr, nullptr, &result);
    return result;
}

// A copy has no array without elements, but a body may tell an empty array from a missing one. It gets the caller's pointer
// then, through which it has nothing to read.
bool take_inputs_from(const char *copy, const Operation &operation, Slot *arguments, void **allocations)
{
    std::array<Slot, max_parameters> given;
    std::copy_n(arguments, operation.parameters.size(), given.begin());
    if (operation.rebuild_inputs(allocations, copy, arguments) < 0) return false;
    for (std::size_t i = 0; i < operation.parameters.size(); ++i)
        if (operation.parameters[i].shape == Shape::array && !arguments[i].as<void *>()) arguments[i] = given[i];
    return true;
}

struct Outcome {
    Slot result;
    CallTrace::Outputs outputs = CallTrace::Outputs::unset;
};

// Runs the layer beneath, and finds out whether the trace may follow the outputs.
template <class Beneath>
Outcome run_watched(const Operation &operation, const Slot *arguments, bool traced, Beneath beneath)
{
    OutputWatch watch(operation, arguments, traced);
    outputs_arrived = false;
    const Slot result = beneath(watch.arguments());
    const bool there = operation.body == Operation::Body::remote ? outputs_arrived : watch.deliver();
    const bool succeeded = operation.returns != Operation::Returns::result || result.as<int32>() == TESSARY_RESULT_OK;
    return {result, succeeded && there ? CallTrace::Outputs::set : CallTrace::Outputs::unset};
}

// What became of the outputs of the call that the non-blocking layer finished last on this thread. The public layer that
// waited for it here may have to trace them.
thread_local struct {
    int32 call_id = 0;
    CallTrace::Outputs outputs = CallTrace::Outputs::unset;
} finished;

} // namespace

Slot public_layer(const Operation &operation, const Slot *arguments)
{
    const CallTrace trace(operation, CallTrace::Layer::outer, trpc_tessary_global_get_dumpfile());
    trace.enter(arguments);
    begin_with_no(operation, arguments);
    const Original original(checked_connection_of(operation, arguments), Original::Use::call);
    const Checked checked = check(operation, arguments, original);
    if (checked.refused) return Slot(checked.state);
    TessaryNBTicket *const ticket = ticket_of(operation, arguments);

    TessaryResult result = checked.state;
    if (result == TESSARY_RESULT_CONNECTION_FAILED && !ticket && CallTerms::of(checked.handle).insists)
        result = TESSARY_RESULT_OK; // left to the retry layer
    if (result == TESSARY_RESULT_OK && lacks_callback_or_ticket(operation, arguments)) result = TESSARY_RESULT_BAD_PARAM;
    if (result == TESSARY_RESULT_OK) {
        if (checked.handle && served_in_process(operation, arguments, checked.handle))
            return run_in_process(operation, arguments, checked.handle);
        result = start(operation, arguments, checked.handle, trace.call_id());
    } else if (ticket) {
        ticket->server_handle = nullptr;
    }

    auto outputs = CallTrace::Outputs::unset;
    if (ticket)
        outputs = CallTrace::Outputs::pending;
    else if (finished.call_id == trace.call_id())
        outputs = finished.outputs;
    trace.exit(arguments, Slot(result), outputs);
    return Slot(result);
}

Slot local_layer(const Operation &operation, const Slot *arguments)
{
    const CallTrace trace(operation, CallTrace::Layer::outer, trpc_tessary_global_get_dumpfile());
    trace.enter(arguments);
    const BodyArguments for_body(operation, arguments, Original::Use::moment);
    const Checked checked = check(operation, arguments, for_body.carrier());
    if (checked.refused) return Slot(checked.state);
    Outcome outcome{Slot(checked.state)};
    if (checked.state == TESSARY_RESULT_OK)
        outcome = run_watched(operation, for_body.get(), trace.on(), [&](const Slot *used) { return run_body(operation, used); });
    trace.exit(arguments, outcome.result, outcome.outputs);
    return outcome.result;
}

TessaryResult nonblocking_layer(const Operation &operation, void *block)
{
    Arguments call;
    unpack(operation, ArgumentBlock(static_cast<char *>(block)), call);
    Slot *const arguments = call.values.data();
    const OnBehalfOf caller(call.caller ? *call.caller : Caller::current());
    void *rebuilt = nullptr;
    const bool has_inputs = !call.copy || take_inputs_from(call.copy.get(), operation, arguments, &rebuilt);
    const BodyArguments for_body(operation, arguments, Original::Use::call);

    tshx *const record = tessary_get_tshx(for_body.carrier().get());
    const CoreBlock own_target = record ? copy_text(record->dump_file) : nullptr;
    const CallTrace trace(operation, CallTrace::Layer::nonblocking,
                          record ? own_target.get() : trpc_tessary_global_get_dumpfile(), call.call_id);
    trace.enter(arguments);

    Outcome outcome{Slot(has_inputs ? TESSARY_RESULT_CONNECTION_FAILED : TESSARY_RESULT_GENERAL_FAILURE)};
    if (has_inputs && !for_body.lack_original())
        outcome = run_watched(operation, for_body.get(), trace.on() || call.call_id != 0, operation.retry);
    finished = {call.call_id, outcome.outputs};
    trace.exit(arguments, outcome.result, outcome.outputs);
    trpc_client_trpc_sscanf_free_allocs(&rebuilt);
    return operation.returns == Operation::Returns::nothing ? TESSARY_RESULT_OK : outcome.result.as<TessaryResult>();
}

} // namespace zorp10
