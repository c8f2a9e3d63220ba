/*
 * Keeps a process-wide register of living claims, so that overlapping generations choose different
 * tags. A claim learns of the others' tags in two ways: the constructor collects those already
 * chosen, and choose hands a new one to all that are living. One mutex guards both, which leaves
 * no gap between them.
 */
#include "api/previews/tag_claim.h"

#include <cstdio>
#include <mutex>

#include "api/previews/recorded_sets.h"

namespace zorp10::previews {
namespace {

struct Claims {
    std::mutex mutex; // also for the members of each
    std::set<TagClaim *> living;
};

// Never destroyed: a generation may run on while the process exits.
Claims &all()
{
    static auto *const all = new Claims;
    return *all;
}

// 255 seconds and 42 microseconds give "preview-FF:000042". The buffer has room for the largest
// value of each.
std::string tag_at(uint32 seconds, uint32 microseconds)
{
    char tag[sizeof "preview-FFFFFFFF:4294967295"];
    std::snprintf(tag, sizeof tag, "preview-%X:%06u", seconds, microseconds);
    return tag;
}

} // namespace

TagClaim::TagClaim()
{
    const std::lock_guard held(all().mutex);
    // A claim that hasn't chosen yet adds an empty string, which no tag equals.
    for (const TagClaim *const other : all().living) others_.insert(other->own_);
    all().living.insert(this);
}

TagClaim::~TagClaim()
{
    const std::lock_guard held(all().mutex);
    all().living.erase(this);
}

const std::string &TagClaim::choose(const TessaryAttributes *job, uint32 seconds, uint32 microseconds)
{
    const std::lock_guard held(all().mutex);
    // Each collision raises the microseconds by one, without a carry into the seconds.
    do own_ = tag_at(seconds, microseconds++);
    while (has_set(job, own_.c_str()) || others_.contains(own_));
    // The others keep their copy even after this claim has ended, since the job as they read it
    // may lack the new set.
    for (TagClaim *const other : all().living)
        if (other != this) other->others_.insert(own_);
    return own_;
}

} // namespace zorp10::previews
