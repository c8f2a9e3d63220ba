/*
 * Finds the resolution for ripping a job's previews, and compares attribute lists by the keys that
 * matter to a RIP. read_resolutions asks the server what it offers, the first page's shorter edge
 * tells how many pixels a resolution yields, and choose_resolution brings the two together. Edges
 * are in points and resolutions in dpi throughout, and 0 means unknown or none for both.
 */
#include "api/previews/rip_settings.h"

#include <cstdlib>
#include <cstring>

#include "api/jobs/single_job.h"
#include "api/settings/scope_keys.h"
#include "api/shared/attributes.h"
#include "api/shared/numbers.h"
#include "api/shared/session.h"

using namespace zorp10;
using namespace zorp10::previews;

namespace {

constexpr int64 points_per_inch = 72;

template <class Number>
int32 clamped(Number number)
{
    // The limits are applied in the wider type, before the cast: an int64 of 5000000000 becomes
    // 2147483647 instead of wrapping.
    return static_cast<int32>(std::clamp<Number>(number, std::numeric_limits<int32>::min(), std::numeric_limits<int32>::max()));
}

// Of "600x600dpi". 0: it isn't square, or no resolution at all.
int32 square_resolution(std::string_view name)
{
    // Relies on take_number removing what it reads: after the first 600 of "600x600dpi" the name
    // begins with 'x'. "600x1200dpi" gives 0, and so does a name with no second number.
    const auto across = take_number<int32>(name);
    if (!across || !name.starts_with('x')) return 0;
    name.remove_prefix(1);
    return take_number<int32>(name) == across ? *across : 0;
}

// The two results serve different callers: jobm_get_server_resolutions passes on the session's,
// while choose_resolution gives up only on the unknown.
struct ServerResolutions {
    TessaryResult session;       // of its open, or else of its close
    TessaryResult unknown;       // of the first step before the close of which nothing is known
    std::vector<int32> listed{}; // ascending
    bool free_choice = false;
};

ServerResolutions read_resolutions(TessarySessionHandle *jobs)
{
    Session session(jobs ? jobs->server_handle : nullptr, ATTR_openSession, ATTR_closeSession);
    if (failed(session.result())) return {session.result(), failure_if_unknown(session.result())};
    // The probe is the setting itself: if the server accepts it, the choice is free.
    const TessaryResult probed = ATTR_setDefault(session, 0, "RIPPreviewMode", "NO", nullptr);

    OwnedArray<char *> names;
    // Both arrays share one count, that of the names.
    OwnedArray<TessaryAttributeFlag> flags(names.count_out());
    const TessaryResult read =
        ask(ATTR_getAttributeValues, session, 0, "OvResolution", names.out(), flags.out(), names.count_out());
    // After a failed call nothing that it may have left in the array is used.
    if (failed(read)) names.reset();
    std::vector<int32> listed;
    for (const char *const name : names)
        if (const int32 dpi = name ? square_resolution(name) : 0) listed.push_back(dpi);
    // The choosers depend on this order: they take the first that is enough, or the last as the
    // finest.
    std::ranges::sort(listed);
    const TessaryResult unknown = first_failure(failure_if_unknown(probed), failure_if_unknown(read));
    return {session.close(), unknown, std::move(listed), !failed(probed)};
}

int32 edge_in_points(const Text &edge)
{
    const double points = leading_number<double>(edge.get()).value_or(0);
    // Fractions are cut off, so "595.28" gives 595. Anything below 1 counts as unknown.
    return points >= 1 ? clamped(points) : 0;
}

int32 shorter_edge_of_first_page(JobReader &job)
{
    const int32 width = edge_in_points(job.value("FirstPageX"));
    const int32 height = edge_in_points(job.value("FirstPageY"));
    // An unknown edge is 0 and so wins the minimum, which makes the result unknown too.
    return std::min(width, height);
}

// The next multiple of 5 above what the image needs.
int32 free_resolution(const std::vector<int32> &listed, int32 edge, int32 image_size)
{
    constexpr int64 coarsest = 72;
    // Divides by the edge, which the caller must have found to be above 0. For 1024 pixels on 595
    // points it gives 123, and the next step makes that 125. A needed 125 would become 130,
    // because the multiple is always a higher one.
    const int64 needed = image_size * points_per_inch / edge;
    const int32 dpi = clamped(std::max((needed / 5 + 1) * 5, coarsest));
    // Even a free choice goes no finer than the finest listed resolution.
    return listed.empty() ? dpi : std::min(dpi, listed.back());
}

int32 listed_resolution(const std::vector<int32> &listed, int32 edge, int32 image_size)
{
    // With 72, 150 and 300 listed, 595 points yield 595 pixels at 72 and 1239 at 150, so 1024
    // pixels get 150. If none is enough or the edge is unknown, the finest is taken.
    for (const int32 dpi : listed)
        if (edge > 0 && jobm_calc_available_pixels(edge, dpi) > image_size) return dpi;
    return listed.empty() ? 0 : listed.back();
}

} // namespace

Resolution previews::choose_resolution(TessarySessionHandle *session, const char *job_id, int32 image_size)
{
    const ServerResolutions server = read_resolutions(session);
    if (failed(server.unknown)) return {server.unknown};
    JobReader job(session, job_id);
    const int32 edge = shorter_edge_of_first_page(job);
    // An unknown edge rules out free_resolution, which would divide by it.
    const auto choose = server.free_choice && edge > 0 ? free_resolution : listed_resolution;
    const int32 dpi = choose(server.listed, edge, image_size);
    return {job.result(), dpi, jobm_calc_available_pixels(edge, dpi)};
}

TessaryResult get_interesting_keys(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count)
{
    return get_interesting_keys2(server_handle, keys, defaults, count, rerip_scope);
}

// Keys that are NULL are skipped, and without a key array the lists agree.
int32 check_attr_match(TessaryAttributes *first, TessaryAttributes *second, char **keys, char **defaults, int32 count)
{
    for (int32 i = 0; keys && i < count; ++i) {
        if (!keys[i]) continue;
        const auto value_in = [&](const TessaryAttributes *list) {
            const char *const own = value_of(list, keys[i]);
            return own || !defaults ? own : defaults[i];
        };
        const char *const one = value_in(first), *const other = value_in(second);
        // When either value is missing the pointers are compared, so they agree only if both are
        // missing.
        if (one && other ? std::strcmp(one, other) != 0 : one != other) return 0;
    }
    return 1;
}

TessaryResult jobm_get_server_resolutions(TessarySessionHandle *session, int32 **resolutions, int32 *count, int32 *free_choice)
try {
    clear(resolutions, count, free_choice);
    // A refused query for the list shows only as a count of 0, since the result returned is the
    // session's.
    const ServerResolutions server = read_resolutions(session);
    if (resolutions && !server.listed.empty()) {
        *resolutions = static_cast<int32 *>(std::calloc(server.listed.size(), sizeof(int32)));
        // Leaves before the count is put, so no count is given for an array that doesn't exist.
        if (!*resolutions) return TESSARY_RESULT_SYSTEM_ERROR;
        std::ranges::copy(server.listed, *resolutions);
    }
    put(count, static_cast<int32>(server.listed.size()));
    put(free_choice, server.free_choice);
    return server.session;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR;
}

int32 jobm_get_min_first_page_size(TessarySessionHandle *session, const char *job_id)
{
    JobReader job(session, job_id);
    return shorter_edge_of_first_page(job);
}

// Multiplied in 64 bits, because points times dpi can exceed an int32. The quotient is rounded
// down for positive input: 595 points at 150 dpi are 1239 pixels.
int32 jobm_calc_available_pixels(int32 points, int32 dpi) { return clamped(int64{points} * dpi / points_per_inch); }
