// What is done to jobs, and their order in the queues. A job's status says which queue it is in, and the queues have the order of
// the job list. Whatever is given the ID of no job throws Refused with TESSARY_RESULT_JOB_NOT_FOUND.
#pragma once

#include "job_locks.h"
#include "printing.h"

namespace printserver {

class JobActions : public Service {
public:
    JobActions(PrintServer &server, Jobs &jobs, Printing &printing, JobLocks &locks);

    // Gives the ID of a job that is "done spooling", with the data and attributes of this one, its ID as "original job ID", and
    // the changes.
    std::string duplicate(const std::string &id, const Attributes &changes = {});
    std::vector<std::string> queue(JobQueue which) const; // its front first

    // For jobs that another service treats in its own way. Asked under the lock before every action; true: it has done it.
    using Interceptor = std::function<bool(const std::string &id, TessaryJobAction action)>;
    void intercept(Interceptor interceptor);

    void hold_rips(bool held);  // jobs stay in "ripping" until this is taken back
    void refuse_proof_prints(); // with TESSARY_RESULT_BAD_PARAM, as older servers do

private:
    using Ids = std::vector<std::string>;

    void perform_all(const Request &call, const Ids &ids, TessaryJobAction action);
    void perform(const std::string &id, TessaryJobAction action);
    std::string job_to_rip(const std::string &id);
    void rip(const std::string &id);
    void cancel(const std::string &id);
    void cancel_all(const Request &call, const std::string &work);
    Reply visibility(const Request &call) const;

    Ids queue_with(const Request &call, const Ids &ids) const;
    void move(const Request &call, std::int64_t places);
    void set_order(const Request &call);
    void set_position(const Request &call);

    Jobs &jobs_;
    Printing &printing_;
    JobLocks &locks_;
    std::vector<Interceptor> interceptors_;
    bool holds_rips_ = false;
    bool knows_proof_prints_ = true;
};

} // namespace printserver
