// The tag of a new set. It comes from the server's clock, and some clocks have no microseconds.
#pragma once

#include <set>
#include <string>

#include <zorp10/common.h>

namespace zorp10::previews {

// A generation has one from before it reads the job until its set is recorded. The job as it was read shows the tags of earlier
// generations; those of the process's overlapping ones are noted here, and go with it.
class TagClaim {
public:
    TagClaim();
    ~TagClaim();
    TagClaim(const TagClaim &) = delete;
    TagClaim &operator=(const TagClaim &) = delete;

    // Once. The first from that time on that neither a set of the job has, nor an overlapping generation.
    const std::string &choose(const TessaryAttributes *job, uint32 seconds, uint32 microseconds);

private:
    std::string own_; // empty until it is chosen
    std::set<std::string> others_;
};

} // namespace zorp10::previews
