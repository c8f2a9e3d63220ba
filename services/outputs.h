// What the frame does with the outputs that the library allocates.
#pragma once

#include <array>

#include "services/call.h"

namespace zorp10 {

// Whether a record among the outputs counts entries but lacks an array that is required.
bool has_incomplete_record(const Operation &operation, const Slot *arguments);

// Takes back all that a reply has just allocated, and leaves NULL.
void release_outputs(const Operation &operation, const Slot *arguments);

// Releases what the elements from first up to end own. NULL is harmless.
void release_elements(const Item &item, void *array, int32 first, int32 end);

// A body written by hand may answer 0 and leave a pointer as its caller had it, which the trace must not follow. A comparison
// wouldn't tell, since a new block often gets the address of the one that the caller has just released. So for each such pointer
// a traced body gets a stand-in that holds a token. The caller's own place won't do for that: it may lie in one of the inputs.
class OutputWatch {
public:
    OutputWatch(const Operation &operation, const Slot *arguments, bool traced);
    OutputWatch(const OutputWatch &) = delete;
    OutputWatch &operator=(const OutputWatch &) = delete;

    const Slot *arguments() const { return size_ ? redirected_.data() : given_; } // for the body
    // Gives the caller what the body has set. False: that isn't all.
    bool deliver() const;

private:
    struct Watched {
        void **place;
        void *stand_in;
    };

    const Slot *const given_;
    std::array<Slot, max_parameters> redirected_;
    std::array<Watched, max_parameters> watched_;
    std::size_t size_ = 0;
};

} // namespace zorp10
