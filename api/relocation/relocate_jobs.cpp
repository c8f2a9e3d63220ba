// Moving and copying jobs to another server.
#include "api/relocation/job_by_job.h"
#include "api/shared/results.h"
#include "api/shared/session.h"

using namespace zorp10;
using namespace zorp10::relocation;

namespace {

// A connection for as long as the body runs.
class Destination {
public:
    explicit Destination(const Route &route)
        : result_(INIT_connectToServer(route.destination, route.user, route.password, &handle_, nullptr))
    {
    }
    ~Destination()
    {
        if (!failed(result_)) INIT_disconnectFromServer(&handle_, nullptr);
    }
    Destination(const Destination &) = delete;
    Destination &operator=(const Destination &) = delete;

    TessaryResult result() const { return result_; }
    operator TessaryServerHandle *() { return &handle_; }

private:
    TessaryServerHandle handle_{};
    const TessaryResult result_;
};

TessaryResult look_at(TessarySessionHandle *source, std::span<char *> ids, std::vector<ListedJob> &listed)
{
    for (const char *const id : ids) {
        ListedJob &job = listed.emplace_back(ListedJob{id ? id : ""});
        TessaryResult result = archive::read_children(source, id, job.contents);
        if (!failed(result)) result = archive::read_type(source, id, job.contents);
        if (!failed(result)) result = archive::read_membership(source, id, job.contents);
        if (failed(result)) return result;
    }
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_JOBM_relocateJobs(TessarySessionHandle *session, char **joblist, char ***new_job_ids,
                                              TessaryResult **results, int32 *num_jobs, const char *destination,
                                              const char *remoteuser, const char *remotepassword, TessaryNBTicket *nbticket)
{
    forbid_repetition();
    if (!joblist || !num_jobs) return TESSARY_RESULT_BAD_PARAM;
    const Route route{session, destination, remoteuser, remotepassword};
    Destination server(route);
    if (failed(server.result())) return server.result();
    Session jobs_there(server, JOBM_openSession, JOBM_closeSession);
    if (failed(jobs_there.result())) return jobs_there.result();

    clear(new_job_ids, results);
    std::vector<ListedJob> listed;
    if (const TessaryResult read = look_at(session, elements(joblist, *num_jobs), listed); failed(read)) return read;
    const Batch batch{joblist, num_jobs, new_job_ids, results};
    const bool has_containers =
        std::ranges::any_of(listed, [](const ListedJob &job) { return job.is_container() || job.contents.is_child; });
    return has_containers ? relocate_job_by_job(route, jobs_there, listed, batch, nbticket)
                          : relocate_batch(route, batch, nbticket);
}
