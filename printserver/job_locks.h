// What clients agree on through the server: lock flags and their contexts, the system lock, ownership, and groups of jobs. A
// client is a job session. Flags and groups go with their job; the system lock and ownership end with their holder's session.
#pragma once

#include <set>

#include <zorp10/jobm.h>

#include "jobs.h"

namespace printserver {

class JobLocks : public Service {
public:
    static constexpr std::int32_t flag_message = 69040;
    static constexpr std::int32_t system_lock_message = 69070;

    JobLocks(PrintServer &server, Jobs &jobs);

    // For work that the system lock keeps other clients from: refuses them with TESSARY_RESULT_LOCKOUT, and tells everybody.
    void admit(const Request &call);

    using Texts = std::map<std::string, std::string>;
    Texts flags(const std::string &id = "") const; // each with its context's tag; without a job, the global ones

private:
    struct Holder {
        std::int32_t session = -1;
        std::string name{};
    };

    void teach_flags();
    void teach_contexts();
    void teach_system_lock();
    void teach_groups();

    std::string flagged_job(const Request &call) const;
    Reply change_flag(const Request &call, bool set);
    void announce_flag(const std::string &name, const std::string &context, bool forced);
    bool keeps_out(const Holder &holder, const Request &call) const;
    void announce(TessarySystemLockEventType type, const Request &call, const std::string &client);
    Reply group_info() const;

    Jobs &jobs_;
    std::map<std::string, Texts> flags_;  // by job
    std::map<std::string, Texts> groups_; // by job
    std::set<std::string> contexts_;      // beside those of the sessions
    int last_context_ = 0;
    Holder system_lock_;
    Holder owner_;
};

} // namespace printserver
