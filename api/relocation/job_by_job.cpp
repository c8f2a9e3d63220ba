#include "api/relocation/job_by_job.h"

#include <map>
#include <set>

#include "api/shared/outcome.h"
#include "api/shared/progress.h"
#include "api/shared/same_connection.h"
#include "api/shared/two_waits.h"

namespace zorp10::relocation {
namespace {

// The copies at the destination: first those of the listed jobs, then those of their children. A job that stands there twice is
// copied twice, and its first copy is the one that counts.
class Copies {
public:
    Copies(TessarySessionHandle *destination, const std::vector<ListedJob> &listed) : destination_(destination), listed_(listed)
    {
        for (const ListedJob &job : listed) add(job.id, job.is_container());
        for (const ListedJob &job : listed)
            for (const std::string &child : job.contents.children) add(child, true);
    }

    // Gives the result of the last job that was tried, which is also that of those behind it.
    TessaryResult make(const Route &route, TessaryNBTicket *ticket)
    {
        TessaryResult result = TESSARY_RESULT_OK;
        std::size_t next = 0;
        for (bool goes_on = true; goes_on && next < entries_.size(); ++next) {
            result = copy(route, entries_[next], outcomes_[next]);
            const float32 percent = percent_done(static_cast<int64>(next), std::ssize(entries_));
            const bool is_cancelled = !TicketId(ticket).report(1, percent);
            if (is_cancelled) result = TESSARY_RESULT_CANCELED;
            goes_on = !is_cancelled && !is_out_of_reach(result);
        }
        for (; next < entries_.size(); ++next) outcomes_[next].result = result;
        return result;
    }

    // Afterwards every container that has a copy is whole and shown.
    void tie_together()
    {
        roll_back_incomplete();
        for (const ListedJob &job : listed_) {
            if (!job.is_container() || !has_arrived(job.id)) continue;
            if (const TessaryResult completed = complete(job); failed(completed)) {
                roll_back(job, completed);
                roll_back_incomplete();
            }
        }
    }

    // No other copy is to claim that it is in a container. One of which that isn't known keeps its ID, but replaces no original.
    TessaryResult set_strays_free()
    {
        std::set<std::string_view> tied;
        for (const ListedJob &job : listed_)
            if (has_arrived(job.id)) tied.insert(job.contents.children.begin(), job.contents.children.end());
        TessaryResult result = TESSARY_RESULT_OK;
        for (const ListedJob &job : listed_) {
            if (!job.contents.is_child || job.is_container() || tied.contains(job.id)) continue;
            Outcome &outcome = outcomes_[places_.at(job.id).front()];
            const TessaryResult freed = waits_.note(archive::set_free(destination_, outcome.new_id.get()));
            outcome.result = first_failure(outcome.result, freed);
            result = first_failure(result, freed);
        }
        return result;
    }

    // The listed jobs that the source can do without: a container that stays there needs its children.
    std::set<std::string_view> replaced_originals() const
    {
        std::set<std::string_view> replaced;
        for (const ListedJob &job : listed_)
            if (!failed(outcome_of(job.id).result)) replaced.insert(job.id);
        for (bool again = true; std::exchange(again, false);)
            for (const ListedJob &job : listed_)
                for (const std::string &child : job.contents.children)
                    if (!replaced.contains(job.id) && replaced.erase(child)) again = true;
        return replaced;
    }

    std::span<Outcome> outcomes() { return outcomes_; }

private:
    struct Entry {
        std::string id;
        bool hides; // until its container is whole
    };

    void add(const std::string &id, bool hides)
    {
        places_[id].push_back(entries_.size());
        entries_.push_back({id, hides});
        outcomes_.emplace_back();
    }

    const Outcome &outcome_of(const std::string &job) const { return outcomes_[places_.at(job).front()]; }
    const char *copy_of(const std::string &job) const { return outcome_of(job).new_id.get(); }
    bool has_arrived(const std::string &job) const { return copy_of(job) != nullptr; }

    TessaryResult set_hidden(const char *copy, const char *value)
    {
        return waits_.note(JOBM_setJobAttribute(destination_, copy, "display hidden?", value, nullptr));
    }

    // The new ID is always asked for, so no server deletes the original.
    TessaryResult copy(const Route &route, Entry &entry, Outcome &outcome)
    {
        // Over a lost connection nothing could hide the copy, tie it to others or delete it.
        if (!connection_.stands()) return outcome.result = TESSARY_RESULT_CONNECTION_FAILED;
        if (waits_.are_over()) return outcome.result = TESSARY_RESULT_TIMEOUT;
        char *job = entry.id.data();
        int32 count = 1;
        OwnedArray<char *> new_ids(&count);
        OwnedArray<TessaryResult> results(&count);
        const TessaryResult result = relocate_batch(route, {&job, &count, new_ids.out(), results.out()}, nullptr);
        outcome = Outcome::of(results.size() > 0 ? results[0] : result,
                              Text(new_ids.size() > 0 ? std::exchange(new_ids[0], nullptr) : nullptr));
        if (outcome.new_id && entry.hides) hide(outcome.new_id.get());
        return result;
    }

    // Asks a silent server again, or the next copy's connect would wait for it for minutes.
    void hide(const char *copy)
    {
        if (set_hidden(copy, "yes") == TESSARY_RESULT_TIMEOUT) set_hidden(copy, "yes");
    }

    TessaryResult complete(const ListedJob &container)
    {
        archive::Ids children;
        for (const std::string &child : container.contents.children) children.push_back(copy_of(child));
        TessaryResult result = waits_.note(archive::rebuild(destination_, container.contents, copy_of(container.id), children));
        if (!failed(result)) result = set_hidden(copy_of(container.id), "no");
        for (const std::string &child : children)
            if (!failed(result)) result = set_hidden(child.c_str(), "no");
        return result;
    }

    // One roll-back may take away the child of another container.
    void roll_back_incomplete()
    {
        for (bool again = true; std::exchange(again, false);)
            for (const ListedJob &job : listed_) {
                const archive::Ids &children = job.contents.children;
                const auto missing = std::ranges::find_if(children, [&](const std::string &id) { return !has_arrived(id); });
                if (missing == children.end() || !has_arrived(job.id)) continue;
                roll_back(job, outcome_of(*missing).result);
                again = true;
            }
    }

    void roll_back(const ListedJob &container, TessaryResult cause)
    {
        for (const std::string &child : container.contents.children) delete_copies(child, cause);
        delete_copies(container.id, cause);
    }

    void delete_copies(const std::string &job, TessaryResult cause)
    {
        for (const std::size_t place : places_.at(job)) {
            Outcome &outcome = outcomes_[place];
            if (!outcome.new_id) continue;
            waits_.note(JOBM_performActionForSingleJob(destination_, TESSARY_JOBACTION_DELETE, outcome.new_id.get(), nullptr));
            outcome = {cause};
        }
    }

    TessarySessionHandle *const destination_;
    const SameConnection connection_{destination_->server_handle}; // which isn't re-established
    TwoWaits waits_{destination_->server_handle};                  // for all steps there, many of which only tidy up
    const std::vector<ListedJob> &listed_;
    std::vector<Entry> entries_;
    std::vector<Outcome> outcomes_;                          // of the entries
    std::map<std::string, std::vector<std::size_t>> places_; // of each job among them
};

} // namespace

TessaryResult relocate_job_by_job(const Route &route, TessarySessionHandle *destination, const std::vector<ListedJob> &listed,
                                  const Batch &batch, TessaryNBTicket *ticket)
{
    Copies copies(destination, listed);
    const TessaryResult result = copies.make(route, ticket);
    copies.tie_together();
    const TessaryResult freed = copies.set_strays_free();
    // Only now is it known which copies stay.
    std::set<std::string_view> replaced = copies.replaced_originals();
    TwoWaits waits(route.source->server_handle);
    for (const ListedJob &job : listed)
        if (!batch.new_ids && replaced.erase(job.id))
            waits.note(JOBM_performActionForSingleJob(route.source, TESSARY_JOBACTION_DELETE, job.id.c_str(), nullptr));
    return failed(result) ? result : hand_over(copies.outcomes(), freed, batch);
}

} // namespace zorp10::relocation
