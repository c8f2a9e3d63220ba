// All jobs at once, and those with certain numbers.
#include "api/jobs/job_list.h"

#include <unordered_map>
#include <vector>

#include "api/jobs/single_job.h"
#include "api/shared/numbers.h"
#include "api/shared/outcome.h"

using namespace zorp10;

namespace {

constexpr int32 most_jobs = 4'194'304; // the largest reply, in IDs of full length

std::optional<int32> number_of(const char *job_id)
{
    const std::size_t dot = std::string_view(job_id).rfind('.');
    return dot == std::string_view::npos ? std::nullopt : leading_number<int32>(job_id + dot + 1);
}

// A list that the server refuses holds no job. But one mustn't pass for missing because nothing is known of it.
TessaryResult list_for_search(TessarySessionHandle *session, OwnedArray<char *> &ids)
{
    return failure_if_unknown(JOBM_getAllJobs(session, ids.out(), ids.count_out(), nullptr));
}

} // namespace

TessaryResult zorp10::list_all_jobs(TessarySessionHandle *session, OwnedArray<char *> &ids,
                                    const std::function<TessaryResult(char **, int32 *)> &list, TessaryResult for_negative_count)
{
    int32 counted = 0;
    if (const TessaryResult result = ask(trpc_blocking_JOBM_getNumJobs, session, &counted); failed(result)) return result;
    if (counted < 1) return counted < 0 ? for_negative_count : TESSARY_RESULT_OK;
    if (counted > most_jobs) return TESSARY_RESULT_PROTOCOL_ERROR;

    *ids.out() = allocate<char *>(static_cast<std::size_t>(counted));
    int32 &count = *ids.count_out();
    count = counted;
    for (char *&buffer : ids) buffer = allocate<char>(job_id_size);
    const TessaryResult result = list(ids.get(), &count);

    count = std::clamp(count, 0, counted); // jobs may have gone meanwhile
    for (char *&spare : elements(ids.get() + count, counted - count)) dispose(std::exchange(spare, nullptr));
    return result;
}

TessaryResult trpc_blocking_JOBM_getAllJobs(TessarySessionHandle *session, char ***joblist, int32 *num_jobs, TessaryNBTicket *)
{
    if (!joblist || !num_jobs) return TESSARY_RESULT_BAD_PARAM;
    clear(joblist, num_jobs);
    OwnedArray<char *> ids;
    const TessaryResult result = list_all_jobs(session, ids, [=](char **buffers, int32 *count) {
        return trpc_blocking_JOBM_getJobList(session, 0, 0, buffers, count, nullptr);
    });
    if (result != TESSARY_RESULT_CONNECTION_FAILED) ids.hand_to(joblist, num_jobs); // a repetition would lose them
    return result;
}

TessaryResult trpc_blocking_JOBM_findJobByNumber(TessarySessionHandle *session, int32 job_number, char **JobID, TessaryNBTicket *)
{
    if (job_number < 0 || !JobID) return TESSARY_RESULT_BAD_PARAM;
    clear(JobID);
    OwnedArray<char *> ids;
    if (const TessaryResult listed = list_for_search(session, ids); failed(listed)) return listed;
    const char *last = nullptr;
    for (const char *const id : ids)
        if (number_of(id) == job_number) last = id;
    copy_of(last).hand_to(JobID);
    return last ? TESSARY_RESULT_OK : TESSARY_RESULT_JOB_NOT_FOUND;
}

TessaryResult trpc_blocking_JOBM_findJobsByNumber(TessarySessionHandle *session, int32 *job_numbers, int32 n_jobnums,
                                                  char ***found_IDs, int32 *n_found, TessaryNBTicket *)
{
    if (!found_IDs || !n_found || (!job_numbers && n_jobnums > 0)) return TESSARY_RESULT_BAD_PARAM;
    clear(found_IDs, n_found);
    OwnedArray<char *> ids;
    if (const TessaryResult listed = list_for_search(session, ids); failed(listed)) return listed;
    std::unordered_map<int32, const char *> first_with;
    for (const char *const id : ids)
        if (const auto number = number_of(id)) first_with.emplace(*number, id);

    std::vector<const char *> found;
    for (const int32 number : elements(job_numbers, n_jobnums))
        if (const auto job = first_with.find(number); job != first_with.end()) found.push_back(job->second);
    if (found.empty()) return TESSARY_RESULT_JOB_NOT_FOUND;

    OwnedArray<char *>::of(found, new_text).hand_to(found_IDs, n_found);
    return TESSARY_RESULT_OK;
}
