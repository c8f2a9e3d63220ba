// Calls in the background, followed through their tickets.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <memory>
#include <semaphore>

#include <zorp10/nb.h>

#include "zorpcore.h"

// Holds one ticket and a background call that waits on a semaphore, so a test decides when the
// call ends and can look at its ticket before and after.
class Tickets : public testing::Test {
protected:
    Tickets() { NB_zero(&ticket_); }
    ~Tickets() override
    {
        // Releases a call that may still be waiting, which otherwise could take its full 10
        // seconds. A further release after a test's own does no harm, as the semaphore counts.
        go_on();
        NB_destroy(&ticket_);
    }

    // A call that ends when it is told to, or fails after a while.
    void start() { ASSERT_EQ(NB_spawn(work, this, &ticket_), TESSARY_RESULT_OK); }
    void go_on() { end_.release(); }

    // Asks without waiting. The start value can't be mistaken for an answer if the check writes
    // nothing.
    TessaryResult result()
    {
        TessaryResult result = TESSARY_RESULT_UNINITIALIZED;
        EXPECT_EQ(NB_checkTicket(&ticket_, nullptr, nullptr, &result), TESSARY_RESULT_OK);
        return result;
    }

    TessaryNBTicket ticket_;

private:
    static TessaryResult work(void *test)
    {
        // The limit keeps a forgotten go_on() from blocking for ever. The two results tell a call
        // ended by the test from one that ran out of time.
        const bool told = static_cast<Tickets *>(test)->end_.try_acquire_for(std::chrono::seconds(10));
        return told ? TESSARY_RESULT_DISK_FULL : TESSARY_RESULT_TIMEOUT;
    }

    std::counting_semaphore<> end_{0};
};

TEST_F(Tickets, AreRefusedWhenNotInUse)
{
    EXPECT_EQ(ticket_.ID, -1);
    EXPECT_EQ(ticket_.server_handle, nullptr);
    EXPECT_EQ(NB_zero(nullptr), TESSARY_RESULT_BAD_PARAM);
    TessaryResult result;
    // A ticket that was only zeroed and a null one have to be refused alike, by every operation
    // listed here.
    for (TessaryNBTicket *const ticket : {&ticket_, static_cast<TessaryNBTicket *>(nullptr)}) {
        const TessaryResult answers[] = {
            NB_cancel(ticket),
            NB_block(ticket),
            NB_waitForProgress(ticket, 0, 1),
            NB_checkTicket(ticket, nullptr, nullptr, &result),
            NB_updateProgress(ticket, 1, 1),
            NB_registerCallback(ticket, nullptr, [](char *) {}),
            NB_registerAuxCallback(ticket, nullptr, [](char *) {}),
            NB_registerProgressCallback(ticket, 1, 1, nullptr, [](char *) {}),
            NB_destroy(ticket),
            NB_abandon(ticket),
            NB_cancel_block_destroy(ticket),
            NB_blockAndCheck(ticket, &result),
        };
        // The difference of the addresses is the index of the answer, which tells in a failure
        // message which call it was.
        for (const TessaryResult answer : answers) EXPECT_EQ(answer, TESSARY_RESULT_BAD_PARAM) << &answer - answers;
    }
}

TEST_F(Tickets, CarryTheResultOfTheirCall)
{
    start();
    EXPECT_EQ(result(), TESSARY_RESULT_PENDING);
    go_on();
    // Starts as OK, so DISK_FULL must have come from the call. The first result, of
    // NB_blockAndCheck itself, only says that the waiting worked.
    TessaryResult result = TESSARY_RESULT_OK;
    EXPECT_EQ(NB_blockAndCheck(&ticket_, &result), TESSARY_RESULT_OK);
    EXPECT_EQ(result, TESSARY_RESULT_DISK_FULL);
    EXPECT_EQ(NB_blockAndCheck(&ticket_, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_destroy(&ticket_), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket_.ID, -1);
    // Destroying sets the ID back to -1, so a second attempt is refused like a ticket never used.
    EXPECT_EQ(NB_destroy(&ticket_), TESSARY_RESULT_BAD_PARAM);
}

// Without a ticket the function runs within NB_spawn and its result is returned directly.
// Exceptions don't get out but become results, with one of its own for lack of memory.
TEST_F(Tickets, AreNotNeededToRunAFunction)
{
    const auto function = [](void *state) { return *static_cast<TessaryResult *>(state); };
    TessaryResult given = TESSARY_RESULT_DISK_FULL;
    EXPECT_EQ(NB_spawn(function, &given, nullptr), TESSARY_RESULT_DISK_FULL);
    EXPECT_EQ(NB_spawn(nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    const auto thrower = [](void *) -> TessaryResult { throw std::exception(); };
    EXPECT_EQ(NB_spawn(thrower, nullptr, nullptr), TESSARY_RESULT_GENERAL_FAILURE);
    const auto starved = [](void *) -> TessaryResult { throw std::bad_alloc(); };
    EXPECT_EQ(NB_spawn(starved, nullptr, nullptr), TESSARY_RESULT_SYSTEM_ERROR);
}

TEST_F(Tickets, NeverLoseProgress)
{
    start();
    // Each row builds on the one before, and percent and count are raised separately. After 50 and
    // 3, a report of 60 and 1 gives 60 and 3, and then 10 and 5 gives 60 and 5. NAN leaves the
    // percentage alone, while its count still goes through.
    const struct {
        float32 percent;
        int32 count;
        float32 percent_then;
        int32 count_then;
    } cases[] = {{50, 3, 50, 3}, {40, 2, 50, 3}, {60, 1, 60, 3}, {10, 5, 60, 5}, {NAN, 6, 60, 6}};
    for (const auto &[percent, count, percent_then, count_then] : cases) {
        EXPECT_EQ(NB_updateProgress(&ticket_, percent, count), TESSARY_RESULT_OK);
        float32 reached = 0;
        int32 counted = 0;
        EXPECT_EQ(NB_checkTicket(&ticket_, &reached, &counted, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(reached, percent_then);
        EXPECT_EQ(counted, count_then);
    }
}

TEST_F(Tickets, WaitForEitherKindOfProgress)
{
    start();
    NB_updateProgress(&ticket_, 0.5, 0);
    EXPECT_EQ(NB_waitForProgress(&ticket_, 0.5, 0), TESSARY_RESULT_OK);
    NB_updateProgress(&ticket_, 0, 1);
    // The percentage is far from 50, but the step of the count is enough.
    EXPECT_EQ(NB_waitForProgress(&ticket_, 50, 1), TESSARY_RESULT_OK);
    EXPECT_EQ(result(), TESSARY_RESULT_PENDING);
    go_on();
    // The same wait without any new report, while the call ends, is refused instead of lasting for
    // ever.
    EXPECT_EQ(NB_waitForProgress(&ticket_, 50, 1), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(Tickets, TellOfACancelWithTheNextProgress)
{
    start();
    EXPECT_EQ(NB_cancel(&ticket_), TESSARY_RESULT_OK);
    // Reports no progress, so it doesn't tell of the cancel yet. The next report, which moves the
    // percentage to 1, does.
    EXPECT_EQ(NB_updateProgress(&ticket_, 0, 0), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_updateProgress(&ticket_, 1, 0), TESSARY_RESULT_CANCELED);
}

TEST_F(Tickets, CancelWaitAndDestroyAtOnce)
{
    // Only a cancel ends this call, so coming back from the combined operation shows that the
    // cancel reached it. The ticket serves as the state of its own call.
    const auto until_cancelled = [](void *ticket) {
        return static_cast<TessaryResult>(nb_block_until_canceled(static_cast<TessaryNBTicket *>(ticket)));
    };
    ASSERT_EQ(NB_spawn(until_cancelled, &ticket_, &ticket_), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_cancel_block_destroy(&ticket_), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket_.ID, -1);
}

TEST_F(Tickets, CannotBeCancelledOnADedicatedThread)
{
    auto handle = std::make_unique<TessaryServerHandle>();
    handle->dedicated_thread = 1;
    start();
    ticket_.server_handle = handle.get();
    EXPECT_EQ(NB_cancel(&ticket_), TESSARY_RESULT_BUSY);
    // A cancel refused as BUSY must not leave the ticket marked as cancelled.
    EXPECT_FALSE(nb_is_canceled(&ticket_));

    go_on();
    // The call must be over before the handle goes. From then on the ticket holds the address of a
    // deleted handle, so cancelling an ended call has to work without reading it.
    NB_block(&ticket_);
    handle.reset(); // disconnected, with the ticket still to be destroyed
    EXPECT_EQ(NB_cancel(&ticket_), TESSARY_RESULT_OK);
}

TEST_F(Tickets, CallBackWithTheirState)
{
    const auto count = [](char *state) { ++*reinterpret_cast<int *>(state); };
    int steps = 0;
    int ends = 0;
    int other_ends = 0;
    start();
    // A step of 0 percent means that the percentage doesn't count. Thus a report of 90 and 1 calls
    // nothing, and 90 and 2 calls once.
    EXPECT_EQ(NB_registerProgressCallback(&ticket_, 0, 2, &steps, count), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_registerCallback(&ticket_, &ends, count), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_registerAuxCallback(&ticket_, &other_ends, count), TESSARY_RESULT_OK);
    NB_updateProgress(&ticket_, 90, 1);
    EXPECT_EQ(steps, 0);
    NB_updateProgress(&ticket_, 90, 2);
    EXPECT_EQ(steps, 1);
    EXPECT_EQ(ends + other_ends, 0);
    go_on();
    // Once this returns, the callbacks for the end have run, so the counters can be read and the
    // locals may go.
    NB_block(&ticket_);
    EXPECT_EQ(steps, 2); // and once more at the end
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(other_ends, 1);
}
