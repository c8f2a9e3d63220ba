#include "services/call.h"

#include <mutex>
#include <string>

#include "services/call_terms.h"
#include "services/connection_state.h"
#include "services/pushed_jobs.h"

namespace zorp10 {
namespace {

std::mutex replaced_texts;

// What the caller says of the length of an array, or of the room in it. 0 when it says nothing.
int32 supplied_count(const Operation &operation, const Item &array, const Slot *arguments)
{
    if (array.count < 0) return 0;
    const Item &counter = operation.parameters[array.count];
    if (counter.shape == Shape::value) return arguments[array.count].as<int32>();
    return counter.way == Way::in_out ? count_behind(arguments[array.count]) : 0;
}

bool lacks_required_array(const Operation &operation, const Slot *arguments)
{
    return std::ranges::any_of(operation.parameters, [&](const Item &item) {
        return item.required && supplied_count(operation, item, arguments) > 0 &&
               !argument_of(operation, item, arguments).as<void *>();
    });
}

} // namespace

thread_local bool outputs_arrived = false;

CoreBlock copy_text(char *&text)
{
    if (!read(text)) return nullptr;
    const std::lock_guard lock(replaced_texts);
    return CoreBlock(tessary_core_strdup(text));
}

void replace_text(char *&text, const char *with)
{
    CoreBlock copy(tessary_core_strdup(with));
    const std::lock_guard lock(replaced_texts);
    char *const earlier = text;
    write(text, copy.release());
    copy.reset(earlier);
}

TessaryResult state_of(TessaryServerHandle *handle)
{
    if (read(handle->self) != handle) return TESSARY_RESULT_INVALID_HANDLE;
    tshx *const record = tessary_get_tshx(handle);
    const int32 state = record ? read(record->fubar) : connected;
    const bool admits = state == connected || (state == not_ready && CallTerms::of(handle).sets_up);
    return read(handle->uid) > 0 && admits ? TESSARY_RESULT_OK : TESSARY_RESULT_CONNECTION_FAILED;
}

bool has_bad_count(const Operation &operation, const Slot *arguments)
{
    const auto is_bad = [&](const Item &item) {
        const bool needs_room = operation.room && item.shape == Shape::array && item.way == Way::out;
        return supplied_count(operation, item, arguments) < 0 || (needs_room && !arguments[item.count].as<void *>());
    };
    return std::ranges::any_of(operation.parameters, is_bad) || lacks_required_array(operation, arguments);
}

bool served_in_process(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle)
{
    return operation.in_process && !ticket_of(operation, arguments) && read(handle->use_lpc);
}

Slot run_in_process(const Operation &operation, const Slot *arguments, TessaryServerHandle *handle)
{
    const std::string name = std::string("trpc_actual_") + operation.name;
    const trpc_lpc_function served = trpc_lpc_lookup(name.c_str());
    outputs_arrived = served != nullptr;
    if (!served) return Slot(TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);

    JobCall job(operation, arguments, handle, read(handle->uid)); // its pushes have gone over the wire all the same
    if (job.is_refused()) return Slot(TESSARY_RESULT_CONNECTION_FAILED);
    const Slot result = [&] {
        const CallTerms::Lifted the_applications_own;
        return operation.in_process(served, arguments);
    }();
    job.note_answer(result.as<int32>());
    return result;
}

Slot run_body(const Operation &operation, const Slot *arguments)
try {
    // A remote call looks for itself, since bodies call it without this layer too.
    if (operation.body != Operation::Body::remote && lacks_required_array(operation, arguments))
        return Slot(int32{ZORPCORE_BAD_COUNT});
    return operation.blocking(arguments);
} catch (const std::exception &fault) {
    tessary_trace1(__FILE__, __LINE__, "%s ends with an exception: %s\n", operation.name, fault.what());
    if (operation.returns != Operation::Returns::result) return {};
    const bool lacks_memory = dynamic_cast<const std::bad_alloc *>(&fault) != nullptr;
    return Slot(lacks_memory ? TESSARY_RESULT_SYSTEM_ERROR : TESSARY_RESULT_GENERAL_FAILURE);
}

} // namespace zorp10
