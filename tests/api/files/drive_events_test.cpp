// Changes of the server's drives.
#include "file_session.h"

#include <zorp10/server.h>

#include "api/files/drive_events.h"
#include "jobs.h"

using namespace printserver;
using testing::ElementsAre;

namespace {

constexpr std::int32_t drive_changed = 69000;

// Gathers what the subscription hands over. The callback may run beside the test, so the lock
// guards the vector. Each test declares it ahead of its tickets, so it is destroyed after them and
// its address stays good for as long as they exist.
struct Changes {
    std::mutex lock;
    std::condition_variable came;
    std::vector<TessaryFTDriveEvent *> copies;

    ~Changes()
    {
        for (TessaryFTDriveEvent *copy : copies) FT_freeDriveEvent(copy);
    }
    static void take(TessaryFTDriveEvent *event, void *state)
    {
        auto &changes = *static_cast<Changes *>(state);
        const std::lock_guard held(changes.lock);
        // The new element starts as a null pointer and is filled in place, under the lock. The
        // event itself is copied because the test looks at it long after this callback has
        // returned.
        FT_duplicateDriveEvent(&changes.copies.emplace_back(), event);
        changes.came.notify_all();
    }
    bool wait_for(std::size_t count)
    {
        std::unique_lock held(lock);
        // The condition is tested under the lock before any sleep, so copies that came earlier
        // count too. After five seconds without enough of them the answer is false, and more than
        // the wanted number also do.
        return came.wait_for(held, std::chrono::seconds(5), [&] { return copies.size() >= count; });
    }
};

using DriveEvents = FileSession;

TEST_F(DriveEvents, ArriveUntilTheTicketIsCancelled)
{
    Changes changes;
    WatchedTicket ticket;
    ASSERT_EQ(FT_getDriveEvents(&session, Changes::take, &changes, ticket), TESSARY_RESULT_OK);
    const std::string name = "USB 1";
    const std::string empty;
    while (!server.push(drive_changed, 0, 1, 0, &name)) std::this_thread::yield();
    server.push(drive_changed, 0, 2, 0); // says nothing
    server.push(drive_changed, 0, 3, 0, &empty);
    // Three pushes, two copies: the one without a string yields no event, so the second copy
    // carries action 3 and not 2. An empty string does yield one, with a null name.
    ASSERT_TRUE(changes.wait_for(2));
    EXPECT_STREQ(changes.copies[0]->drivename, "USB 1");
    EXPECT_EQ(changes.copies[0]->action, 1);
    EXPECT_EQ(changes.copies[1]->drivename, nullptr);
    EXPECT_EQ(changes.copies[1]->action, 3);

    NB_cancel(ticket);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    // A push is false while nobody listens, which the loop above relies on as well. Here it shows
    // that the cancellation has also taken back the interest at the server.
    EXPECT_FALSE(server.push(drive_changed, 0, 4, 0, &name));
}

// Beside others, one of which also has a filter to clear at the server, and a session to close.
TEST_F(DriveEvents, EndThoughTheServerHasVanished)
{
    const Jobs jobs(server);
    Changes changes;
    WatchedTicket ticket, storage;
    ASSERT_EQ(SERVER_getStorageInfoEventsEx(handle, nullptr, nullptr, storage), TESSARY_RESULT_OK);
    ASSERT_EQ(NB_waitForProgress(storage, 99, 0), TESSARY_RESULT_OK); // it listens
    ASSERT_EQ(FT_getDriveEvents(&session, Changes::take, &changes, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for_interest(drive_changed));
    // Silences every request, whatever it is, and only now, as both subscriptions had to be set up
    // by a server that still answers.
    server.bend_chosen([](const Received &) { return Bend{.silent = true}; });
    const auto begin = std::chrono::steady_clock::now();
    NB_cancel(ticket);
    NB_cancel(storage);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(storage.result(), TESSARY_RESULT_CANCELED);
    // The limit holds for both endings together, since the clock was started before the first
    // cancellation.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(12));
    server.bend_chosen({});
}

// One silence is waited for once, by subscriptions that begin in it and by the steps of what is cancelled.
TEST_F(DriveEvents, EndWithAllElseThatASilentServerHoldsUp)
{
    const Jobs jobs(server);
    fill(local, sample(10));
    // The silence begins before any of the calls. They still return OK below, because with a
    // ticket that only says that they have begun.
    server.bend_chosen([](const Received &) { return Bend{.silent = true}; });
    const auto begin = std::chrono::steady_clock::now();
    Changes changes;
    WatchedTicket tickets[5];
    ASSERT_EQ(FT_getDriveEvents(&session, Changes::take, &changes, tickets[0]), TESSARY_RESULT_OK);
    ASSERT_EQ(SERVER_getStorageInfoEventsEx(handle, nullptr, nullptr, tickets[1]), TESSARY_RESULT_OK);
    ASSERT_EQ(SERVER_getEvents(
                  handle, [](TessaryServerEvent *) {}, tickets[2]),
              TESSARY_RESULT_OK);
    ASSERT_EQ(JOBM_getEvents(
                  &session, 0, [](TessaryJobEvent *) {}, tickets[3]),
              TESSARY_RESULT_OK);
    ASSERT_EQ(FT_putFile(&session, local.c_str(), remote.c_str(), tickets[4]), TESSARY_RESULT_OK);
    // By now the upload has a request at the server, so its cancellation meets a call that is
    // under way and not one that has yet to start.
    ASSERT_TRUE(server.wait_for("FT_delete"));
    // All are cancelled before the first result is asked for. Taken one by one, their waits would
    // add up and could exceed the limit.
    for (WatchedTicket &ticket : tickets) NB_cancel(ticket);
    for (WatchedTicket &ticket : tickets) EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(12));
    server.bend_chosen({});
}

TEST_F(DriveEvents, AreRefusedToWhoCouldntEndThem)
{
    WatchedTicket ticket;
    // Without a ticket there would be nothing to cancel the subscription by.
    EXPECT_EQ(FT_getDriveEvents(&session, Changes::take, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(FT_getDriveEvents(&session, nullptr, nullptr, ticket), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(DriveEvents, AreCopiedOnlyFromSomethingToSomewhere)
{
    TessaryFTDriveEvent event{nullptr, 7};
    TessaryFTDriveEvent *copy = &event;
    FT_duplicateDriveEvent(&copy, nullptr);
    // Without a source the target keeps its old pointer, here the address of the local event. The
    // two calls that follow only have to return.
    EXPECT_EQ(copy, &event);
    FT_duplicateDriveEvent(nullptr, &event);
    FT_freeDriveEvent(nullptr);
}

} // namespace
