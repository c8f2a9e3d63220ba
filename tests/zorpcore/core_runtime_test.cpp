#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <memory>
#include <numeric>
#include <random>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "zorpcore.h"

namespace {

struct Reading {
    float32 percent = -1;
    int32 count = -1;
    TessaryResult result = TESSARY_RESULT_UNINITIALIZED;
    bool operator==(const Reading &) const = default;
};

Reading read(TessaryNBTicket &ticket)
{
    Reading reading;
    EXPECT_EQ(nb_check_progress(&ticket, &reading.percent, &reading.count, &reading.result), 0);
    return reading;
}

// A call that does what it is told. Its record lives as long as the call, unless it has been abandoned.
class Call {
public:
    using Work = std::function<int32(TessaryNBTicket &)>;
    explicit Call(Work work, int64 id = -1, TessaryServerHandle *handle = nullptr) : ticket{id, handle}, work_(std::move(work)) {}

    int32 start() { return trpc_nb_spawn2(&ticket, run, this, 1, "test", -1); }
    void finish()
    {
        EXPECT_EQ(nb_wait(&ticket), 0);
        EXPECT_EQ(nb_destroy(&ticket), 0);
    }

    TessaryNBTicket ticket;

private:
    static TessaryResult run(void *block)
    {
        Call &call = *static_cast<Call *>(block);
        return static_cast<TessaryResult>(call.work_(call.ticket));
    }
    Work work_;
};

int32 until_cancelled(TessaryNBTicket &ticket) { return nb_block_until_canceled(&ticket) == 0 ? TESSARY_RESULT_CANCELED : 0; }
Call::Work until(std::binary_semaphore &go)
{
    return [&go](TessaryNBTicket &) {
        go.acquire();
        return 0;
    };
}

using Function = std::function<void()>;
void call_function(char *state) { (*reinterpret_cast<Function *>(state))(); }

} // namespace

TEST(Heap, RefusesSizesThatCannotBe)
{
    EXPECT_EQ(tessary_core_malloc(-1), nullptr);
    EXPECT_EQ(tessary_core_calloc(-1, -1), nullptr);
    EXPECT_EQ(tessary_core_calloc(1 << 16, 1 << 16), nullptr);

    void *block = tessary_core_realloc(nullptr, 8);
    EXPECT_EQ(tessary_core_realloc(block, -1), nullptr); // and the block is still there
    block = tessary_core_realloc(block, 0);
    EXPECT_NE(block, nullptr);
    tessary_core_free(block);
    EXPECT_EQ(tessary_core_strdup(nullptr), nullptr);
}

TEST(Trace, ReplacedTargetsStayReadable)
{
    trpc_tessary_global_set_dumpfile(std::string("first").c_str());
    const char *first = trpc_tessary_global_get_dumpfile();
    trpc_tessary_global_set_dumpfile("second");
    EXPECT_STREQ(first, "first");
    EXPECT_STREQ(trpc_tessary_global_get_dumpfile(), "second");
    trpc_tessary_global_set_dumpfile(nullptr);
    EXPECT_EQ(trpc_tessary_global_get_dumpfile(), nullptr);
}

TEST(Trace, OutputsOfACallAreMarkedOnce)
{
    const int32 first = tessary_core_get_dumpfile_counter();
    const int32 second = tessary_core_get_dumpfile_counter();
    EXPECT_NE(first, second);
    for (const int32 id : {first, second}) EXPECT_NE(tessary_core_set_dumpfile_exit_flag(id, id), id);
    for (const int32 id : {first, second}) EXPECT_EQ(tessary_core_set_dumpfile_exit_flag(id, id), id);
}

TEST(Trace, HookGetsWholeLines)
{
    std::vector<std::string> lines;
    tessary_trpc_trace_set_hook([](char *line, void *state) { static_cast<std::vector<std::string> *>(state)->push_back(line); },
                                &lines);
    const std::string text(5000, 'x');
    tessary_trace1("source", 7, "%s %d\n", text.c_str(), 42);
    errno = ENOENT;
    tessary_perror("opening");
    tessary_core_do_assert("a == b", "source", 8);
    tessary_trpc_trace_set_hook(nullptr, nullptr);
    EXPECT_THAT(lines, testing::ElementsAre("source:7: " + text + " 42\n", "opening: No such file or directory\n",
                                            testing::HasSubstr("a == b")));
}

TEST(Signal, IsGivenByAnotherThread)
{
    osa_mutex *signal = osa_mutex_create(1);
    EXPECT_EQ(osa_mutex_take(signal), 0);
    EXPECT_NE(osa_mutex_trytake(signal), 0);
    EXPECT_NE(osa_mutex_take_timed(signal, 0, 1000), 0);
    nb_thread *thread = nullptr;
    const auto give = [](void *given) { return osa_mutex_give(static_cast<osa_mutex *>(given)); };
    ASSERT_EQ(nb_spawn_thread2(&thread, give, signal), 0);
    EXPECT_EQ(osa_mutex_take(signal), 0);
    osa_mutex_destroy(signal); // at once, though its giver may hardly have done
    EXPECT_EQ(nb_wait_thread(thread), 0);
}

TEST(Signal, IsFreeOnceHoweverOftenItIsGiven)
{
    osa_mutex *signal = osa_mutex_create(1);
    osa_mutex_give(signal);
    EXPECT_EQ(osa_mutex_take(signal), 0);
    EXPECT_NE(osa_mutex_trytake(signal), 0);
    osa_mutex_destroy(signal);
}

namespace {

struct Entry {
    int key;
    int value;
};
int32 compare(const void *left, const void *right)
{
    return static_cast<const Entry *>(left)->key - static_cast<const Entry *>(right)->key;
}

// The number of black nodes on every way down; the keys go to the list in order.
int blacks(const rbt_node *node, std::vector<int> &keys)
{
    if (node == rbt_get_NIL()) return 0;
    EXPECT_FALSE(node->red && (node->left->red || node->right->red));
    const int left = blacks(node->left, keys);
    keys.push_back(static_cast<Entry *>(node->payload)->key);
    EXPECT_EQ(blacks(node->right, keys), left);
    return left + !node->red;
}

void release(rbt_node *node)
{
    if (node == rbt_get_NIL()) return;
    release(node->left);
    release(node->right);
    rbt_freenode(node);
}

} // namespace

TEST(Tree, StaysSortedAndBalanced)
{
    std::vector<Entry> entries(500);
    for (int i = 0; i < 500; ++i) entries[i] = {i, i};
    std::vector<int> sorted(entries.size());
    std::iota(sorted.begin(), sorted.end(), 0);

    std::mt19937 random(1);
    for (int order = 0; order < 3; ++order) { // rising, falling, mixed
        rbt_node *root = rbt_get_NIL();
        for (Entry &entry : entries) EXPECT_EQ(rbt_insert(&root, &entry, compare, 1), &entry);
        std::vector<int> keys;
        blacks(root, keys);
        EXPECT_EQ(keys, sorted);
        release(root);
        if (order == 0)
            std::reverse(entries.begin(), entries.end());
        else
            std::shuffle(entries.begin(), entries.end(), random);
    }
}

TEST(Tree, EqualKeys)
{
    rbt_node *root = rbt_get_NIL();
    Entry first{1, 1}, second{1, 2}, third{1, 3};
    const Entry probe{1, 0}, other{2, 0};
    rbt_insert(&root, &first, compare, 1);
    EXPECT_EQ(rbt_insert(&root, &second, compare, 1), &first);
    EXPECT_EQ(rbt_insert(&root, &third, compare, 0), &second);
    EXPECT_EQ(rbt_find(root, &probe, compare), &second);
    EXPECT_EQ(rbt_find(root, &other, compare), nullptr);
    release(root);
}

TEST(Ticket, CallerThatWaitsAtOnceRunsTheWork)
{
    std::thread::id ran_on;
    Call call(
        [&](TessaryNBTicket &) {
            ran_on = std::this_thread::get_id();
            return 7;
        },
        0);
    ASSERT_EQ(call.start(), 0);
    EXPECT_GT(call.ticket.ID, 0);
    Reading reading;
    EXPECT_EQ(nb_wait_check_progress_and_destroy(&call.ticket, &reading.percent, &reading.count, &reading.result), 0);
    EXPECT_EQ(reading, (Reading{100, 0, TessaryResult{7}}));
    EXPECT_EQ(ran_on, std::this_thread::get_id());
    EXPECT_NE(nb_destroy(&call.ticket), 0);
}

TEST(Ticket, WorkRunsForWhoeverAsksFirst)
{
    int runs = 0;
    Call call([&](TessaryNBTicket &) { return ++runs; }, 0);
    ASSERT_EQ(call.start(), 0);
    EXPECT_EQ(nb_wait(&call.ticket), 0);
    TessaryResult result = TESSARY_RESULT_OK;
    EXPECT_EQ(nb_wait_check_progress_and_destroy(&call.ticket, nullptr, nullptr, &result), 0);
    EXPECT_EQ(result, 1);
    EXPECT_EQ(runs, 1);
}

TEST(Ticket, ReadsPendingUntilTheWorkReturned)
{
    std::binary_semaphore go(0);
    Call call([&](TessaryNBTicket &ticket) {
        nb_update_progress(&ticket, 3, 40);
        go.acquire();
        return -5;
    });
    ASSERT_EQ(call.start(), 0);
    EXPECT_EQ(nb_wait_for_progress(&call.ticket, 0, 0, 40), 0);
    EXPECT_EQ(read(call.ticket), (Reading{40, 3, TESSARY_RESULT_PENDING}));
    EXPECT_EQ(nb_check_progress(&call.ticket, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(call.start(), TESSARY_RESULT_CANNOT_REUSE_NBTICKET);
    go.release();
    EXPECT_EQ(nb_wait(&call.ticket), 0);
    EXPECT_EQ(read(call.ticket), (Reading{100, 3, TESSARY_RESULT_FILE_NOT_FOUND}));
    EXPECT_EQ(call.start(), TESSARY_RESULT_CANNOT_REUSE_NBTICKET);
    EXPECT_EQ(nb_destroy(&call.ticket), 0);
    EXPECT_NE(nb_wait(&call.ticket), 0);

    go.release();
    EXPECT_EQ(call.start(), 0);
    call.finish();
}

TEST(Ticket, NestedWaitsNeverStarve)
{
    const std::function<int32(int)> nest = [&](int depth) -> int32 {
        if (depth == 0) return 1;
        Call inner([&](TessaryNBTicket &) { return nest(depth - 1); });
        if (inner.start() != 0) return -1000;
        const int32 result = nb_wait_on_nbt_or_cancel_or_timeout(&inner.ticket, nullptr, 0);
        inner.finish();
        return result + 1;
    };
    EXPECT_EQ(nest(100), 101);
}

TEST(Ticket, WaitsForProgressCountFromTheLastWait)
{
    std::counting_semaphore<> go(0);
    Call call([&](TessaryNBTicket &ticket) {
        nb_update_progress(&ticket, 1, 0.1F); // before anybody waits
        for (int i = 0; i < 2; ++i) {
            go.acquire();
            nb_update_progress(&ticket, 1, 0);
        }
        go.acquire();
        return 0;
    });
    ASSERT_EQ(call.start(), 0);
    EXPECT_EQ(nb_wait_for_progress(&call.ticket, 1, 0, 0.1F), 0);
    go.release(2);
    EXPECT_EQ(nb_wait_for_progress(&call.ticket, 2, 0, 0), 0);
    go.release();
    EXPECT_EQ(nb_wait_for_progress(&call.ticket, 1, 0, 0), 3);
    call.finish();
}

TEST(Ticket, CancellingReachesEveryWait)
{
    std::atomic<int32> update = -1;
    Call call([&](TessaryNBTicket &ticket) {
        const int32 result = until_cancelled(ticket);
        update = nb_update_progress(&ticket, 1, 50);
        return result;
    });
    Call other([&](TessaryNBTicket &) { return nb_wait_for_progress(&call.ticket, 1, 0, 0); });
    Call endless(until_cancelled);
    Call third([&](TessaryNBTicket &) { return nb_wait_on_nbt_or_cancel_or_timeout(&endless.ticket, &call.ticket, 0); });
    for (Call *each : {&call, &endless, &other, &third}) ASSERT_EQ(each->start(), 0);
    EXPECT_EQ(nb_is_canceled(&call.ticket), 0);
    EXPECT_EQ(nb_cancel(&call.ticket), 0);
    for (Call *each : {&call, &other, &third}) nb_wait(&each->ticket);
    EXPECT_EQ(read(call.ticket), (Reading{100, 0, TESSARY_RESULT_CANCELED}));
    EXPECT_EQ(update, 1);
    EXPECT_EQ(read(other.ticket).result, 2);
    EXPECT_NE(read(third.ticket).result, 0);
    EXPECT_EQ(read(endless.ticket).result, TESSARY_RESULT_PENDING);
    nb_cancel(&endless.ticket);
    for (Call *each : {&call, &endless, &other, &third}) each->finish();
}

TEST(Ticket, WaitingForAnotherEndsInTime)
{
    Call endless(until_cancelled), own(until_cancelled);
    ASSERT_EQ(endless.start(), 0);
    ASSERT_EQ(own.start(), 0);
    EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(&endless.ticket, &own.ticket, 1), TESSARY_RESULT_TIMEOUT);
    nb_cancel(&endless.ticket);
    nb_cancel(&own.ticket);
    endless.finish();
    own.finish();
}

TEST(Ticket, EndWithoutCancelWakesWhoeverWaitsForTheCancel)
{
    std::binary_semaphore go(0);
    Call call(until(go));
    Call watcher([&](TessaryNBTicket &) { return nb_block_until_canceled(&call.ticket); });
    ASSERT_EQ(call.start(), 0);
    ASSERT_EQ(watcher.start(), 0);
    go.release();
    nb_wait(&watcher.ticket);
    EXPECT_NE(read(watcher.ticket).result, 0);
    watcher.finish();
    call.finish();
}

TEST(Ticket, ProgressCallbackFiresAtItsStepsAndAfterTheEnd)
{
    std::binary_semaphore go(0);
    Call call([&](TessaryNBTicket &ticket) {
        go.acquire();
        for (int percent = 4; percent <= 40; percent += 4) nb_update_progress(&ticket, 1, static_cast<float32>(percent));
        return 0;
    });
    std::vector<float32> seen;
    Function note = [&] { seen.push_back(read(call.ticket).percent); };
    ASSERT_EQ(call.start(), 0);
    ASSERT_EQ(nb_register_progress_callback(&call.ticket, call_function, &note, 0, 10), 0);
    go.release();
    nb_wait(&call.ticket);
    EXPECT_THAT(seen, testing::ElementsAre(12, 24, 36, 100));

    ASSERT_EQ(nb_register_progress_callback(&call.ticket, call_function, &note, 0, 10), 0);
    EXPECT_EQ(seen.size(), 5U); // too late for its steps, not for the end
    call.finish();
}

TEST(Ticket, CallbacksAtTheEndRunOnce)
{
    std::binary_semaphore go(0);
    Call call(until(go));
    std::vector<int> order;
    Function first = [&] { order.push_back(1); }, second = [&] { order.push_back(2); };
    ASSERT_EQ(call.start(), 0);
    nb_register_aux_callback(&call.ticket, call_function, &second);
    nb_register_callback(&call.ticket, call_function, &first);
    go.release();
    nb_wait(&call.ticket);
    EXPECT_THAT(order, testing::ElementsAre(1, 2));
    nb_register_callback(&call.ticket, call_function, &first);
    EXPECT_THAT(order, testing::ElementsAre(1, 2, 1));
    call.finish();
    EXPECT_NE(nb_register_callback(&call.ticket, call_function, &first), 0);
}

TEST(Ticket, CallbacksMayUseTheirTicketFreely)
{
    Call call([&](TessaryNBTicket &ticket) {
        EXPECT_NE(nb_wait(&ticket), 0); // it would wait for itself
        until_cancelled(ticket);
        return nb_update_progress(&ticket, 1, 1);
    });
    std::atomic<int> calls = 0;
    Function use = [&] {
        ++calls;
        if (read(call.ticket).result == TESSARY_RESULT_PENDING) {
            EXPECT_NE(nb_wait(&call.ticket), 0);
            nb_cancel(&call.ticket);
        } else {
            EXPECT_EQ(nb_wait(&call.ticket), 0);
        }
    };
    std::binary_semaphore started(0);
    Function start_next = [&] { // on the same record, once this call is through
        EXPECT_EQ(nb_destroy(&call.ticket), 0);
        EXPECT_EQ(trpc_nb_spawn2(
                      &call.ticket, [](void *) { return TessaryResult{5}; }, nullptr, 1, "next", -1),
                  0);
        EXPECT_EQ(nb_wait(&call.ticket), 0);
        EXPECT_EQ(read(call.ticket).result, 5);
        started.release();
    };
    ASSERT_EQ(call.start(), 0);
    nb_register_progress_callback(&call.ticket, call_function, &use, 1, 0);
    nb_register_callback(&call.ticket, call_function, &start_next);
    nb_update_progress(&call.ticket, 1, 0);
    started.acquire();
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(nb_destroy(&call.ticket), 0);
}

TEST(Ticket, RecordOfAnAbandonedCallCarriesTheNext)
{
    TessaryNBTicket record{-1, nullptr};
    std::binary_semaphore go(0), noted(0);
    Reading seen;
    Function abandoned = [&] {
        go.acquire();
        EXPECT_EQ(nb_update_progress(&record, 9, 9), 0); // not cancelled: the next call is
        seen = read(record);
    };
    Function next = [&] { until_cancelled(record); };
    Function note = [&] { noted.release(); };
    const auto start = [&](Function &work) {
        const auto layer = [](void *block) {
            call_function(static_cast<char *>(block));
            return TESSARY_RESULT_OK;
        };
        return trpc_nb_spawn2(&record, layer, &work, 1, "test", -1);
    };
    ASSERT_EQ(start(abandoned), 0);
    nb_register_callback(&record, call_function, &note);
    EXPECT_EQ(nb_abandon(&record), 0);
    ASSERT_EQ(start(next), 0);
    nb_cancel(&record);
    go.release();
    noted.acquire();
    EXPECT_EQ(seen, (Reading{9, 9, TESSARY_RESULT_PENDING}));
    EXPECT_EQ(nb_wait(&record), 0);
    EXPECT_EQ(read(record).count, 0);
    EXPECT_EQ(nb_destroy(&record), 0);
}

// How a connection that reconnects by itself is closed: its connect call sits in another thread, which keeps the ticket on its
// stack and is gone as soon as the call ends.
TEST(Ticket, OutsiderEndsACallWhoseCallerWaits)
{
    for (const bool caller_is_quick : {true, false}) {
        std::atomic<TessaryNBTicket *> record = nullptr;
        TessaryResult result = TESSARY_RESULT_OK;
        std::thread caller([&] {
            auto call = std::make_unique<Call>(
                [&](TessaryNBTicket &ticket) {
                    record = &ticket;
                    record.notify_all();
                    return until_cancelled(ticket);
                },
                0);
            ASSERT_EQ(call->start(), 0);
            EXPECT_EQ(nb_wait_check_progress_and_destroy(&call->ticket, nullptr, nullptr, &result), 0);
        });
        record.wait(nullptr);
        EXPECT_EQ(nb_cancel(record), 0);
        if (caller_is_quick) caller.join();
        EXPECT_EQ(nb_wait(record), 0);
        EXPECT_EQ(nb_destroy(record), 0);
        if (!caller_is_quick) caller.join();
        EXPECT_EQ(result, TESSARY_RESULT_CANCELED);
    }
}

TEST(Ticket, HandleIsInUseWhileItsCallsRun)
{
    TessaryServerHandle handle{}, other{};
    Call first(until_cancelled, -1, &handle), second(until_cancelled, -1, &handle), elsewhere(until_cancelled, -1, &other);
    for (Call *each : {&first, &second, &elsewhere}) ASSERT_EQ(each->start(), 0);
    first.ticket.server_handle = nullptr; // what the record says later doesn't count
    EXPECT_EQ(nb_server_handle_in_use(&handle, 0), 2);
    EXPECT_EQ(nb_server_handle_in_use(&handle, 1), 1);
    EXPECT_EQ(nb_server_handle_in_use(&handle, 5), 0);
    nb_cancel(&first.ticket);
    nb_wait(&first.ticket);
    EXPECT_EQ(nb_server_handle_in_use(&handle, 0), 1);
    nb_cancel(&second.ticket);
    nb_cancel(&elsewhere.ticket);
    for (Call *each : {&first, &second, &elsewhere}) each->finish();
}

// Everybody at once on one ticket, so that the thread sanitizer has something to look at.
TEST(Ticket, ManyThreadsOnOneTicket)
{
    for (int round = 0; round < 200; ++round) {
        std::atomic<int> ends = 0;
        std::atomic<bool> destroyed = false;
        Function end = [&] { ++ends; };
        Function progress = [&] { EXPECT_FALSE(destroyed); };
        Call call([&](TessaryNBTicket &ticket) {
            while (nb_update_progress(&ticket, 1, 1) == 0) std::this_thread::yield();
            return 3;
        });
        ASSERT_EQ(call.start(), 0);
        const std::vector<std::function<void()>> uses = {
            [&] { nb_register_progress_callback(&call.ticket, call_function, &progress, 1, 0); },
            [&] { nb_register_callback(&call.ticket, call_function, &end); },
            [&] { nb_wait_for_progress(&call.ticket, 5, 0, 0); },
            [&] { EXPECT_EQ(nb_wait_on_nbt_or_cancel_or_timeout(&call.ticket, nullptr, 0), 3); },
            [&] { nb_wait(&call.ticket); },
            [&] { nb_cancel(&call.ticket); },
        };
        std::vector<std::thread> threads;
        for (const auto &use : uses) threads.emplace_back(use);
        for (std::thread &thread : threads) thread.join();
        EXPECT_EQ(nb_destroy(&call.ticket), 0);
        destroyed = true;
        EXPECT_EQ(ends, 1);
    }
}

TEST(TicketDeathTest, ProcessEndsWhileCallsRun)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto leave = [] {
        static Call asleep(until_cancelled), idle([](TessaryNBTicket &) { return 0; });
        asleep.start();
        idle.start();
        idle.finish();
        std::exit(0);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "^$");
}
