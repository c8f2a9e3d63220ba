// How many jobs have each status. Servers don't count, so the statuses of all jobs are fetched in one call.
#include <unordered_map>

#include "api/jobs/job_list.h"
#include "api/shared/attributes.h"
#include "api/shared/results.h"

using namespace zorp10;

namespace {

struct Tally {
    std::string_view status;
    int32 jobs;
};

// The status that is met first stands last.
std::vector<Tally> tally_of(const OwnedArray<TessaryAttributes *> &jobs)
{
    std::vector<Tally> tally;
    std::unordered_map<std::string_view, std::size_t> places;
    for (const TessaryAttributes *const job : jobs) {
        const char *const status = value_of(job, "status");
        if (!status) continue;
        const auto [place, is_new] = places.try_emplace(status, tally.size());
        if (is_new) tally.push_back({status, 0});
        ++tally[place->second].jobs;
    }
    std::ranges::reverse(tally);
    return tally;
}

} // namespace

TessaryResult trpc_blocking_JOBM_getNumJobsByStatus(TessarySessionHandle *session, char ***statuses, int32 **counts,
                                                    int32 *num_statuses, TessaryNBTicket *)
{
    clear(statuses, counts, num_statuses);
    OwnedArray<char *> ids;
    OwnedArray<TessaryAttributes *> jobs(ids.count_out());
    const auto list_statuses = [&](char **buffers, int32 *count) {
        const AttributeList selection = ListBuilder().add("status", nullptr).finish();
        return trpc_blocking_JOBM_getJobListWithSelectedAttributes(session, 0, 0, buffers, selection.get(), jobs.out(), count,
                                                                   nullptr);
    };
    const TessaryResult result = list_all_jobs(session, ids, list_statuses, static_cast<TessaryResult>(ZORPCORE_BAD_COUNT));
    if (failed(result)) return result;

    const std::vector<Tally> tally = tally_of(jobs);
    if (tally.empty()) return TESSARY_RESULT_OK;
    auto texts = OwnedArray<char *>::of(tally, [](const Tally &one) { return new_text(one.status); });
    auto numbers = OwnedArray<int32>::of(tally, &Tally::jobs);
    texts.hand_to(statuses, num_statuses);
    numbers.hand_to(counts);
    return TESSARY_RESULT_OK;
}
