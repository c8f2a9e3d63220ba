// Accounting when the heap has no room. A search gets its log from this process, so that the heap fills at a known moment.
#include "accounting_stage.h"
#include "heap_watch.h"

namespace {

// Afterwards the heap is full.
TessaryResult serve_portion(int32, TessaryAttributes ***entries, int32 *count, int32, int32, void *)
{
    *entries = static_cast<TessaryAttributes **>(tessary_calloc(2, sizeof **entries));
    *count = 2;
    duplicateTessaryAttributes(&(*entries)[0], AttributeList({{"ID", "7"}}));
    duplicateTessaryAttributes(&(*entries)[1], AttributeList({{"ID", "8"}}));
    heap_watch::allocations_left = 0;
    return TESSARY_RESULT_OK;
}

class FullHeap : public AccountingTest {
protected:
    ~FullHeap() override { heap_watch::allocations_left = -1; }
};

TEST_F(FullHeap, LeavesASearchWithNothing)
{
    trpc_lpc_register("trpc_actual_ACCT_getJobLogPortion", reinterpret_cast<trpc_lpc_function>(serve_portion));
    handle->use_lpc = 1;
    const std::set<void *> before = heap_watch::blocks();
    read.count = 99;
    EXPECT_EQ(ACCT_searchLogByJobID(session, "7", &read.array, &read.count, nullptr), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(read.array, nullptr);
    EXPECT_EQ(read.count, 0);
    EXPECT_EQ(heap_watch::blocks(), before);
    handle->use_lpc = 0;
}

TEST_F(FullHeap, StartsNoSubscriptionWithoutItsSelection)
{
    const AttributeList ids({{"ID"}});
    Ticket ticket;
    heap_watch::allocations_left = 0;
    ASSERT_EQ(ACCT_getEventsWithSelectedAttributes(session, nullptr, nullptr, ids, ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_THAT(server.interests(), testing::IsEmpty());
}

} // namespace
