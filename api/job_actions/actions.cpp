// An action on jobs, and the proof print for servers that have none.
#include <array>
#include <cstdlib>

#include "api/job_actions/list_of_one.h"
#include "api/jobs/single_job.h"
#include "api/shared/attributes.h"
#include "api/shared/two_waits.h"

using namespace zorp10;

namespace {

enum class Content { ordinary, variable_data, imposed_variable_data };

bool is_among(const Text &text, std::initializer_list<std::string_view> those)
{
    return text && std::ranges::count(those, text.get()) > 0;
}

bool has_records(JobReader &job)
{
    const Text count = job.value("record count");
    return count && std::strtoll(count.get(), nullptr, 10) > 0; // however large
}

Content content_of(JobReader &job)
{
    const Text language = job.value("pdl");
    const Text layout = job.value("OvImpLayout");
    const bool is_variable = is_among(language, {"vpc", "vps", "ppml", "qdm", "vipp"}) ||
                             (is_among(language, {"postscript", "pdf"}) && has_records(job));
    if (!is_variable) return Content::ordinary;
    return layout ? Content::imposed_variable_data : Content::variable_data;
}

// One hidden copy, of the first record where there are records. An entry without a value clears what the job had.
AttributeList proof_settings(Content content)
{
    constexpr bool locked = true;
    ListBuilder settings;
    settings.add("display hidden?", "yes", locked).add("delete by ui", "yes", locked).add("print type", "proof print", locked);
    settings.add("num copies", "1");
    if (content == Content::variable_data)
        settings.add("OvOutPrintUnits", "Records").add("OvOutPrintRange", "1").add("OvPageRange", nullptr);
    if (content == Content::imposed_variable_data) {
        settings.add("OvInpPrintUnits", "Records").add("OvInpPrintRange", "1").add("OvOutPrintUnits", "None");
        settings.add("OvPageRange", nullptr).add("OvPrintUnits", nullptr).add("OvPrintRange", nullptr);
    }
    return settings.finish({.locked = true, .nested = false});
}

TessaryResult print_copy(TessarySessionHandle *session, char *copy)
{
    tessary_trace1(__FILE__, __LINE__, "trpc_physical_JOBM_performAction print proof print job %s\n", copy);
    const TessaryResult result = trpc_physical_JOBM_performAction(session, &copy, 1, TESSARY_JOBACTION_PRINT, nullptr);
    if (failed(result))
        tessary_trace1(__FILE__, __LINE__, "trpc_physical_JOBM_performAction print proof print job %s returned error %d\n", copy,
                       result);
    return result;
}

// The job itself is only read. Its copy stays on the server, whatever becomes of it.
TessaryResult proof_print(TessarySessionHandle *session, const char *job_id)
try {
    std::array<char, job_id_size> buffer{};
    char *const copy = buffer.data();
    const TessaryResult duplicated = JOBM_duplicateJob(session, job_id, copy, nullptr);
    if (!failed(duplicated)) tessary_trace1(__FILE__, __LINE__, "do proof print new job %s\n", copy);
    if (const TessaryResult result = with_duplicate(duplicated, copy, job_id); failed(result)) return result;

    JobReader job(session, job_id);
    const Content content = content_of(job);
    if (failed(job.result())) return job.result(); // every record might be printed
    if (content == Content::imposed_variable_data) tessary_trace1(__FILE__, __LINE__, "proof print impose job: %s\n", copy);

    const TessaryResult set = JOBM_setJobAttributes(session, copy, proof_settings(content).get(), nullptr);
    return failed(set) ? set : print_copy(session, copy);
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR; // of this job only
}

} // namespace

TessaryResult trpc_blocking_JOBM_performAction(TessarySessionHandle *session, char **joblist, int32 num_jobs,
                                               TessaryJobAction action, TessaryNBTicket *)
{
    if (!joblist && num_jobs > 0) return TESSARY_RESULT_BAD_PARAM;
    const TessaryResult answer = trpc_physical_JOBM_performAction(session, joblist, num_jobs, action, nullptr);
    const bool lacks_action = answer == TESSARY_RESULT_BAD_PARAM || answer == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
    if (action != TESSARY_JOBACTION_PROOF_PRINT || !lacks_action || num_jobs < 1) return answer;

    TwoWaits waits(session->server_handle);
    TessaryResult result = TESSARY_RESULT_OK;
    for (const char *const job_id : elements(joblist, num_jobs)) {
        result = first_failure(result, waits.note(proof_print(session, job_id)));
        // A silent server would be waited for with each job, and may still make copies that nothing prints.
        if (waits.are_over() || failed(failure_if_in_vain(session->server_handle))) break;
    }
    return result;
}

TessaryResult trpc_blocking_JOBM_performActionForSingleJob(TessarySessionHandle *session, TessaryJobAction action,
                                                           const char *job_id, TessaryNBTicket *)
{
    return JOBM_performAction(session, ListOfOne(job_id), 1, action, nullptr);
}
