// Connecting to a server and leaving it again.
#include <atomic>
#include <cstdlib>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <zorp10/discov.h>
#include <zorp10/feat.h>

#include "connecting.h"
#include "layers.h"
#include "own_address.h"
#include "ticket.h"
#include "traces.h"
#include "whole_server.h"

using namespace printserver;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

namespace {

TessaryResult end_of(TessaryNBTicket &ticket)
{
    // Starts as pending, so that a wait that sets no result doesn't pass for success. The caller's
    // ticket is destroyed below and is then finished.
    TessaryResult result = TESSARY_RESULT_PENDING;
    NB_blockAndCheck(&ticket, &result);
    NB_destroy(&ticket);
    return result;
}

class Connections : public testing::Test {
protected:
    Connections()
    {
        unsetenv("_"); // would name the application
        server.set_users({{"ann", "secret"}});
    }
    ~Connections() override
    {
        // Covers tests that an ASSERT ends early. A test that disconnects by itself must set
        // handle to null, hence the std::exchange in many of them.
        if (handle) INIT_disconnect(handle, nullptr);
    }

    Connect usual() const { return {.port = server.port()}; }
    TessaryResult connect(Connect settings)
    {
        // A negative port stands for the fixture's own server. A test of another server passes
        // that server's port.
        if (settings.port < 0) settings.port = server.port();
        return settings(&handle);
    }
    // Connects and leaves at once.
    TessaryResult try_to_connect(const Connect &settings)
    {
        const TessaryResult result = connect(settings);
        // Holds for every outcome: a handle comes with success and with nothing else.
        EXPECT_EQ(result == TESSARY_RESULT_OK, handle != nullptr);
        if (handle) {
            EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
            handle = nullptr;
        }
        return result;
    }
    bool nobody_is_left() const
    {
        // The server may notice a closed connection later than the client, so this asks up to 500
        // times, 10 ms apart, which is about 5 seconds.
        for (int i = 0; i < 500 && server.connections() > 0; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return server.connections() == 0;
    }
    // Gives the names of the logged calls in their order, leaving out the one passed as but.
    std::vector<std::string> names(const std::string &but) const
    {
        std::vector<std::string> names;
        for (const Received &call : server.log())
            if (call.name != but) names.push_back(call.name);
        return names;
    }

    WholeServer server;
    TessaryServerHandle *handle = nullptr;
};

TEST_F(Connections, GiveAHandleThatIsReadyForCalls)
{
    // These texts become flags of the record: yes gives custom_impose 1, and no gives
    // rip_hold_new_job 0.
    server.set_features({{"CustomImpose", "yes", ""}, {"rip and hold generates new job", "no", ""}});
    ASSERT_EQ(connect({.username = "ann", .password = "secret", .application_key = "key", .timeout = 7}), TESSARY_RESULT_OK);
    EXPECT_STREQ(handle->hostname, "127.0.0.1");
    EXPECT_STREQ(handle->username, "ann");
    EXPECT_EQ(handle->timeout_seconds, 7); // whatever the login had
    EXPECT_EQ(handle->trpc_version, 20);
    EXPECT_EQ(handle->encrypted, 0);
    const tshx *const record = tessary_get_tshx(handle);
    ASSERT_TRUE(record);
    EXPECT_STREQ(record->protocol, "trpc");
    EXPECT_EQ(record->port, server.port());
    EXPECT_STREQ(record->application_name, "press");
    EXPECT_STREQ(record->application_key, "key");
    EXPECT_EQ(record->custom_impose, 1);
    EXPECT_EQ(record->rip_hold_new_job, 0);
    // The features above don't list FEAT_VKT_ARCHIVE_BUG_FIXED, so the detour is on.
    EXPECT_EQ(record->archive_workaround, 1);
    // ElementsAre holds the order too: first the login, then the four last steps. The request for
    // the features is left out of the comparison.
    EXPECT_THAT(names("FEAT_getFeatureList"),
                ElementsAre("AUTH_verifyPassword", "query_ostrel_codebase", "trpc_set_application_name",
                            "trpc_set_application_key", "trpc_get_fingerprints"));
    EXPECT_EQ(server.log("trpc_set_application_key")[0].arguments[0].text, "key");

    EXPECT_EQ(INIT_disconnect(std::exchange(handle, nullptr), nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(nobody_is_left());
}

// Scripts and services may start a program without it. What is opened in its place gets what the process writes there.
TEST_F(Connections, LeaveStandardErrorAloneLikeTracesAndSearches)
{
    // Any of these may be the first thing that a program does with the library, so each has to
    // cope with the closed descriptors by itself.
    const std::function<void()> first_steps[] = {
        [] {
            trpc_tessary_global_set_dumpfile("/dev/null");
            int32 major, minor;
            FEAT_client_api_version(&major, &minor, nullptr);
            trpc_tessary_global_set_dumpfile(nullptr);
        },
        [] { DISCOV_getQuarnList(-1, -1, "127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr); },
        [&] { connect({}); },
    };
    const auto start_without = [&] {
        for (int step = 1; const auto &take : first_steps) {
            // Closed anew for every step, since the step before should have filled all three.
            for (const int place : {0, 1, 2}) close(place);
            take();
            for (const int place : {0, 1, 2}) {
                struct stat status {};
                // Each descriptor must be open again and lead to a character device, as /dev/null
                // is. With a socket or a regular file there, the program's output would end up in
                // it. The exit code is the number of the failing step, from 1 to 3.
                if (fstat(place, &status) != 0 || !S_ISCHR(status.st_mode)) _exit(step);
            }
            ++step;
        }
        _exit(0);
    };
    // The fixture's server runs in this process, and a plain fork copies just the calling thread.
    // In this style the child starts the test program anew and runs this test up to the statement.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(start_without(), testing::ExitedWithCode(0), "");
}

TEST_F(Connections, GetEachArgumentThroughTheVariants)
{
    // Each argument has a value of its own, so two that were swapped on their way through a
    // variant would show.
    const auto expect_settings = [](TessaryServerHandle *connected, int32 utf8) {
        EXPECT_STREQ(connected->username, "ann");
        EXPECT_EQ(connected->trpc_version, 19);
        EXPECT_EQ(connected->timeout_seconds, 7);
        const tshx *const record = tessary_get_tshx(connected);
        EXPECT_STREQ(record->application_name, "press");
        EXPECT_STREQ(record->application_key, "key");
        EXPECT_STREQ(record->protocol, "trpc");
        EXPECT_EQ(record->utf8_requested, utf8);
    };
    const int32 port = server.port();
    for (const auto &[variant, utf8] : {std::pair{&INIT_connect_auto, 0}, {&INIT_connectUTF8_auto, 1}}) {
        ASSERT_EQ(variant("127.0.0.1", "ann", "secret", "press", "key", "trpc", port, 19, 7, 1, false, true, &handle, nullptr),
                  0);
        expect_settings(handle, utf8);
        INIT_disconnect(std::exchange(handle, nullptr), nullptr);
    }

    // Here the caller provides the record. INIT_disconnectFromServer closes its connection and
    // leaves the memory to the caller.
    TessaryServerHandle own{};
    ASSERT_EQ(INIT_connectNonStdWithKey("127.0.0.1", "ann", "secret", "press", "key", "trpc", port, 19, 7, &own, nullptr), 0);
    expect_settings(&own, 0);
    INIT_disconnectFromServer(&own, nullptr);
}

TEST_F(Connections, RefuseWhatNobodyCouldUse)
{
    const Connect usual = this->usual();
    TessaryServerHandle own{};
    char host[] = "127.0.0.1";
    EXPECT_EQ(usual(nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(INIT_connectToServer(host, nullptr, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(INIT_connectToServer(nullptr, nullptr, nullptr, &own, nullptr), TESSARY_RESULT_BAD_PARAM);
    // The missing arguments are noticed before a request is sent.
    EXPECT_TRUE(server.log().empty());

    // The longest name there may be, in octal numbers.
    Connect longest = usual;
    // 246 zeros and the 9 characters after them make 255. In octal 0177 is 127, so the name still
    // leads to this machine. One more zero makes 256 characters, which is too long.
    longest.host = std::string(255 - 9, '0') + "177.0.0.1";
    EXPECT_EQ(try_to_connect(longest), TESSARY_RESULT_OK);
    longest.host.insert(0, "0");
    EXPECT_EQ(try_to_connect(longest), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(Connections, LeaveAConnectedRecordAlone)
{
    TessaryServerHandle own{};
    // Shows that the caller needn't clear a record first: connecting must not take old bytes for
    // an existing connection.
    std::memset(&own, 0x5a, sizeof own); // what was in it doesn't matter
    char host[] = "127.0.0.1", kind[] = "trpc";
    const auto connect = [&] {
        return INIT_connectToNonStandardServer(host, nullptr, nullptr, kind, server.port(), -1, 0, &own, nullptr);
    };
    ASSERT_EQ(connect(), TESSARY_RESULT_OK);
    EXPECT_STREQ(own.username, "guest");
    EXPECT_EQ(own.timeout_seconds, 0);
    // Overwriting the record would lose the first connection, with no way left to close it. The
    // checks below show that it still works.
    EXPECT_EQ(connect(), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_handleIsValid(&own, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_serverIsReady(&own, nullptr), TESSARY_RESULT_OK);

    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);
    // This value marks the record as disconnected. A second disconnect is refused, but the record
    // may be connected again.
    EXPECT_EQ(own.uid, -1027);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    ASSERT_EQ(connect(), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);

    // After a failed connect there is nothing to close.
    server.bend("hello", {.cut = Bend::Cut::before_reply});
    EXPECT_EQ(connect(), TESSARY_RESULT_CONNECTION_FAILED);
    // A failed connect leaves the record in another state than a disconnect does: BAD_PARAM here,
    // INVALID_HANDLE above.
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(Connections, SayWhyTheServerRefuses)
{
    // The server's answer to hello, and what the application gets for it. Both -16 and -28 become
    // CONNECTION_FAILED, so the result doesn't tell these two apart.
    const std::pair<int32, TessaryResult> cases[] = {{-2, TESSARY_RESULT_HOST_NOT_FOUND},
                                                     {-4, TESSARY_RESULT_SYSTEM_ERROR},
                                                     {-16, TESSARY_RESULT_CONNECTION_FAILED},
                                                     {-28, TESSARY_RESULT_CONNECTION_FAILED},
                                                     {-73, TESSARY_RESULT_ACCESS_DENIED}};
    for (const auto &[code, result] : cases) {
        server.bend("hello", {.answer = Answer::only(code)});
        EXPECT_EQ(try_to_connect({.version = 20}), result) << code;
    }
    server.straighten("hello");
    EXPECT_EQ(try_to_connect({.protocol = "rqm"}), TESSARY_RESULT_CONNECTION_FAILED);
    // Upper or lower case makes no difference for trpc. It does for plq4 and for the ending /ssl,
    // as tests below show.
    EXPECT_EQ(try_to_connect({.protocol = "TRPC"}), TESSARY_RESULT_OK);
}

TEST_F(Connections, AgreeOnAVersion)
{
    PrintServer old({.tls_port = -1, .newest_version = 10});
    // The server knows nothing newer than version 10. Without a protocol the default and 21 fail
    // and 10 connects. With trpc the default connects, and so does 20 in the end. For fulltrpc
    // even 10 isn't enough.
    const struct {
        const char *protocol;
        int32 requested;
        TessaryResult result;
    } cases[] = {
        {"trpc", -1, TESSARY_RESULT_OK},
        {nullptr, -1, TESSARY_RESULT_CONNECTION_FAILED},
        {nullptr, 10, TESSARY_RESULT_OK},
        {nullptr, 21, TESSARY_RESULT_CONNECTION_FAILED},
        {"trpc", 20, TESSARY_RESULT_OK}, // refused, and then left to the server
        {"fulltrpc", 10, TESSARY_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[protocol, requested, result] : cases)
        EXPECT_EQ(try_to_connect({.protocol = protocol, .port = old.port(), .version = requested}), result)
            << (protocol ? protocol : "NULL") << ' ' << requested;
    // None of these connections sent the application's name, although the successful ones were
    // complete.
    EXPECT_TRUE(old.log("trpc_set_application_name").empty());

    ASSERT_EQ(connect({.port = old.port()}), TESSARY_RESULT_OK);
    EXPECT_EQ(handle->trpc_version, 10);
    EXPECT_EQ(handle->encrypted, 1);
}

TEST_F(Connections, TryAgainUntilNothingCanChange)
{
    const auto attempts = [this](const Connect &settings) {
        server.forget();
        try_to_connect(settings);
        return server.log("FEAT_getFeatureList").size();
    };
    // The three busy answers are shared: the first connect uses up both its tries on them, and the
    // second meets the third and succeeds on its next try. A wrong password can't get better by
    // waiting, so it is tried once.
    server.bend("FEAT_getFeatureList", {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 3});
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(attempts({.tries = -1}), 2u);
    // At least this much time passes, because of the pause between the two tries.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(256));
    EXPECT_EQ(attempts({.tries = 0}), 2u);
    EXPECT_EQ(attempts({.username = "ann", .password = "wrong", .tries = 0}), 1u);
}

// Taken for an empty list, it would make every RIP wait for a new job that this server may never make.
TEST_F(Connections, AreNotBuiltOnAFeatureListThatNeverCame)
{
    // The first answer has no result, the second has one but no list. Both must fail, whereas the
    // empty list that is set below is a real answer and connects.
    for (const Answer &answer : {Answer::only(0), Answer::result(TESSARY_RESULT_OK)}) {
        server.bend("FEAT_getFeatureList", {.answer = answer, .times = 1});
        EXPECT_EQ(try_to_connect({}), TESSARY_RESULT_CONNECTION_FAILED);
    }
    server.set_features({});
    EXPECT_EQ(try_to_connect({}), TESSARY_RESULT_OK);
}

// What the full kinds ask for.
class FullConnections : public Connections {
protected:
    // The print probe has a login of its own. Only a server that accepts it makes a job.
    FullConnections() { server.set_users({{"guest", ""}, {"mossgale", "mossgale"}}); }
    // Names device 0, by which the full kinds tell a server from a device.
    void show_device(const char *name, const char *pretty_name) { server.devices.set(0, {name, pretty_name}); }
};

TEST_F(FullConnections, ProbeAnewForEveryReconnectionAndLeaveNothingBehind)
{
    const Connect settings{.protocol = "fulltrpc", .port = server.port(), .tries = 0, .auto_reconnect = 1};
    // The ticket stays in use after the first connect; the test waits on it for the reconnection
    // as well.
    Ticket keeper;
    ASSERT_EQ(settings(&handle, keeper), TESSARY_RESULT_OK);
    for (const bool again : {false, true}) {
        // The second turn cuts the connection, and auto_reconnect has to build it again, probes
        // included.
        if (again) server.cut_connections();
        ASSERT_EQ(NB_waitForProgress(keeper, 0, 1), TESSARY_RESULT_OK);
        EXPECT_THAT(names(""), IsSupersetOf({"JOBM_closeSession", "ACCT_closeSession", "FONT_closeSession", "DL_cancel",
                                             "SERVER_getInfo", "DEV_getInfo"}));
        // The probes open sessions and make a job. None of these may be left once the connection
        // is ready.
        EXPECT_THAT(server.sessions().open_ones(), IsEmpty());
        EXPECT_THAT(server.jobs.ids(), IsEmpty());
        // Without this, the second turn would find the calls of the first and pass without a new
        // probe.
        server.forget();
    }
}

TEST_F(FullConnections, NeedEveryServiceButNotItsConsent)
{
    // A service that the server doesn't offer makes the connect fail, while one that denies access
    // counts as present. Each bend holds for one call, so the next attempt meets an unchanged
    // server.
    const Bend missing{.not_offered = true, .times = 1};
    const Bend refusal{.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED), .times = 1};
    for (const char *call : {"JOBM_openSession", "ACCT_openSession", "FONT_openSession", "DL_openSession"}) {
        server.bend(call, missing);
        EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_CONNECTION_FAILED) << call;
        server.bend(call, refusal);
        EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_OK) << call;
    }
    // For these three calls a refusal does count, unlike for the sessions above.
    for (const char *call : {"SERVER_getInfo", "DEV_getInfo", "FEAT_getFeatureList"}) {
        server.bend(call, refusal);
        EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_CONNECTION_FAILED) << call;
    }
    server.bend("are_all_services_ready", {.answer = Answer::only(-7245), .times = 1});
    EXPECT_EQ(try_to_connect({.protocol = "fulltrpcorrqm"}), TESSARY_RESULT_CONNECTION_FAILED);
    // The failed attempts must have closed their connections too.
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(FullConnections, NeedNoInformationOfTheServerOrItsDevice)
{
    // The reply has no information but no refusal either, and that is enough. The test before this
    // one shows that a refusal is not.
    for (const char *call : {"SERVER_getInfo", "DEV_getInfo"}) server.bend(call, {.answer = Answer::only(0)});
    EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_OK);
}

// Any number that it cancelled would be another client's job.
TEST_F(FullConnections, CancelNoProbeThatBroughtNoSession)
{
    // The reply brings no session, and so no number to cancel. The connection is made all the
    // same.
    server.bend("DL_openSession", {.answer = Answer::only(0)});
    EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_OK);
    EXPECT_TRUE(server.log("DL_cancel").empty());
}

// What this is about shows under the address sanitizer.
TEST_F(FullConnections, ReleaseWhatAFailedProbeBrought)
{
    // The result says failure, yet lists or a device record come with it. The client has to
    // release them although it gives up.
    const Value failure = Value::of(-11), number = Value::of(0), text = Value::of("text"), texts = Value::array({text});
    const Value device =
        Value::record({number, Value::of(std::int64_t{0}), text, text, number, Value::array({}), number, number});
    // In the last case the reply comes through and the connection is cut right after it.
    const std::pair<const char *, Bend> probes[] = {
        {"FEAT_getFeatureList", {.answer = Answer::with({failure, Value::of(1), texts, texts})}},
        {"DEV_getInfo", {.answer = Answer::with({failure, device})}},
        {"DEV_getInfo", {.cut = Bend::Cut::after_reply}},
    };
    for (const auto &[call, bend] : probes) {
        server.bend(call, bend);
        EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_CONNECTION_FAILED) << call;
        // These bends have no limit on their number, so each is taken back before the next case.
        server.straighten(call);
    }
}

TEST_F(FullConnections, TellServersAndDevicesApart)
{
    // fulltrpc turns the device name clci7 away, while trpc connects regardless. The same letters
    // further into a name, as in xclci, do no harm.
    show_device("clci7", "2000");
    EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(try_to_connect({.protocol = "trpc"}), TESSARY_RESULT_OK);
    show_device("xclci", "2000");
    EXPECT_EQ(try_to_connect({.protocol = "fulltrpc"}), TESSARY_RESULT_OK);

    // The case of the letters makes two kinds of this name. PLQ4 connects as it is, while plq4
    // connects once the server lists VUSK_CODEBASE.
    EXPECT_EQ(try_to_connect({.protocol = "plq4"}), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(try_to_connect({.protocol = "PLQ4"}), TESSARY_RESULT_OK);
    server.set_features({{"VUSK_CODEBASE", "yes", ""}});
    EXPECT_EQ(try_to_connect({.protocol = "plq4"}), TESSARY_RESULT_OK);
}

TEST_F(Connections, LogIn)
{
    // username is what the application gives, known_as what the server must receive. SALES is a
    // known domain and becomes sales.example. In the other names with a slash the first slash is
    // doubled, and a name without one stays as it is.
    const struct {
        const char *username;
        const char *known_as;
    } names[] = {{"SALES/:bob", "sales.example/:bob"},
                 {"press/room/:bob", "press//room/:bob"}, // a domain that the directory doesn't know
                 {"/:ann", "//:ann"},
                 {"ann/:", "ann//:"},
                 {"ann", "ann"}};
    for (const auto &[username, known_as] : names) {
        // This is the server's only user, so the login succeeds only if the name arrives in this
        // form.
        server.set_users({{known_as, "secret"}});
        EXPECT_EQ(try_to_connect({.username = username, .password = "secret"}), TESSARY_RESULT_OK) << username;
    }

    // None of these answers may let the user in. A server that doesn't offer the call gives BUSY,
    // and a LOCKOUT comes through as it is.
    const struct {
        Bend bend;
        TessaryResult result;
    } answers[] = {{{.not_offered = true}, TESSARY_RESULT_BUSY},
                   {{.answer = Answer::with({Value::of(7733)})}, TESSARY_RESULT_AUTH_NOT_AVAILABLE},
                   {{.answer = Answer::only(0)}, TESSARY_RESULT_PROTOCOL_ERROR}, // no result is no consent
                   {{.answer = Answer::result(TESSARY_RESULT_LOCKOUT)}, TESSARY_RESULT_LOCKOUT}};
    for (const auto &[bend, result] : answers) {
        server.bend("AUTH_verifyPassword", bend);
        EXPECT_EQ(try_to_connect({.username = "ann", .password = "secret"}), result);
    }
    // Clears the log, so that the check below speaks for the next two connections alone.
    server.forget();
    EXPECT_EQ(try_to_connect({.username = "", .password = "secret"}), TESSARY_RESULT_OK);
    EXPECT_EQ(try_to_connect({}), TESSARY_RESULT_OK);
    EXPECT_TRUE(server.log("AUTH_verifyPassword").empty());
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Connections, LogInWithUtf8WhereTheServerHasIt)
{
    const Connect settings{.username = "ann", .password = "secret", .port = server.port()};
    ASSERT_EQ(settings(&handle, nullptr, INIT_connectUTF8), TESSARY_RESULT_OK);
    EXPECT_EQ(tessary_get_tshx(handle)->utf8_connection, 1);
    EXPECT_EQ(tessary_get_tshx(handle)->utf8_requested, 1);
    EXPECT_TRUE(server.log("AUTH_verifyPassword").empty());
    INIT_disconnect(std::exchange(handle, nullptr), nullptr);

    // Where the UTF-8 call isn't offered, the login goes on with AUTH_verifyPassword and doesn't
    // fail.
    server.bend("AUTH_verifyPasswordUTF8", {.not_offered = true});
    EXPECT_EQ(settings(&handle, nullptr, INIT_connectUTF8), TESSARY_RESULT_OK);
    EXPECT_EQ(server.log("AUTH_verifyPassword").size(), 1u);
}

TEST_F(Connections, MakeEveryLastStepAndCloseAfterAFailedOne)
{
    for (const char *call : {"trpc_set_application_name", "trpc_set_application_key"}) {
        server.forget();
        // A failed step doesn't end the set-up at once. The steps after it still run, as the one
        // request for fingerprints shows, and the connect fails all the same.
        server.bend(call, {.answer = Answer::only(-1)});
        EXPECT_EQ(try_to_connect({.application_key = "key"}), TESSARY_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(server.log("trpc_get_fingerprints").size(), 1u);
        server.straighten(call);
    }
    // Here the server doesn't answer at all, so the attempt ends when the caller's one second is
    // over.
    server.bend("query_ostrel_codebase", {.silent = true, .times = 1});
    EXPECT_EQ(try_to_connect({.timeout = 1}), TESSARY_RESULT_TIMEOUT);
    // The fingerprints are optional: a reply without them still gives a connection.
    server.bend("trpc_get_fingerprints", {.answer = Answer::only(0)});
    EXPECT_EQ(try_to_connect({}), TESSARY_RESULT_OK);
    EXPECT_TRUE(nobody_is_left());
}

TEST_F(Connections, LearnWhatTheServerCanDo)
{
    // An ostrel of 0 sets ostrel_codebase and turns rip_hold_new_job off, though the server lists
    // that feature with yes. A forced "1" turns the archive detour on, though the server lists the
    // fault as fixed.
    const struct {
        const char *forced; // the detour around the archive fault, by the environment
        int32 ostrel;
        int32 archive_workaround;
        int32 rip_hold_new_job;
    } cases[] = {{nullptr, -1, 0, 1}, {"", 0, 0, 0}, {"1", -1, 1, 1}};
    server.set_features({{"FEAT_VKT_ARCHIVE_BUG_FIXED", "", ""}, {"rip and hold generates new job", "yes", ""}});
    // No application name is given below, so this path is taken for it.
    setenv("_", "/opt/press", 1);
    for (const auto &[forced, ostrel, archive_workaround, rip_hold_new_job] : cases) {
        // A null leaves the environment as it is, so such a row has to stand before the rows that
        // set the variable.
        if (forced) setenv("TESSAMRY_ARCHIVE_WORKAROUND_FORCE", forced, 1);
        server.bend("query_ostrel_codebase", {.answer = Answer::only(ostrel)});
        ASSERT_EQ(connect({.application_name = nullptr}), TESSARY_RESULT_OK);
        const tshx *const record = tessary_get_tshx(handle);
        EXPECT_EQ(record->archive_workaround, archive_workaround);
        EXPECT_EQ(record->ostrel_codebase, ostrel == 0);
        EXPECT_EQ(record->rip_hold_new_job, rip_hold_new_job);
        EXPECT_STREQ(record->application_name, "/opt/press");
        INIT_disconnect(std::exchange(handle, nullptr), nullptr);
    }
    unsetenv("TESSAMRY_ARCHIVE_WORKAROUND_FORCE");

    // A server without this call can still be used, with the detour on for lack of word that the
    // fault is fixed. This differs from a call that is offered but brings no list, which fails the
    // connect.
    server.bend("FEAT_getFeatureList", {.not_offered = true});
    ASSERT_EQ(connect({}), TESSARY_RESULT_OK);
    EXPECT_EQ(tessary_get_tshx(handle)->archive_workaround, 1);
}

TEST_F(Connections, CloseOnlyWhatNobodyUses)
{
    ASSERT_EQ(connect({}), TESSARY_RESULT_OK);
    server.bend("FEAT_getFeatureValue", {.hold = true});
    TessaryNBTicket ticket{};
    char key[] = "Duplex";
    char *value = nullptr;
    ASSERT_EQ(FEAT_getFeatureValue(handle, key, &value, &ticket), TESSARY_RESULT_OK);
    // The held call still uses the handle, so the disconnect is refused and changes nothing: the
    // server can still be reached.
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_BUSY);
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_OK);
    server.release("FEAT_getFeatureValue");
    NB_destroy(&ticket);

    // This closes the connection but doesn't release the handle. It can still be asked about, and
    // INIT_disconnect has yet to free it.
    EXPECT_EQ(INIT_forceDisconnect(handle), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    ASSERT_EQ(INIT_disconnect(std::exchange(handle, nullptr), &ticket), TESSARY_RESULT_OK);
    TessaryResult result = TESSARY_RESULT_PENDING;
    NB_blockAndCheck(&ticket, &result);
    EXPECT_EQ(result, TESSARY_RESULT_OK);
    // The handle is gone by now, so the ticket must not point at it any longer.
    EXPECT_EQ(ticket.server_handle, nullptr);
    NB_destroy(&ticket);

    EXPECT_EQ(INIT_disconnect(nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_forceDisconnect(nullptr), TESSARY_RESULT_INVALID_HANDLE);
}

TEST_F(Connections, AreClosedAfterARefusedLoginWhateverRunsOnThem)
{
    // With both requests held, the connect stays at its login while an ordinary call gets under
    // way on the same record.
    for (const char *call : {"AUTH_verifyPassword", "FEAT_getFeatureValue"}) server.bend(call, {.hold = true});
    TessaryServerHandle own{};
    TessaryNBTicket connect{}, call{};
    ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", "ann", "wrong", "trpc", server.port(), -1, 7, &own, &connect), 0);
    ASSERT_TRUE(server.wait_for("AUTH_verifyPassword"));
    int32 seconds = 0;
    // The record answers before the connect has ended, which is how another call can get onto it.
    EXPECT_EQ(INIT_getTimeout(&own, &seconds, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(seconds, 7); // the login's own limit is nobody else's
    char *value = nullptr;
    ASSERT_EQ(FEAT_getFeatureValue(&own, "Duplex", &value, &call), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureValue"));

    // The login has to fail while the other call is still waiting. The connection is then closed
    // under that call, which ends in CONNECTION_FAILED even though its answer is released
    // afterwards.
    server.release("AUTH_verifyPassword");
    EXPECT_EQ(end_of(connect), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(INIT_serverIsReady(&own, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    server.release("FEAT_getFeatureValue");
    EXPECT_EQ(end_of(call), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(nobody_is_left());
}

// These fill what a disconnect releases.
TEST_F(Connections, AreNotClosedDuringTheirLastSteps)
{
    // This query is one of the steps after the login; holding it stops the connect there.
    server.bend("query_ostrel_codebase", {.hold = true});
    TessaryServerHandle own{};
    TessaryNBTicket connect{};
    ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", server.port(), -1, 7, &own, &connect), 0);
    ASSERT_TRUE(server.wait_for("query_ostrel_codebase"));
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_BUSY);
    server.release("query_ostrel_codebase");
    EXPECT_EQ(end_of(connect), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);
}

TEST_F(Connections, ShowNoHandleThatMayStillBeFreed)
{
    // This is the last request of the set-up, so the connect is as far as it can get without
    // having ended.
    server.bend("trpc_get_fingerprints", {.hold = true});
    const Connect settings = usual();
    TessaryNBTicket connect{};
    ASSERT_EQ(settings(&handle, &connect), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("trpc_get_fingerprints"));
    // The connect may write handle from another thread, hence the atomic read. After end_of has
    // waited for the ticket, a plain read will do.
    EXPECT_EQ(std::atomic_ref(handle).load(), nullptr);
    server.release("trpc_get_fingerprints");
    EXPECT_EQ(end_of(connect), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_handleIsValid(handle, nullptr), TESSARY_RESULT_OK);
}

// As for a call that was let through a moment before.
TEST_F(Connections, FailCallsThatFindTheirCipherGone)
{
    ASSERT_EQ(connect({}), TESSARY_RESULT_OK);
    ASSERT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    // Takes the connection away from the encryption layer while the handle still looks connected.
    // The call has to notice this and fail.
    tessary_trpc_io_disconnect(handle->uid);
    char *value = nullptr;
    EXPECT_EQ(FEAT_getFeatureValue(handle, "Duplex", &value, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
}

TEST_F(Connections, ChooseTheirPort)
{
    // The default ports can be tried only with a server on them: 8021 for plain connections and
    // 18021, which is 10,000 higher, for TLS.
    const auto official = server_at(8021, 18021);
    // Lets the client accept the test server's certificate. The variable holds for the whole
    // process, so it is removed at the end.
    setenv("SSL_CERT_FILE", official->certificate_file().c_str(), 1);
    // With /ssl the connect insists on TLS and fails if only the plain port is open, while /sslopt
    // then goes on to 8021. The ending has to be in lower case; the kind before it needn't be.
    const struct {
        const char *protocol;
        int32 port;
        PrintServer::Ports open;
        int32 connected; // 0: not at all
    } cases[] = {
        {"trpc", -1, PrintServer::Ports::both, 8021},          {"TRPC/ssl", -1, PrintServer::Ports::both, 18021},
        {"trpc/SSL", -1, PrintServer::Ports::both, 0},         {"trpc/ssl", -1, PrintServer::Ports::plain, 0},
        {"trpc/sslopt", -1, PrintServer::Ports::both, 18021},  {"trpc/sslopt", -1, PrintServer::Ports::plain, 8021},
        {"trpc/sslopt", 8021, PrintServer::Ports::both, 8021}, // TLS fails there, and no port lies below
    };
    for (const auto &[protocol, port, open, connected] : cases) {
        SCOPED_TRACE(std::string(protocol) + ' ' + std::to_string(port));
        official->stop();
        official->start(open);
        // Used directly, because the fixture's connect() would replace a port of -1 by that of its
        // own server.
        const Connect settings{.host = official->address(), .protocol = protocol, .port = port};
        EXPECT_EQ(settings(&handle), connected ? TESSARY_RESULT_OK : TESSARY_RESULT_CONNECTION_FAILED);
        if (!handle) continue;
        EXPECT_EQ(tessary_get_tshx(handle)->port, connected);
        EXPECT_EQ(tessary_is_tls(handle), connected == 18021);
        INIT_disconnect(std::exchange(handle, nullptr), nullptr);
    }

    // There the server says when it is up.
    official->bend("status", {.silent = true});
    const Connect impatient{.host = official->address(), .timeout = 1};
    // Waiting for the status counts against the caller's time, so a silent server ends the attempt
    // after one second.
    EXPECT_EQ(impatient(&handle), TESSARY_RESULT_TIMEOUT);
    EXPECT_EQ(handle, nullptr);
    unsetenv("SSL_CERT_FILE");
}

TEST_F(Connections, KeepSecretsOutOfEveryTrace)
{
    Traces traces;
    // The first password is right, the second wrong. Both begin with the same five letters as the
    // key, so one search at the end covers all three.
    for (const char *password : {"secret", "secrecy"})
        try_to_connect({.username = "ann", .password = password, .application_key = "secret key"});
    const std::string text = traces.text();
    // This line comes from the refused login. The user's name may show, the password may not.
    EXPECT_THAT(text, HasSubstr("AUTH_verifyPassword (127.0.0.1,ann,********): returned -2\n"));
    EXPECT_THAT(text, HasSubstr("    application_key = \"********\"\n"));
    EXPECT_THAT(text, Not(HasSubstr("secre")));
}

} // namespace
