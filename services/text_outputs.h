#pragma once

#include <array>

#include "services/call.h"

namespace zorp10 {

// Callers' text buffers say nothing of their size to the core. So a reply's texts are decoded into new storage, and copied
// from there as far as the declared size allows. For a call without such buffers this does nothing.
class TextOutputs {
public:
    TextOutputs(const Operation &operation, const Slot *arguments);
    ~TextOutputs();
    TextOutputs(const TextOutputs &) = delete;
    TextOutputs &operator=(const TextOutputs &) = delete;

    const Slot *decoded() const { return used_; } // where the reply goes
    bool fit() const;                             // no text would be cut that must stay whole
    void deliver();                               // once it is there

private:
    void count_with(int8 counter);
    int32 delivered() const { return std::clamp(count_, 0, capacity_); }
    template <class Visitor>
    void visit_texts(Visitor visit) const;

    const Operation &operation_;
    const Slot *given_;
    const Slot *used_;
    std::array<Slot, max_parameters> redirected_;
    std::array<void *, max_parameters> texts_;
    int8 counter_ = -1;
    int32 capacity_ = 0;
    int32 count_ = 0;
};

} // namespace zorp10
