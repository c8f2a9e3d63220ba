// What the steps of a relocation hand to each other.
#pragma once

#include <span>

#include "api/shared/owned.h"

namespace zorp10::relocation {

// From where to where.
struct Route {
    TessarySessionHandle *source;
    const char *destination;
    const char *user;
    const char *password;
};

// Jobs that travel together, and the places for what becomes of them. Either array's place may be NULL; without one for the new
// IDs the jobs are moved.
struct Batch {
    char **jobs;
    int32 *count;
    char ***new_ids;
    TessaryResult **results;

    // Otherwise the caller hears of a job's failure only by the result of the call.
    bool has_outputs() const { return new_ids || results; }
};

// Takes the jobs as they are, containers without their children. The source server sends them, or else the client does.
TessaryResult relocate_batch(const Route &route, const Batch &batch, TessaryNBTicket *ticket);

// The client's own road.
TessaryResult relocate_through_archive(TessaryServerHandle *source, TessaryServerHandle *destination, const Batch &batch,
                                       TessaryNBTicket *ticket);

// What has become of one job. It has arrived if it has an ID. With a result of 0 it has, and nothing is left to do there.
struct Outcome {
    TessaryResult result = TESSARY_RESULT_OK;
    Text new_id{};

    // From what a server has said. An ID that comes with a failure may be anybody's.
    static Outcome of(TessaryResult result, Text new_id);
};

// Fills the batch's arrays from the first of the outcomes, and gives the result of the call: that of its last job, unless the
// caller would never hear of an earlier failure.
TessaryResult hand_over(std::span<Outcome> outcomes, TessaryResult last, const Batch &batch);

} // namespace zorp10::relocation
