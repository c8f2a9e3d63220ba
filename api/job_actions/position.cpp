// Putting a job before or after another, also on servers that only move jobs by a number of places.
#include <optional>

#include "api/job_actions/list_of_one.h"
#include "api/shared/fallback.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

enum Direction : int32 { before = 0, after = 1 }; // with any other the job takes the reference's place

using Order = OwnedArray<char *, freeStringList>;

// How far the job stands behind the reference. Nothing: one of them isn't there.
std::optional<int32> distance_in(const Order &order, const char *job_id, const char *reference)
{
    std::optional<int32> job_at;
    std::optional<int32> reference_at;
    for (int32 at = 0; const char *const entry : order) {
        if (are_equal(entry, job_id)) job_at = at;
        if (are_equal(entry, reference)) reference_at = at;
        if (job_at && reference_at) return *job_at - *reference_at;
        ++at;
    }
    return std::nullopt;
}

TessaryResult move_to_position(TessarySessionHandle *session, const char *job_id, JobQueue queue, const char *reference,
                               int32 direction)
{
    Order order;
    const TessaryResult read = ask(JOBM_getJobOrder, session, order.out(), order.count_out(), queue);
    if (const TessaryResult result = with_output(read, order.is_whole()); failed(result)) return result;
    if (order.size() == 0) return TESSARY_RESULT_JOB_NOT_FOUND;
    if (!reference) reference = order[direction == before ? 0 : order.size() - 1];
    const auto distance = distance_in(order, job_id, reference);
    if (!distance) return TESSARY_RESULT_JOB_NOT_FOUND;

    int32 places = *distance; // a job that is on the right side already stops short of the reference
    if (places > 0 && direction == after) --places;
    if (places < 0 && direction == before) ++places;
    return places == 0 ? TESSARY_RESULT_OK : JOBM_moveJobsRelative(session, ListOfOne(job_id), 1, queue, places, nullptr);
}

} // namespace

TessaryResult trpc_blocking_JOBM_setJobPosition(TessarySessionHandle *session, const char *job_id, JobQueue which_queue,
                                                const char *ref_job_id, int32 direction_flag, TessaryNBTicket *)
{
    return with_fallback(
        [=] { return trpc_physical_JOBM_setJobPosition(session, job_id, which_queue, ref_job_id, direction_flag, nullptr); },
        [=] { return move_to_position(session, job_id, which_queue, ref_job_id, direction_flag); });
}
