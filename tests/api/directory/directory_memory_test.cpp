// Conversions when the heap runs out, at each of their allocations in turn.
#include <gtest/gtest.h>

#include "heap_watch.h"
#include "layers.h"

namespace {

// Until it succeeds. It has to clear its outputs itself.
template <class Output, class Conversion>
void starve(TessaryResult expected, std::initializer_list<Output **> outputs, Conversion convert)
{
    Output stale{};
    int failures = 0;
    for (int allowed = 0;; ++allowed) {
        for (Output **output : outputs) *output = &stale;
        heap_watch::allocations_left = allowed;
        const TessaryResult result = convert();
        heap_watch::allocations_left = -1;
        if (result == TESSARY_RESULT_OK) break;
        ++failures;
        ASSERT_EQ(result, expected);
        ASSERT_TRUE(heap_watch::blocks().empty());
        for (Output **output : outputs) EXPECT_EQ(*output, nullptr);
    }
    EXPECT_GT(failures, 0);
    for (Output **output : outputs) EXPECT_NE(*output, nullptr);
    heap_watch::release_all();
}

// Below the layers that need memory themselves.
TEST(AuthIdsWithoutMemory, FailAndLeaveNothing)
{
    constexpr auto no_memory = TESSARY_RESULT_SYSTEM_ERROR;
    char id[] = "sales/:ann";
    char *two[] = {id, id};
    int32 count = 2;
    char *name, *domain, **names, **domains;
    starve(no_memory, {&name}, [&] { return trpc_retry_trpc_blocking_AUTH_setLdapName(nullptr, id, nullptr, &name, nullptr); });
    starve(no_memory, {&name, &domain},
           [&] { return trpc_retry_trpc_blocking_AUTH_getLdapName(nullptr, id, &name, &domain, nullptr); });
    starve(no_memory, {&names},
           [&] { return trpc_retry_trpc_blocking_AUTH_setLdapNames(nullptr, two, two, &names, &count, nullptr); });
    starve(no_memory, {&names, &domains},
           [&] { return trpc_retry_trpc_blocking_AUTH_getLdapNames(nullptr, two, &names, &domains, &count, nullptr); });
    starve(TESSARY_RESULT_BAD_PARAM, {&name}, [&] {
        return trpc_retry_trpc_blocking_AUTH_getAuthID(id, nullptr, TESSARY_AUTH_TYPE_USER, nullptr, &name, nullptr, nullptr);
    });
}

} // namespace
