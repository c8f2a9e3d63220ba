// A job from its open to its close, and what comes back from it.
#include <future>

#include "print_job.h"

using namespace printserver;
using namespace std::string_literals;
using testing::ElementsAre;

namespace {

using PrintSessions = ServerTest;

// The flag lives with the handle, not with a session, so an open updates it even when it fails or
// has no record to fill.
bool pushes(TessaryServerHandle *handle) { return tessary_get_tshx(handle)->push_allowed != 0; }

// One way to open a job. In sends, the text up to the space names the expected request, and the
// whole must equal what told() writes for it.
struct Open {
    std::string sends; // the call, and its arguments as declared
    std::function<TessaryResult(TessaryServerHandle *, TessarySessionHandle *)> make;
};
constexpr auto rip_hold = TESSARY_INITIAL_ACTION_RIP_HOLD;
// The order counts: the first row is also used alone, and the IDs the server gives out, job.1 to
// job.3, follow the rows that name none. DL_openSessionWithJobID2 sends the request of its plainer
// sibling when its extra argument is null, and its own when that is an empty string.
const Open opens[] = {
    {"DL_openSession hold|t|u|bob|pw|", [](auto *h, auto *s) { return DL_openSession(h, "hold", "t", "u", s, nullptr); }},
    {"DL_openSessionWithJobID hold|t|u|a|bob|pw|",
     [](auto *h, auto *s) { return DL_openSessionWithJobID(h, "hold", "t", "u", "a", s, nullptr); }},
    {"DL_openSessionWithJobID hold|t|u|b|bob|pw|",
     [](auto *h, auto *s) { return DL_openSessionWithJobID2(h, "hold", "t", "u", "b", nullptr, s, nullptr); }},
    {"DL_openSessionWithJobID2 hold|t|u|NULL||bob|pw|",
     [](auto *h, auto *s) { return DL_openSessionWithJobID2(h, "hold", "t", "u", nullptr, "", s, nullptr); }},
    {"DL_openSessionWithInitialAction 1|hold|t|u|bob|pw|",
     [](auto *h, auto *s) { return DL_openSessionWithInitialAction(h, rip_hold, "hold", "t", "u", s, nullptr); }},
    {"DL_openSessionWithJobIDAndInitialAction 1|hold|t|u|c|bob|pw|noon|",
     [](auto *h, auto *s) {
         // The request carries "noon" behind the login, although the function takes it before the
         // record.
         return DL_openSessionWithJobIDAndInitialAction(h, rip_hold, "hold", "t", "u", "c", "noon", s, nullptr);
     }},
};

// Spells a logged request like Open::sends. The log holds the arguments in reverse, behind one
// leading value that must be dropped before the rest is turned round: pw, bob, u, t, hold becomes
// hold|t|u|bob|pw|.
std::string told(const Received &open)
{
    std::string text = open.name + " ";
    // A null string is written as NULL and an empty one as nothing, so the fourth row's NULL||
    // shows one of each.
    for (const Value &argument : open.arguments | std::views::drop(1) | std::views::reverse)
        text +=
            (argument.kind == Value::Kind::int32 ? std::to_string(argument.number) : text_of(argument).value_or("NULL")) + "|";
    return text;
}

TEST_F(PrintSessions, OpenWithTheConnectionsLoginAndThenAskForTheVersion)
{
    server.set_users({{"bob", "pw"}});
    const Connection bob(server, {.username = "bob", .password = "pw"});
    for (const Open &open : opens) {
        SCOPED_TRACE(open.sends);
        server.forget();
        TessarySessionHandle session{};
        // The log was cleared just before, so the check for exactly two requests below also proves
        // that an open without a handle sends nothing.
        EXPECT_EQ(open.make(nullptr, &session), TESSARY_RESULT_INVALID_HANDLE);
        ASSERT_EQ(open.make(bob, &session), TESSARY_RESULT_OK);
        const std::string call = open.sends.substr(0, open.sends.find(' '));
        ASSERT_THAT(requests_to(server), ElementsAre(call.substr(3), "query_api_version"));
        EXPECT_EQ(told(server.log(call).at(0)), open.sends);
        EXPECT_EQ(DL_closeSession(&session, nullptr), TESSARY_RESULT_OK);
    }
    // Jobs without an ID of their own share one count over all rows: the first, fourth and fifth
    // become job.1, job.2 and job.3. The two opened with rip_hold end in the other status.
    EXPECT_THAT(server.jobs.ids({{"status", "done spooling"}}), ElementsAre("job.1", "a", "b", "job.2"));
    EXPECT_THAT(server.jobs.ids({{"status", "done ripping"}}), ElementsAre("job.3", "c"));
    // This handle doesn't carry bob's login, so the server refuses it now that it has users.
    EXPECT_EQ(opens[0].make(handle, nullptr), TESSARY_RESULT_ACCESS_DENIED);
}

TEST_F(PrintSessions, EvenARefusedOpenLearnsWhetherTheServerTakesPushes)
{
    // Pushes need 1.5 or later, compared number by number: 1.20 qualifies because 20 exceeds 5,
    // and 2.0 because its major number decides. Expected values alternate, so a flag left over
    // from the previous round would fail.
    const std::tuple<int, int, bool> versions[] = {{1, 5, true}, {1, 4, false}, {2, 0, true}, {0, 9, false}, {1, 20, true}};
    for (const auto &[major, minor, expected] : versions) {
        report_version(server, major, minor);
        EXPECT_EQ(DL_openSession(handle, "nowhere", "t", "u", nullptr, nullptr), TESSARY_RESULT_LP_NOT_FOUND);
        EXPECT_EQ(pushes(handle), expected) << major << "." << minor;
    }
    // The last round left the flag set, so this also shows that a server without the version
    // request clears it, while the open itself succeeds.
    server.bend("DL_query_api_version", {.not_offered = true});
    EXPECT_EQ(DL_openSession(handle, "hold", "t", "u", nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(pushes(handle));
}

// The server does its work before the connection is cut, so a repeated open would leave two jobs.
TEST(PrintSessionsCut, NeverMakeASecondJob)
{
    const auto cut = [](const Open &open) {
        sweep({Fault::cut_after_work}, {.automatic = true}, [&](Round &round) {
            TessarySessionHandle session{};
            const TessaryResult result = round.disturb([&] { return open.make(round.handle, &session); });
            // A cut in the open itself is reported, since its reply is lost and it can't be
            // repeated. A cut in the version query that follows leaves the open successful.
            EXPECT_EQ(result, round.failed.starts_with("DL_open") ? TESSARY_RESULT_CONNECTION_FAILED : TESSARY_RESULT_OK);
            EXPECT_EQ(round.server.jobs.ids().size(), 1u);
        });
    };
    std::vector<std::future<void>> side_by_side; // each waits for a reconnection
    for (const Open &open : opens) side_by_side.push_back(std::async(std::launch::async, cut, open));
    for (auto &one : side_by_side) one.get();
}

// Both calls get a ticket, because a blocking call would leave nothing to cancel while the server
// is away.
TEST(PrintSessionsCut, ACancelEndsAnOpenAndASubscriptionWhoseServerHasGone)
{
    sweep({Fault::gone}, {.automatic = true}, [](Round &round) {
        TessarySessionHandle session{};
        round.run([&](TessaryNBTicket *ticket) { return DL_openSession(round.handle, "hold", "t", "u", &session, ticket); });
    });
    sweep({Fault::gone}, {.automatic = true}, [](Round &round) {
        const auto ignore = [](TessaryBackchannelEvent *, void *) {};
        round.run(
            [&](TessaryNBTicket *ticket) { return DL_readBackchannelEvents(round.handle, nullptr, ignore, nullptr, ticket); },
            Round::listens);
    });
}

TEST(PrintSessionsCut, NeitherAddTwiceNorSkipResults)
{
    sweep({Fault::cut_after_work}, {.automatic = true}, [](Round &round) {
        // The open happens before disturb(), so the fault strikes one of the calls below and not
        // the open.
        PrintJob job(round, Way::pushed);
        round.server.files.write("/a", "a");
        char text[8];
        int32 length = sizeof text;
        // Success is zero, so the chain stops at the first call that fails, and whole means that
        // all six succeeded.
        const bool whole = round.disturb([&] {
            return !DL_writeRemoteFile(job, "/a", nullptr) && !DL_newSubFile(job, nullptr) &&
                   !trpc_physical_DL_writeLocalFile(round.handle, job.session.session_id, "/a", nullptr) &&
                   !DL_appendShowpageForEPS(job, nullptr) && !DL_readResult(job, text, &length, 0, nullptr) &&
                   !DL_readResultBuffer(job, text, &length, nullptr, nullptr);
        });
        EXPECT_EQ(whole, round.failed.empty());
        if (whole) {
            // The file's single byte is added once by DL_writeRemoteFile and once by the direct
            // call; a repeat would make it "aaa".
            EXPECT_EQ(job.data(), "aa");
        } else {
            EXPECT_EQ(round.server.log(round.failed).size(), 1u);
        }
    });
}

// Reads one byte past buf_len, so an event with a buffer must end in a null that its length leaves
// out: 21 for "the last sheet is out", with 22 bytes copied.
std::string told_of(TessaryBackchannelEvent &event)
{
    return event.JobID + ":"s + std::to_string(event.buf_len) + ":" +
           (event.buf ? std::string(event.buf, static_cast<std::size_t>(event.buf_len) + 1) : "NULL");
}

// Subscribes and waits for the first answer, so that a message sent by a test can't come before
// the subscription. Events of job.1 arrive although the call names another job.
struct Backchannel : ServerTest {
    Backchannel()
    {
        EXPECT_EQ(DL_readBackchannelEvents(handle, "another job", messages.take, &messages, ticket), TESSARY_RESULT_OK);
        while (count() < 1) std::this_thread::yield();
    }
    int32 count()
    {
        int32 now = 0;
        NB_checkTicket(ticket, nullptr, &now, nullptr);
        return now;
    }

    // Declared before the ticket, and so destroyed after it: the subscription is handed a pointer
    // to this collector.
    Collector<TessaryBackchannelEvent, std::string> messages{[this](auto &event) {
        EXPECT_EQ(event.server_handle, handle);
        return told_of(event);
    }};
    Ticket ticket;
};

TEST_F(Backchannel, AndResultsTellOfAPrintedJob)
{
    TessarySessionHandle session{};
    ASSERT_EQ(DL_openSession(handle, "direct", "Menu", "ann", &session, nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(DL_writeBuffer(&session, "soup", 4, nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(DL_endData(&session, nullptr), TESSARY_RESULT_OK);
    std::string results;
    // The length goes in as the room in text and comes out as the bytes received, so it is set
    // again each time. The 31 bytes of the result need at least five rounds of seven.
    for (int32 ended = 0; !ended;) {
        char text[7];
        int32 length = sizeof text;
        ASSERT_EQ(DL_readResultBuffer(&session, text, &length, &ended, nullptr), TESSARY_RESULT_OK);
        results.append(text, static_cast<std::size_t>(length));
    }
    EXPECT_EQ(results, "4 bytes printed without errors\n");
    EXPECT_EQ(DL_closeSession(&session, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.jobs.value("job.1", "status"), "done printing");
    EXPECT_THAT(messages.wait_for(1), ElementsAre("job.1:21:the last sheet is out\0"s));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(left_behind(), "");
}

// The session is made up by hand, as the bent server answers without looking for it. The first
// answer lacks the flag and is accepted; the second has the flag but neither length nor bytes.
TEST_F(Backchannel, AResultNeedsItsBytesButNotItsFlag)
{
    TessarySessionHandle session{.session_id = 1, .server_handle = handle};
    char text[7];
    int32 length = sizeof text;
    int32 ended = 0;
    server.bend("DL_readResultBuffer", {.answer = Answer::with({Value::of(0), Value(), Value::of(2), Value::bytes("ok"s)})});
    EXPECT_EQ(DL_readResultBuffer(&session, text, &length, &ended, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 2);
    server.bend("DL_readResultBuffer", {.answer = Answer::with({Value::of(0), Value::of(1), Value(), Value()})});
    EXPECT_EQ(DL_readResultBuffer(&session, text, &length, &ended, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
}

// An ID ends at the first null and the rest is the message, nulls included: a\0xy\0z gives ID a
// and four bytes. Without a null, the whole payload is the ID. An empty payload, a missing one and
// an ID of 64 characters are dropped, leaving four events of seven.
TEST_F(Backchannel, DeliversEveryByteAndNoPartOfAnID)
{
    const std::string longest(63, 'j');
    server.push(Printing::backchannel, 0, 0, 0);
    for (const std::string &payload : {""s, longest + "j\0x"s, "a\0xy\0z"s, "b\0"s, "no end"s, longest + "\0x"s})
        server.push(Printing::backchannel, 0, 0, 0, &payload);
    EXPECT_THAT(messages.wait_for(4), ElementsAre("a:4:xy\0z\0"s, "b:0:NULL", "no end:0:NULL", longest + ":1:x\0"s));
    // Messages, delivered or dropped, don't add to the ticket's count, which stays at the
    // subscription's first answer.
    EXPECT_EQ(count(), 1);
}

TEST_F(Backchannel, NeedsAServerACallbackAndATicket)
{
    Ticket other;
    EXPECT_EQ(DL_readBackchannelEvents(handle, nullptr, messages.take, &messages, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(DL_readBackchannelEvents(handle, nullptr, nullptr, nullptr, other), TESSARY_RESULT_BAD_PARAM);
    // The refused calls above didn't take the ticket, so it can be used here. Unlike them, a
    // missing server is reported through the ticket, not by the return value.
    ASSERT_EQ(DL_readBackchannelEvents(nullptr, nullptr, messages.take, &messages, other), TESSARY_RESULT_OK);
    EXPECT_EQ(other.result(), TESSARY_RESULT_INVALID_HANDLE);
}

} // namespace
