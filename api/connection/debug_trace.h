// Lines for developers.
#pragma once

#include "zorpcore.h"

// Takes a format and its arguments, like tessary_trace1, and writes only while bit 1 of the debug mask is set.
#define DEBUG_TRACE(...)                                                                                                         \
    do {                                                                                                                         \
        if (trpc_tessary_global_get_debug_bitmask() & 1) tessary_trace1(__FILE__, __LINE__, __VA_ARGS__);                        \
    } while (false)
