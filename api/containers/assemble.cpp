// A new container over jobs that are on the server.
#include <cstring>

#include "api/containers/steps.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"

using namespace zorp10;
using namespace zorp10::containers;

namespace {

TessaryResult read_id(TessarySessionHandle *job, Text &id)
{
    char buffer[job_id_size] = "";
    if (const TessaryResult read = DL_getJobID(job, buffer, nullptr); failed(read)) return read;
    id = new_text(buffer);
    return *id ? TESSARY_RESULT_OK : TESSARY_RESULT_PROTOCOL_ERROR;
}

// The close tells of data that the server couldn't take, but not of data that never got there.
TessaryResult submit(Session &job, TessaryContainerJobType type, const char *jobfile)
{
    const TessaryResult written = type == TESSARY_CJTYPE_BATCH_LIST
                                      ? DL_writeBuffer(job, jobfile, static_cast<int32>(std::strlen(jobfile)), nullptr)
                                      : DL_writeRemoteFile(job, jobfile, nullptr);
    if (is_unknown(written)) return written;
    return first_failure(job.close_with(DL_closeSession), written);
}

TessaryResult mark(TessarySessionHandle *session, const Children &children, const char *container, const Settings &moved)
{
    ChildWriter writer(session);
    for (const Child &child : children) {
        writer.take_away(child.id, moved);
        writer.set(child.id, child_key, container);
    }
    return writer.result();
}

} // namespace

TessaryResult trpc_blocking_JOBM_assembleContainerJob2(TessarySessionHandle *session, char **child_job_ids, char **child_job_tags,
                                                       int32 n_jobs, const char *jobtitle, const char *jobuser,
                                                       const char *jobfile, TessaryContainerJobType container_type,
                                                       char **container_job_id, TessaryNBTicket *)
{
    clear(container_job_id);
    const auto children = children_from(child_job_ids, child_job_tags, n_jobs);
    const bool lacks_run_list = container_type == TESSARY_CJTYPE_BATCH_LIST && !jobfile;
    if (!container_job_id || n_jobs < 0 || !children || lacks_run_list) return TESSARY_RESULT_BAD_PARAM;

    const bool is_original = container_type == TESSARY_CJTYPE_ORIGINAL;
    Inheritance inheritance;
    if (is_original)
        if (const TessaryResult gathered = inheritance.gather(session, *children); failed(gathered)) return gathered;
    const AttributeList list = container_attribute(text_of(container_type), *children);

    // The job is discarded unless it gets as far as its data.
    Session job(
        [&](TessarySessionHandle *handle) {
            return DL_openSession(session->server_handle, "hold", jobtitle, jobuser, handle, nullptr);
        },
        DL_cancel);
    if (failed(job.result())) return job.result();
    Text id;
    if (const TessaryResult read = read_id(job, id); failed(read)) return read;
    if (const TessaryResult inherited = inheritance.write_on(session, id.get()); is_unknown(inherited)) return inherited;
    if (const TessaryResult listed = JOBM_setJobAttributes(session, id.get(), list.get(), nullptr); failed(listed)) return listed;
    if (const TessaryResult submitted = submit(job, container_type, jobfile); failed(submitted)) return submitted;

    // The container exists now, and the caller learns of it whatever becomes of the rest.
    const char *const container = id.get();
    id.hand_to(container_job_id);
    const CallTerms bridged = bridge_outages(session);
    if (const TessaryResult marked = mark(session, *children, container, inheritance.moved()); failed(marked)) return marked;
    stamp(session, container);
    return is_original ? discard_raster(session, container) : TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_JOBM_assembleContainerJob(TessarySessionHandle *session, char **child_job_ids, char **child_job_tags,
                                                      int32 n_jobs, const char *jobtitle, const char *jobuser,
                                                      const char *jobfile, char **container_job_id, TessaryNBTicket *)
{
    return trpc_blocking_JOBM_assembleContainerJob2(session, child_job_ids, child_job_tags, n_jobs, jobtitle, jobuser, jobfile,
                                                    TESSARY_CJTYPE_ORIGINAL, container_job_id, nullptr);
}

TessaryResult trpc_blocking_JOBM_newContainerJob(TessarySessionHandle *session, char **child_job_ids, int32 n_jobs,
                                                 const char *layout_data, const char *jobtitle, const char *jobuser,
                                                 char **container_job_id, TessaryNBTicket *)
{
    clear(container_job_id);
    if (!container_job_id || !all_there(child_job_ids, n_jobs)) return TESSARY_RESULT_BAD_PARAM;

    int32 count = n_jobs;
    OwnedArray<char *> tags(&count);
    Text jobfile;
    const TessaryResult made =
        ask(JOBM_createContainerJobFile, session, child_job_ids, tags.out(), &count, layout_data, jobfile.out());
    if (failed(made)) return made;

    // The server may take fewer children than it was offered.
    if (count < 0 || count > n_jobs || !all_there(tags.get(), count)) return TESSARY_RESULT_PROTOCOL_ERROR;
    return trpc_blocking_JOBM_assembleContainerJob(session, child_job_ids, tags.get(), count, jobtitle, jobuser, jobfile.get(),
                                                   container_job_id, nullptr);
}
