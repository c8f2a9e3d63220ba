// Runs an attempt with the library's heap running out at each allocation in turn, until it succeeds. For one source file only.
#pragma once

#include <functional>

#include <gmock/gmock.h>

#include "heap_watch.h"

// The attempt checks and releases what it gets.
inline void starve(const std::function<TessaryResult()> &attempt)
{
    const auto before = heap_watch::blocks();
    std::set<TessaryResult> results;
    for (int allowed = 0; !results.contains(TESSARY_RESULT_OK); ++allowed) {
        ASSERT_LT(allowed, 500);
        heap_watch::allocations_left = allowed;
        results.insert(attempt());
        heap_watch::allocations_left = -1;
        ASSERT_EQ(heap_watch::blocks(), before) << allowed;
    }
    EXPECT_THAT(results, testing::Contains(TESSARY_RESULT_SYSTEM_ERROR));
}
