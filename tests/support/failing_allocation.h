// Lets one allocation of a body fail. Unlike a limit on the whole heap, it leaves the connection alone. The program's own
// definition stands in front of the core's, so include this in one source file only.
#pragma once

#include <dlfcn.h>

#include "zorpcore.h"

// Counts down to the allocation of this thread that fails.
inline thread_local int failing_allocation = 0;

void *tessary_core_calloc(int32 count, int32 size)
{
    static auto *const allocate = reinterpret_cast<void *(*)(int32, int32)>(dlsym(RTLD_NEXT, "tessary_core_calloc"));
    return failing_allocation > 0 && --failing_allocation == 0 ? nullptr : allocate(count, size);
}
