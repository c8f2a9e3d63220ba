#pragma once

#include "api/shared/owned.h"
#include "api/shared/results.h"

namespace zorp10 {

// What the server says of each category, on its way to the caller. The count goes out as that of the categories, and comes back
// as that of the statuses.
class Statuses {
public:
    Statuses(TessarySaveRestoreStatus **place, int32 *count_place) : place_(place), count_place_(count_place) {}

    // The places for the server's call.
    TessarySaveRestoreStatus **out() { return received_.out(); }
    int32 *count() { return &count_; }

    // A failure that brought nothing leaves the caller's variables alone. In any other case the count is what may be read.
    void hand_over(TessaryResult result)
    {
        if (failed(result) && !received_.get() && count_ == *count_place_) return;
        *count_place_ = static_cast<int32>(received_.size());
        received_.hand_to(place_);
    }

    // For a body that may run again, and would then write over what it has handed out.
    void withhold() { clear(place_, count_place_); }

private:
    TessarySaveRestoreStatus **const place_;
    int32 *const count_place_;
    int32 count_ = *count_place_;
    OwnedArray<TessarySaveRestoreStatus> received_{&count_};
};

} // namespace zorp10
