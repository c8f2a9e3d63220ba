// The server's jobs, in order, each with its attributes. Other services keep their jobs here too. Every change pushes its
// message, and whatever is given the ID of no job throws Refused with TESSARY_RESULT_JOB_NOT_FOUND.
#pragma once

#include <map>
#include <unordered_map>

#include "job_messages.h"
#include "service.h"

namespace printserver {

class Jobs : public Service {
public:
    explicit Jobs(PrintServer &server);
    void add_samples() override;

    // At the end of the list. Gives the ID: a new one, whose number counts from 1, unless one is given. One that is taken is
    // refused with TESSARY_RESULT_BAD_PARAM.
    std::string add(Attributes attributes = {}, std::optional<std::string> id = {});

    bool has(const std::string &id) const;
    const std::string &known(const std::string &id) const; // for work that only has to refuse other IDs
    Attributes attributes(const std::string &id) const;
    std::optional<std::string> value(const std::string &id, std::string_view key) const;
    std::int64_t number(const std::string &id, std::string_view key, std::int64_t otherwise = 0) const;
    // In order, of the jobs that have every value which the selection gives.
    std::vector<std::string> ids(const Attributes &selection = {}) const;

    // Without a value the key goes, and its nested list with it.
    void set(const std::string &id, const std::string &key, std::optional<std::string> value);
    // By key, on every level, as one coalesced change. What an entry leaves out, its value or its list, stays as it is. One
    // that has neither removes its key; in a nested list it stays, without a value.
    void merge(const std::string &id, const Attributes &changes);

    // The jobs exchange their places so that they stand in this order. All others keep theirs.
    void reorder(const std::vector<std::string> &ids);

    void remove(const std::string &id);
    // For what goes with a job. Called under the lock once the job is gone, so it may remove further ones.
    using Removal = std::function<void(const std::string &id)>;
    void on_removal(Removal hook);

    bool push(const JobMessage &message); // false: nobody is interested

private:
    struct Job {
        std::string id;
        Attributes attributes;
    };
    using List = std::vector<std::shared_ptr<Job>>;

    Job &job(const std::string &id) const;
    std::string new_id();
    void lock_list(const Request &call);
    const List &list_for(const Request &call) const;
    Reply page(const Request &call) const;
    void delete_selected(const Request &call);

    List list_;
    std::unordered_map<std::string, std::shared_ptr<Job>> by_id_;
    // A session that has locked the list goes on seeing the jobs that were in it. So its pages fit together, and nobody waits.
    std::map<std::int32_t, List> locked_lists_;
    std::vector<Removal> removal_hooks_;
    int last_number_ = 0;
};

} // namespace printserver
