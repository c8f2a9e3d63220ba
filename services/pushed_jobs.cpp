#include "services/pushed_jobs.h"

#include <map>
#include <mutex>
#include <optional>

#include "services/call.h"

namespace zorp10 {

// Its pushes are counted, since other threads may push while one checks.
struct PushedJob {
    using Name = std::pair<const TessaryServerHandle *, int32>; // with the session's number

    const Name name;
    const int32 connection;
    int64 begun = 0;
    int64 sent = 0;
    int64 checked = 0;
    bool is_refused = false;
};

namespace {

struct Unchecked {
    std::mutex lock;
    std::map<PushedJob::Name, std::shared_ptr<PushedJob>> jobs;

    // Its name may be another's by now.
    void forget(const std::shared_ptr<PushedJob> &job)
    {
        if (const auto found = jobs.find(job->name); found != jobs.end() && found->second == job) jobs.erase(found);
    }
};

// Never destroyed: calls may run while the process exits.
Unchecked &all = *new Unchecked;

// The one call that takes no session has the number behind its server handle. Nothing: the caller has given no place for it.
std::optional<int32> session_number(const Operation &operation, const Slot *arguments)
{
    const auto item = std::ranges::find(operation.parameters, Kind::session_handle, &Item::kind);
    if (item == operation.parameters.end()) return arguments[operation.carrier + 1].as<int32>();
    const auto *const session = argument_of(operation, *item, arguments).as<TessarySessionHandle *>();
    return session ? std::optional(session->session_id) : std::nullopt;
}

// A close that is refused for a push's failure ends its job too. One that a refused cancel leaves may still have its hole.
bool ends_job(JobStep step, int32 result)
{
    if (result == TESSARY_RESULT_INVALID_HANDLE) return true;
    if (step == JobStep::submits) return result != TESSARY_RESULT_BUSY;
    return step == JobStep::discards && result == TESSARY_RESULT_OK;
}

} // namespace

// A push counts from before it leaves, so that no other thread's call can get past it on the next connection.
void JobCall::admit(int32 connection)
{
    const auto number = session_number(operation_, arguments_);
    if (!number) return;
    const PushedJob::Name name(handle_, *number);
    const bool pushes = operation_.job == JobStep::pushes;

    const std::lock_guard held(all.lock);
    if (const auto found = all.jobs.find(name); found != all.jobs.end()) {
        job_ = found->second;
        is_bound_ = operation_.job != JobStep::discards;
    } else if (pushes) {
        job_ = all.jobs.emplace(name, std::make_shared<PushedJob>(PushedJob{name, connection})).first->second;
    } else {
        return;
    }
    pushes_ahead_ = job_->sent;
    if (pushes) ++job_->begun;
    is_refused_ = is_bound_ && (job_->is_refused || job_->connection != connection);
    if (!is_refused_) return;
    job_->is_refused = true;
    note_lost_connection();
}

void JobCall::leave()
{
    const std::lock_guard held(all.lock);
    if (operation_.job == JobStep::pushes) went_out_ ? ++job_->sent : --job_->begun;
    if (job_->checked == job_->begun && !job_->is_refused) all.forget(job_);
}

// Waiting for the next one would be in vain.
void JobCall::note_lost_connection() const
{
    if (is_bound_) forbid_any_repetition();
}

void JobCall::note_answer(int32 result)
{
    if (operation_.job == JobStep::opens) {
        // Without a number in the reply, the caller's record may still hold that of a job with a hole.
        if (result != TESSARY_RESULT_OK || !outputs_arrived || trpc_client_trpc_sscanf_lacked_number()) return;
        const std::lock_guard held(all.lock);
        if (const auto number = session_number(operation_, arguments_)) all.jobs.erase({handle_, *number});
    } else if (job_) {
        const std::lock_guard held(all.lock);
        if (ends_job(operation_.job, result)) all.forget(job_);
        if (operation_.job == JobStep::checks && result == TESSARY_RESULT_OK)
            job_->checked = std::max(job_->checked, pushes_ahead_);
    }
}

void forget_pushed_jobs(const TessaryServerHandle *handle)
{
    const std::lock_guard held(all.lock);
    std::erase_if(all.jobs, [handle](const auto &job) { return job.first.first == handle; });
}

} // namespace zorp10
