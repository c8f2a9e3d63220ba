// The one block in which the public layer hands its arguments to the thread that runs the call.
#pragma once

#include <array>
#include <cstdlib>

#include "services/body_run.h"
#include "services/call.h"

namespace zorp10 {

struct Free {
    void operator()(void *block) const { std::free(block); }
};
// int32 length, the address of a step's caller or eight zero bytes, the arguments in declared order without padding, the address
// of their private copy, int32 id of the call in the trace. From the system's heap.
using ArgumentBlock = std::unique_ptr<char, Free>;

struct Arguments {
    std::array<Slot, max_parameters> values;
    const Caller *caller = nullptr;
    CoreBlock copy;
    int32 call_id = 0;
};

// Empty: no memory.
ArgumentBlock pack(const Operation &operation, const Slot *arguments, const Caller *caller, char *copy, int32 call_id);
void unpack(const Operation &operation, ArgumentBlock block, Arguments &to);

} // namespace zorp10
