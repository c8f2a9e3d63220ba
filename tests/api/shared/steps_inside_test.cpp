// The steps of bodies that speak with a server.
#include <future>

#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/step.h"
#include "api/shared/subscription.h"
#include "connecting.h"
#include "file_session.h"

using namespace zorp10;
using namespace printserver;
using testing::ElementsAre;
namespace fs = std::filesystem;

namespace {

// Runs as a body does: on a ticket, which it is given.
class Body : public WatchedTicket {
public:
    // work_ is set before the constructor's body spawns the call, so run() finds it ready. The
    // call holds a pointer to this object, which therefore must not move.
    explicit Body(std::function<TessaryResult(TessaryNBTicket *)> work) : work_(std::move(work))
    {
        NB_spawn([](void *body) { return static_cast<Body *>(body)->run(); }, this, *this);
    }
    // Cancels the call and waits for its end before work_ goes away. The tests' lambdas refer to
    // locals, so these have to be declared before the Body that uses them.
    ~Body() { NB_cancel_block_destroy(*this); }

private:
    TessaryResult run() { return work_(*this); }

    std::function<TessaryResult(TessaryNBTicket *)> work_;
};

using Steps = FileSession;

// A session counts as opened only when the server reports success and gives an ID. Success without
// an ID is a protocol error, and a refusal stays a refusal even with an ID of 7 beside it. Neither
// may lead to a close.
TEST_F(Steps, CloseASessionExactlyWhenItWasOpened)
{
    const struct {
        std::optional<Answer> answer;
        TessaryResult result;
        std::size_t closes;
    } cases[] = {{{}, TESSARY_RESULT_OK, 1},
                 {Answer::only(0), TESSARY_RESULT_PROTOCOL_ERROR, 0},
                 {Answer::result(TESSARY_RESULT_OK), TESSARY_RESULT_PROTOCOL_ERROR, 0},
                 {Answer::with({Value::of(TESSARY_RESULT_ACCESS_DENIED), Value::of(7)}), TESSARY_RESULT_ACCESS_DENIED, 0}};
    for (const auto &[answer, result, closes] : cases) {
        server.forget();
        server.bend("FT_openSession", {.answer = answer});
        // The temporary is destroyed at the end of this statement, so its close is in the log by
        // the next line.
        EXPECT_EQ(Session(handle, FT_openSession, FT_closeSession).result(), result);
        EXPECT_EQ(server.log("FT_closeSession").size(), closes);
    }

    server.straighten("FT_openSession");
    server.bend("FT_closeSession", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    EXPECT_EQ(Session(handle, FT_openSession, FT_closeSession).close(), TESSARY_RESULT_BUSY);
    // The last case above left no close in the log. One entry thus means that the destructor
    // doesn't repeat a close that was made by hand, even one that failed.
    EXPECT_EQ(server.log("FT_closeSession").size(), 1);
}

TEST_F(Steps, FillTheirWindowAndGiveTheirOwnResult)
{
    fill(local, sample(4 * 131072));
    server.bend("FT_checkError", {.answer = Answer::result(TESSARY_RESULT_DISK_FULL)});
    // The body starts in its constructor, before anyone watches it. Holding this request keeps the
    // step from ending until the watch is in place.
    server.bend("FT_delete", {.hold = true});
    Body body([&](TessaryNBTicket *ticket) {
        return run_step(ticket, {.window = Window{50, 70}},
                        [&](TessaryNBTicket *inner) { return FT_putFile(&session, local.c_str(), remote.c_str(), inner); });
    });
    body.watch();
    server.release("FT_delete");
    EXPECT_EQ(body.result(), TESSARY_RESULT_DISK_FULL);
    EXPECT_TRUE(std::ranges::is_sorted(body.percents));
    EXPECT_GT(body.percents.front(), 50);
    // The last entry comes from the end of the body itself, so the one before it shows where the
    // step ended: at 70, the top of its window, although it failed.
    EXPECT_EQ(body.percents.rbegin()[1], 70);
}

// With heeds_cancel the held call is given up, and the second step returns the same result without
// asking the server, so one request is logged. Without it both steps run to their end, which makes
// two requests and a result of OK.
TEST_F(Steps, HeedACancelUnlessTheyMustRunToTheirEnd)
{
    handle->dedicated_thread = 1; // where NB_cancel wouldn't reach the inner call
    for (const bool heeds : {true, false}) {
        server.forget();
        server.bend("FT_checkError", {.hold = true});
        Body body([&](TessaryNBTicket *ticket) {
            const auto check = [&](TessaryNBTicket *inner) { return FT_checkError(&session, inner); };
            const TessaryResult first = run_step(ticket, {.heeds_cancel = heeds}, check);
            EXPECT_EQ(run_step(ticket, {.heeds_cancel = heeds}, check), first);
            return first;
        });
        ASSERT_TRUE(server.wait_for("FT_checkError"));
        NB_cancel(body);
        // The request stays held for the step that heeds the cancel, so only the cancel can end
        // that one.
        if (!heeds) server.release("FT_checkError");
        EXPECT_EQ(body.result(), heeds ? TESSARY_RESULT_CANCELED : TESSARY_RESULT_OK);
        EXPECT_EQ(server.log("FT_checkError").size(), heeds ? 1 : 2);
    }
}

TEST_F(Steps, ReportNothingToTheNextCallOnAnAbandonedTicket)
{
    server.bend("FT_checkError", {.hold = true});
    struct Work {
        TessarySessionHandle *session;
        // An ID of -1 marks a ticket that is not in use.
        TessaryNBTicket ticket{-1, nullptr};
        std::promise<void> ended{};
    } work{&session};
    const auto body = [](void *state) {
        auto &of = *static_cast<Work *>(state);
        run_step(&of.ticket, {.window = Window{0, 99}}, [&](TessaryNBTicket *inner) { return FT_checkError(of.session, inner); });
        of.ended.set_value();
        return TESSARY_RESULT_OK;
    };
    NB_spawn(body, &work, &work.ticket);
    ASSERT_TRUE(server.wait_for("FT_checkError"));
    // Frees the ticket for another call while the old body still runs and still holds a pointer to
    // it.
    NB_abandon(&work.ticket);
    // Held so that the new call is still pending, with no progress of its own, when the old step
    // ends.
    server.bend("FT_mkdir", {.hold = true});
    ASSERT_EQ(FT_mkdir(&session, "/next", &work.ticket), TESSARY_RESULT_OK);

    server.release("FT_checkError");
    // The ticket now belongs to FT_mkdir and can't tell when the old body ends, so a promise does.
    // The wait also keeps work alive until the body is done with it.
    work.ended.get_future().wait();
    float32 percent = -1;
    NB_checkTicket(&work.ticket, &percent, nullptr, nullptr);
    // The old step would fill its window up to 99, so 0 shows that nothing of it reached the new
    // call. The start value of -1 would show a check that wrote nothing.
    EXPECT_EQ(percent, 0);
    NB_cancel_block_destroy(&work.ticket);
}

TEST_F(Steps, WithdrawInterestsInTheirOrderAndWaitOnceForASilentServer)
{
    // Gives the requests since the last look as "code on/off" and then empties the log, so each
    // expectation covers only what came after the one before.
    const auto told = [&] {
        std::vector<std::string> texts;
        for (const Received &call : server.log("trpc_set_interest"))
            texts.push_back(call.arguments.at(0).text + (call.one_way ? ", no answer" : ""));
        server.forget();
        return texts;
    };
    const auto ignore = [](zorpcore_event *, void *) {};
    // The interests are withdrawn last first unless asked otherwise, and the temporary has done so
    // by the end of the statement.
    EXPECT_EQ(EventInterest(handle, {{1, 2}}, ignore, nullptr, nullptr).result(), TESSARY_RESULT_OK);
    EXPECT_THAT(told(), ElementsAre("1 1", "2 1", "2 0", "1 0"));

    // The four registrations, 4, 1, 2 and 3, are still answered. The fifth request, "1 0", waits
    // in vain, and the three after it are sent without asking for an answer.
    server.bend("trpc_set_interest", {.silent = true, .after = 4});
    EventInterest earlier(handle, ignore, nullptr, nullptr);
    {
        // Outlives the temporary below, so its "4 0" comes last.
        const EventInterest other(handle, {{4}}, ignore, nullptr, nullptr);
        EXPECT_EQ(EventInterest(handle, {{1, 2, 3}, Interests::Withdrawal::as_given}, ignore, nullptr, nullptr).result(),
                  TESSARY_RESULT_OK);
    }
    // Requests that want no answer may still be on their way when their sender goes on, so the log
    // is read only once all 8 are in.
    ASSERT_TRUE(server.wait_for("trpc_set_interest", 8));
    EXPECT_THAT(told(), ElementsAre("4 1", "1 1", "2 1", "3 1", "1 0", "2 0, no answer", "3 0, no answer", "4 0, no answer"));

    // One that began before the silence doesn't wait for it again. One that begins after it can't know whether it lasts.
    earlier.widen({{1}});
    EXPECT_EQ(earlier.result(), TESSARY_RESULT_TIMEOUT);
    server.straighten("trpc_set_interest");
    EXPECT_EQ(EventInterest(handle, {{1}}, ignore, nullptr, nullptr).result(), TESSARY_RESULT_OK);
    EXPECT_THAT(told(), ElementsAre("1 1, no answer", "1 1"));
}

// Once one of them has waited in vain, the others don't wait for an answer, and only that tells a session's ID.
TEST_F(Steps, OpenNoSessionOnASilentServerAfterTheirCancel)
{
    // Only the first request meets silence. The server would answer an opening of a session, so
    // the empty log below shows that none was sent.
    server.bend("trpc_set_interest", {.silent = true, .times = 1});
    Body body([&](TessaryNBTicket *ticket) {
        const BodyRun run{TicketId(ticket)};
        NB_cancel(ticket);
        const auto ignore = [](zorpcore_event *, void *) {};
        // The cancel came first, yet the result is the timeout, and the session gives the same
        // one.
        EXPECT_EQ(EventInterest(handle, {{1}}, ignore, nullptr, ticket).result(), TESSARY_RESULT_TIMEOUT);
        return Session(handle, FT_openSession, FT_closeSession).result();
    });
    EXPECT_EQ(body.result(), TESSARY_RESULT_TIMEOUT);
    // The connection itself remains usable for later calls.
    EXPECT_EQ(FT_checkError(&session, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(server.log("FT_openSession"), testing::IsEmpty());
}

// Its connection has no time limit and would be waited for for ever.
TEST_F(Steps, EndASubscriptionWhoseCallbackWaitsForAVanishedServer)
{
    TessaryServerHandle *automatic = nullptr;
    Connect settings{.port = server.port(), .timeout = 0, .tries = 0, .auto_reconnect = 1}; // outlives its call
    WatchedTicket connect;
    ASSERT_EQ(settings(&automatic, connect), 0);
    // Waits for the first connection, after which automatic is set and can be used by the body.
    NB_waitForProgress(connect, 0, 1);
    // The state handed to the callback is the connection itself, so the callback waits on the very
    // server that is about to vanish.
    const auto fetch = [](zorpcore_event *, void *handle) {
        Text name;
        EXPECT_EQ(FEAT_getFeatureValue(static_cast<TessaryServerHandle *>(handle), "any", name.out(), nullptr),
                  TESSARY_RESULT_CONNECTION_FAILED);
    };
    Body body([&](TessaryNBTicket *ticket) {
        EventCount count(ticket);
        return subscribe(automatic, {{1}}, {.reported_on = &count}, fetch, automatic, ticket);
    });
    NB_waitForProgress(body, 0.1F, 1);
    server.forget();
    // The hold must stand before the event is pushed, or the callback could have its answer before
    // the server stops.
    server.bend("FEAT_getFeatureValue", {.hold = true});
    ASSERT_TRUE(server.push(1, 0, 0, 0));
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureValue"));
    server.stop();
    NB_cancel(body);
    EXPECT_EQ(body.result(), TESSARY_RESULT_OK);
    // With automatic reconnection the connecting call goes on after the first connection, until it
    // is cancelled.
    NB_cancel(connect);
}

TEST_F(Steps, RemoveATemporaryDirectoryButNeverTheServersRoot)
{
    using enum TemporaryDirectory::AfterFailure;
    // The path is copied, as the temporary removes its directory at the end of the statement. The
    // setting leave makes no difference here, because it only concerns a creation that failed.
    const std::string path = TemporaryDirectory(&session, leave).path();
    EXPECT_THAT(requests(), ElementsAre("FT_mktmpdir", "FT_rmrfdir"));
    EXPECT_FALSE(fs::exists(on_server(path)));

    // Success without a path, or with an empty one, is a protocol error and must not lead to a
    // removal. After a failure that names a path, only the setting remove sends one.
    const struct {
        TessaryResult said;
        const char *path;
        TemporaryDirectory::AfterFailure after_failure;
        TessaryResult result;
        std::size_t removals;
    } cases[] = {{TESSARY_RESULT_OK, nullptr, remove, TESSARY_RESULT_PROTOCOL_ERROR, 0},
                 {TESSARY_RESULT_OK, "", remove, TESSARY_RESULT_PROTOCOL_ERROR, 0},
                 {TESSARY_RESULT_DISK_FULL, "/half/", leave, TESSARY_RESULT_DISK_FULL, 0},
                 {TESSARY_RESULT_DISK_FULL, "/half/", remove, TESSARY_RESULT_DISK_FULL, 1}};
    for (const auto &one : cases) {
        server.forget();
        server.bend("FT_mktmpdir", {.answer = Answer::with({Value::of(one.said), Value::of(one.path)})});
        EXPECT_EQ(TemporaryDirectory(&session, one.after_failure).result(), one.result);
        EXPECT_EQ(server.log("FT_rmrfdir").size(), one.removals);
    }
}

// Names that are empty or null, contain a slash or stand for a folder itself or its parent give no
// path. Three dots are an ordinary name. The slash is added without a look at the folder's end, so
// "/fonts/" gives two in a row.
TEST_F(Steps, JoinOnlyNamesThatStayInTheirFolder)
{
    for (const char *name : {"", ".", "..", "a/b", "/", static_cast<const char *>(nullptr)})
        EXPECT_FALSE(path_in("/fonts", name));
    EXPECT_EQ(path_in("/fonts/", "..."), "/fonts//...");
}

} // namespace
