// The client carries jobs over itself: it archives each into a working directory, and restores it at the destination.
#include <mutex>

#include "api/archive/archive_job.h"
#include "api/archive/directory.h"
#include "api/archive/progress.h"
#include "api/archive/working_directory.h"
#include "api/relocation/relocation.h"
#include "api/shared/same_connection.h"
#include "api/shared/session.h"
#include "api/shared/two_waits.h"

namespace zorp10::relocation {
namespace {

using namespace archive;

constexpr float32 progress_end = 49; // of each archiving and each restore

// Where the archives lie meanwhile. It is one for all calls, and other processes may use it too, so nobody empties it. The last
// call of this process removes it if it is empty.
class TransitDirectory {
public:
    static constexpr char path[] = "./JOBM_relocateJobs";

    TransitDirectory()
    {
        const std::lock_guard held(lock_);
        ++users_;
    }
    ~TransitDirectory()
    {
        const std::lock_guard held(lock_);
        if (--users_ == 0) directory_.remove_if_empty();
    }
    TransitDirectory(const TransitDirectory &) = delete;
    TransitDirectory &operator=(const TransitDirectory &) = delete;

    // For each archive, since another process may have removed it.
    TessaryResult make() const
    {
        const std::lock_guard held(lock_);
        return directory_.make();
    }

private:
    static inline std::mutex lock_;
    static inline int users_ = 0;
    // Never destroyed: a move may run on while the process exits.
    static inline WorkingDirectory &directory_ = *new WorkingDirectory(path);
};

class Carrier {
public:
    Carrier(TessarySessionHandle *source, TessarySessionHandle *destination, bool moves, TessaryNBTicket *ticket)
        : source_(source), destination_(destination), moves_(moves), ticket_(ticket)
    {
    }

    // Gives the result of its last step, of which the job's own may tell less.
    TessaryResult carry(char *job, Outcome &outcome)
    {
        // No other job would get there, so none is fetched in vain.
        if (!connection_.stands()) return outcome.result = TESSARY_RESULT_CONNECTION_FAILED;
        if (at_destination_.are_over()) return outcome.result = TESSARY_RESULT_TIMEOUT;
        const Archived archived = archive(job);
        at_source_.note(archived.result);
        const DirectoryGuard guard(archived.directory);
        if (failed(archived.result)) {
            outcome.result = archived.result == TESSARY_RESULT_CANCELED ? archived.result : TESSARY_RESULT_JOB_NOT_FOUND;
            return archived.result;
        }
        outcome = restore(archived.directory);
        at_destination_.note(outcome.result);
        if (outcome.new_id && moves_) at_source_.note(JOBM_performAction(source_, &job, 1, TESSARY_JOBACTION_DELETE, nullptr));
        return outcome.result;
    }

private:
    // Not through the operation, which wouldn't tell the name of our directory from one that the server has left.
    Archived archive(const char *job)
    {
        if (nb_is_canceled(ticket_)) return {TESSARY_RESULT_CANCELED};
        if (at_source_.are_over()) return {TESSARY_RESULT_TIMEOUT};
        if (const TessaryResult made = directory_.make(); failed(made)) return {made}; // or it would be prepared in vain
        const ArchiveOrder order{.save_thumbnail = true,
                                 .save_raster = true,
                                 .to_client = true,
                                 .folder = TransitDirectory::path,
                                 .progress_end = progress_end,
                                 .make_folder = [this] { return directory_.make(); }};
        return archive_job(source_, job, order, ticket_);
    }

    // A restore follows a link that it is given, and one in the archive's place may lead to the user's private files.
    Outcome restore(const std::string &directory)
    {
        const PinnedEntry pinned(directory);
        if (failed(pinned.as_directory())) return {pinned.as_directory()};
        const std::string path = pinned.path();
        Text new_id;
        const TessaryResult ended =
            run_step(ticket_, {.window = Window{0, progress_end, fine_steps}}, [&](TessaryNBTicket *inner) {
                return JOBM_unarchiveFromPath_s(destination_, true, path.c_str(), new_id.out(), inner);
            });
        return Outcome::of(ended, std::move(new_id));
    }

    TessarySessionHandle *const source_;
    TessarySessionHandle *const destination_;
    const bool moves_;
    TessaryNBTicket *const ticket_;
    const TransitDirectory directory_;
    const SameConnection connection_{destination_->server_handle}; // which isn't re-established
    TwoWaits at_source_{source_->server_handle};
    TwoWaits at_destination_{destination_->server_handle};
};

TessaryResult fail_all(std::vector<Outcome> &outcomes, TessaryResult failure, const Batch &batch)
{
    for (Outcome &outcome : outcomes) outcome.result = failure;
    return hand_over(outcomes, failure, batch);
}

} // namespace

TessaryResult relocate_through_archive(TessaryServerHandle *source, TessaryServerHandle *destination, const Batch &batch,
                                       TessaryNBTicket *ticket)
{
    std::vector<Outcome> outcomes(static_cast<std::size_t>(*batch.count));
    Session to(destination, JOBM_openSession, JOBM_closeSession);
    if (failed(to.result())) return fail_all(outcomes, to.result(), batch);
    Session from(source, JOBM_openSession, JOBM_closeSession);
    if (failed(from.result())) return fail_all(outcomes, from.result(), batch);

    Carrier carrier(from, to, !batch.new_ids, ticket);
    TessaryResult last = TESSARY_RESULT_OK;
    for (std::size_t i = 0; i < outcomes.size(); ++i) last = carrier.carry(batch.jobs[i], outcomes[i]);
    to.end(); // before the source's
    return hand_over(outcomes, last, batch);
}

} // namespace zorp10::relocation
