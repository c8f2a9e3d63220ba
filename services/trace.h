// The call trace: one ENTER and one EXIT block for each layer that a call passes.
#pragma once

#include <string>

#include "services/frame.h"

namespace zorp10 {

class CallTrace {
public:
    enum class Layer { outer, nonblocking };
    enum class Outputs {
        set,     // the call succeeded: outputs may be followed
        unset,   // nothing is known of them: pointers print as NULL, counts as 0
        pending, // the call goes on behind the caller's ticket
    };

    // Without a target nothing is written. A call id of 0 draws a new one.
    CallTrace(const Operation &operation, Layer layer, const char *target, int32 call_id = 0);

    bool on() const { return !target_.empty(); }
    int32 call_id() const { return call_id_; } // 0 without a target
    void enter(const Slot *arguments) const
    {
        if (on()) write_enter(arguments);
    }
    void exit(const Slot *arguments, Slot result, Outputs outputs) const
    {
        if (on()) write_exit(arguments, result, outputs);
    }

private:
    void write_enter(const Slot *arguments) const;
    void write_exit(const Slot *arguments, Slot result, Outputs outputs) const;

    const Operation &operation_;
    Layer layer_;
    std::string target_;
    int32 call_id_ = 0;
};

} // namespace zorp10
