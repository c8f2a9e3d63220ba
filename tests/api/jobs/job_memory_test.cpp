// A subscription whose thread is refused each of its allocations in turn.
#include "comes_true.h"
#include "failing_new.h"
#include "layers.h"
#include "seen_event.h"

namespace {

class JobMemory : public ServerTest {
protected:
    // The body runs on this thread, and without a ticket it ends as soon as it is live. Gives how often it didn't get so far.
    int starve()
    {
        int failures = 0;
        for (int allowed = 0;; ++allowed) {
            TessaryAttributes filter{};
            allocations_left = allowed;
            try {
                trpc_blocking_JOBM_getFilteredEvents(jobs, false, false, &filter, nullptr, nullptr, nullptr);
            } catch (const std::bad_alloc &) { // which the frame reports
                ++failures;
            }
            if (std::exchange(allocations_left, -1) >= 0) return failures;
        }
    }

    OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession};
};

TEST_F(JobMemory, ASubscriptionThatCannotBeSetUpLeavesOthersUnharmed)
{
    EXPECT_GT(starve(), 0);
    JobEvents events;
    Ticket witness;
    ASSERT_EQ(JOBM_getFilteredEvents2(jobs, false, false, false, nullptr, events.take, &events, witness), TESSARY_RESULT_OK);
    ASSERT_TRUE(comes_true([&] {
        int32 count = 0;
        NB_checkTicket(witness, nullptr, &count, nullptr);
        return count > 0;
    }));
    const auto interests = server.interests();

    EXPECT_GT(starve(), 0);
    EXPECT_THAT(server.interests(), testing::IsSupersetOf(interests));
    server.jobs.add();
    EXPECT_EQ(events.wait_for(1).size(), 1u);
}

} // namespace
