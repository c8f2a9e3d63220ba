// Containers whose print data is a run list, which names each child by its position.
#include <cstdio>

#include "api/containers/reports.h"
#include "api/containers/steps.h"
#include "api/shared/results.h"

using namespace zorp10;
using namespace zorp10::containers;

namespace {

// write(tags, run_list) makes or changes the container.
template <class Write>
TessaryResult write_batch_list(TessarySessionHandle *session, char **child_ids, int32 count, Write write)
{
    if (!all_there(child_ids, count)) return TESSARY_RESULT_BAD_PARAM;
    const std::span children = elements(child_ids, count);

    auto tags = OwnedArray<char *>::of_zeros(children.size());
    std::string run_list = "#RUNLIST\n";
    for (std::size_t position = 0; position < children.size(); ++position) {
        char tag[24];
        std::snprintf(tag, sizeof tag, "%04zX", position);
        tags[position] = new_text(tag).release();
        run_list.append(tag).push_back('\n');
    }

    if (const TessaryResult written = write(tags.get(), run_list.c_str()); failed(written)) return written;
    for (const char *const child : children) report(session, Report::batch_status, child);
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_JOBM_createBatchListContainerJob(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                             const char *jobtitle, const char *jobuser, char **container_job_id,
                                                             TessaryNBTicket *)
{
    clear(container_job_id);
    return write_batch_list(session, child_job_ids, n_jobs, [&](char **tags, const char *run_list) {
        return trpc_blocking_JOBM_assembleContainerJob2(session, child_job_ids, tags, n_jobs, jobtitle, jobuser, run_list,
                                                        TESSARY_CJTYPE_BATCH_LIST, container_job_id, nullptr);
    });
}

TessaryResult trpc_blocking_JOBM_updateBatchListContainerJob(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                             const char *container_job_id, TessaryNBTicket *)
{
    return write_batch_list(session, child_job_ids, n_jobs, [&](char **tags, const char *run_list) {
        return trpc_blocking_JOBM_updateContainerJob(session, child_job_ids, tags, n_jobs, run_list, container_job_id, nullptr);
    });
}
