// The body of every remote operation: exactly one call through the core.
#include "services/call_terms.h"
#include "services/outputs.h"
#include "services/pushed_jobs.h"
#include "services/tag.h"
#include "services/text_outputs.h"

namespace zorp10 {
namespace {

// 0: the server has the call with another interface, and it isn't made. 1: the same. Anything else: not known. Questions for
// its version, which return nothing, go to every server, and so does the set-up of a connection.
int32 pass_gate(const Operation &operation, TessaryServerHandle *handle)
{
    if (operation.returns == Operation::Returns::nothing || CallTerms::of(handle).sets_up) return -1;
    int32 answer = operation.fingerprint.load(std::memory_order_relaxed);
    if (answer == -1) {
        answer = trpc_client_fingerprint_lookup(handle, operation.call_fingerprint, operation.interface_fingerprint);
        if (answer != -2) operation.fingerprint.store(answer, std::memory_order_relaxed); // else the next call asks again
    }
    return answer;
}

// Since the call was let through, its connection may have been closed, or replaced by one that isn't ready for it yet.
bool is_open(const Wire &wire, TessaryServerHandle *handle)
{
    return wire.out && wire.in && state_of(handle) == TESSARY_RESULT_OK;
}

bool is_new_session(const Item &item) { return item.kind == Kind::session_handle && item.way == Way::out; }

int32 send(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle, const Wire &wire, bool confirmed,
           JobCall &job, CoreBlock &reply)
{
    if (has_bad_count(operation, arguments)) return ZORPCORE_BAD_COUNT;
    if (!is_open(wire, handle)) return ZORPCORE_NO_CONNECTION;
    char *encoded = nullptr;
    const int32 length = operation.encode(wire, &encoded, arguments);
    const CoreBlock request(encoded);
    if (length < 0) return length;

    tshx *const record = tessary_get_tshx(handle);
    const char *const position = wire.out->buffer ? wire.out->buffer + wire.out->offset : nullptr;
    const int32 seconds = time_limit(handle);
    const Terms terms = CallTerms::of(handle);
    // Such a step is sent all the same, since it may tidy up, and ends as it would after the wait. But a session would stay open.
    const bool is_in_vain = !operation.push && terms.grace < 1 && BodyRun::waits_no_more_for(wire.uid);
    if (is_in_vain && std::ranges::any_of(operation.parameters, is_new_session)) return ZORPCORE_NOT_SENT;
    const int32 awaited = terms.unless_silent || is_in_vain ? ZORPCORE_UNLESS_SILENT : ZORPCORE_AWAITED;
    char *answer = nullptr;
    int32 code = [&] {
        // The application's progress callback may run during the call, and make calls of its own.
        const CallTerms::Lifted for_the_callback;
        return trpc_call(wire.uid, operation.name, request.get(), length, position, &answer, wire.version,
                         operation.family->major, operation.family->minor, seconds, record ? read(record->idle_timeout_secs) : 0,
                         operation.push ? ZORPCORE_PUSHED : awaited, confirmed ? "match" : operation.interface_fingerprint,
                         ticket_of(operation, arguments), core_tag);
    }();
    outputs_arrived = false; // the callback's, if any
    reply.reset(answer);
    if (code == ZORPCORE_NO_REPLY || code == ZORPCORE_NOT_SENT) BodyRun::note_vain_wait(wire.uid);
    if (!operation.push && code == ZORPCORE_ONE_WAY) code = ZORPCORE_NO_REPLY; // as after the wait
    if (code != ZORPCORE_NO_CONNECTION && code != ZORPCORE_NOT_SENT) {
        job.note_request();
        if (operation.once) BodyRun::note_request();
    }
    if (code >= 0) BodyRun::note_answer(handle);
    return code;
}

// A session that the call opens belongs to this connection, whatever the server says of the rest.
void bind_new_sessions(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle)
{
    for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
        if (!is_new_session(operation.parameters[i])) continue;
        if (auto *const session = arguments[i].as<TessarySessionHandle *>()) session->server_handle = handle;
    }
}

// A body may be about to build on it.
bool needs_whole_answer(const Operation &operation)
{
    const auto comes_back = [](const Item &item) {
        return item.way != Way::in && item.kind != Kind::server_handle && item.kind != Kind::ticket;
    };
    return Caller::current().needs_whole_answers && std::ranges::any_of(operation.parameters, comes_back);
}

// Of the reply that has just been decoded. The room that the caller has doesn't say how many entries came.
bool lacks_needed_number(const Operation &operation)
{
    if (operation.room && trpc_client_trpc_sscanf_lacked_count()) return true;
    return trpc_client_trpc_sscanf_lacked_number() && needs_whole_answer(operation);
}

// Decodes the reply into the caller's outputs, and gives its result.
int32 receive(const Operation &operation, const Slot *arguments, const Wire &wire, const char *reply)
{
    int32 result = TESSARY_RESULT_OK;
    TextOutputs texts(operation, arguments);
    if (operation.decode(wire, reply, &result, texts.decoded()) < 0) return TESSARY_RESULT_PROTOCOL_ERROR;
    const bool succeeded = result == TESSARY_RESULT_OK;
    if (!texts.fit() || (succeeded && has_incomplete_record(operation, arguments))) {
        release_outputs(operation, texts.decoded());
        return succeeded ? TESSARY_RESULT_PROTOCOL_ERROR : result;
    }
    texts.deliver();
    outputs_arrived = true;
    // What has come is handed out as with any refusal: it may name something that the server has made.
    return succeeded && lacks_needed_number(operation) ? TESSARY_RESULT_PROTOCOL_ERROR : result;
}

// Silence is no yes.
int32 result_of_silence(const Operation &operation, const Slot *arguments)
{
    const auto is_required_output = [](const Item &item) { return item.required && item.way != Way::in; };
    if (operation.verdict || operation.room || needs_whole_answer(operation) ||
        std::ranges::any_of(operation.parameters, is_required_output))
        return TESSARY_RESULT_PROTOCOL_ERROR;
    TextOutputs(operation, arguments).deliver(); // empty texts
    return TESSARY_RESULT_OK;
}

} // namespace

Slot remote_call(const Operation &operation, const Slot *arguments)
{
    outputs_arrived = false;
    TessaryServerHandle *const handle = connection_of(operation, arguments);
    if (!handle) return Slot(TESSARY_RESULT_INVALID_HANDLE);
    const int32 gate = pass_gate(operation, handle);
    if (gate == 0) return Slot(TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE);
    if (served_in_process(operation, arguments, handle)) return run_in_process(operation, arguments, handle);

    // The cipher states go when this thread asks the core for the next connection's, as the gate may do.
    const int32 uid = read(handle->uid);
    if (const int32 only = CallTerms::of(handle).connection; only != 0 && only != uid)
        return Slot(TESSARY_RESULT_CONNECTION_FAILED);
    JobCall job(operation, arguments, handle, uid);
    if (job.is_refused()) return Slot(TESSARY_RESULT_CONNECTION_FAILED);
    const Wire wire{uid, read(handle->trpc_version), read(handle->encrypted), tessary_get_fish_state_out(uid),
                    tessary_get_fish_state_in(uid)};
    CoreBlock reply;
    const int32 code = send(operation, arguments, handle, wire, gate == 1, job, reply);
    if (code < 0) {
        const TessaryResult failure = tessary_client_trpc_map_return_codes(code, handle, operation.name);
        if (failure == TESSARY_RESULT_CONNECTION_FAILED) job.note_lost_connection();
        return Slot(failure);
    }

    bind_new_sessions(operation, arguments, handle);
    const int32 result = reply ? receive(operation, arguments, wire, reply.get()) : result_of_silence(operation, arguments);
    job.note_answer(result);
    return Slot(result);
}

} // namespace zorp10
