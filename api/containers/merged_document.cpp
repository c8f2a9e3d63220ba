// Merged documents are the server's work. It is told the name by which this client knows it.
#include "api/containers/reports.h"
#include "layers.h"

using namespace zorp10::containers;

TessaryResult trpc_blocking_JOBM_createMergedDocumentFile(TessarySessionHandle *session, char **child_job_ids,
                                                          char ***child_job_tags, int32 *n_jobs, char **jobfile,
                                                          TessaryNBTicket *)
{
    return trpc_physical_JOBM_createMergedDocumentFile(session, session->server_handle->hostname, child_job_ids, child_job_tags,
                                                       n_jobs, jobfile, nullptr);
}

TessaryResult trpc_blocking_JOBM_updateMergedDocumentJob(TessarySessionHandle *session, const char *JobID,
                                                         char **original_child_ids, char **updated_child_ids, int32 n_jobs,
                                                         TessaryNBTicket *)
{
    return trpc_physical_JOBM_updateMergedDocumentJob(session, JobID, session->server_handle->hostname, original_child_ids,
                                                      updated_child_ids, n_jobs, nullptr);
}

TessaryResult trpc_blocking_JOBM_refreshPreparse(TessarySessionHandle *session, const char *JobID, TessaryNBTicket *)
{
    report(session, Report::merged_document_refresh, JobID);
    return TESSARY_RESULT_OK;
}
