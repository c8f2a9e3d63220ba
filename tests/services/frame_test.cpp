// Operations through every layer, down to a print server and back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <latch>
#include <semaphore>
#include <sstream>
#include <thread>

#include "connected.h"
#include "layers.h"

using namespace printserver;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A text list as the library hands it out.
struct Texts {
    char **texts = nullptr;
    int32 count = -7;
    ~Texts() { freeStringList(texts, count); }
    std::vector<std::string> all() const { return {texts, texts + count}; }
};

class Frame : public testing::Test {
protected:
    Frame() { server.set_features({{"Duplex", "yes", ""}, {"Staple", "no", ""}}); }
    ~Frame() override { values.count = names.count; }

    TessaryResult features(TessaryNBTicket *ticket = nullptr)
    {
        return FEAT_getFeatureList(handle, &names.texts, &values.texts, &names.count, ticket);
    }
    void expect_features()
    {
        values.count = names.count;
        ASSERT_EQ(names.count, 2);
        EXPECT_THAT(names.all(), ElementsAre("Duplex", "Staple"));
        EXPECT_THAT(values.all(), ElementsAre("yes", "no"));
    }

    PrintServer server;
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    Texts names, values;
};

std::string file(const std::string &path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST_F(Frame, AnswersACallWithoutATicket)
{
    ASSERT_EQ(features(), TESSARY_RESULT_OK);
    expect_features();
    EXPECT_STREQ(handle->last_call, "FEAT_getFeatureList");

    const auto calls = server.log("FEAT_getFeatureList");
    ASSERT_EQ(calls.size(), 1u);
    EXPECT_EQ(calls[0].major, 2);
    EXPECT_EQ(calls[0].minor, 4);
    EXPECT_EQ(calls[0].version, 20);
}

TEST_F(Frame, AnswersACallOnATicket)
{
    server.bend("FEAT_getFeatureList", {.hold = true});
    TessaryNBTicket ticket{}; // zeroed by hand is as good as NB_zero
    ASSERT_EQ(features(&ticket), TESSARY_RESULT_OK);
    EXPECT_EQ(ticket.server_handle, handle);
    TessaryResult result = TESSARY_RESULT_OK;
    EXPECT_EQ(NB_checkTicket(&ticket, nullptr, nullptr, &result), TESSARY_RESULT_OK);
    EXPECT_EQ(result, TESSARY_RESULT_PENDING);

    // A ticket in use carries no second call, and doesn't forget its first one's handle.
    EXPECT_EQ(FEAT_getFeatureValue(handle, nullptr, nullptr, &ticket), TESSARY_RESULT_CANNOT_REUSE_NBTICKET);
    EXPECT_EQ(ticket.server_handle, handle);

    server.release("FEAT_getFeatureList");
    EXPECT_EQ(NB_blockAndCheck(&ticket, &result), TESSARY_RESULT_OK);
    EXPECT_EQ(result, TESSARY_RESULT_OK);
    EXPECT_EQ(NB_destroy(&ticket), TESSARY_RESULT_OK);
    expect_features();
}

TEST_F(Frame, CancelsACallOnATicket)
{
    server.bend("FEAT_getFeatureList", {.hold = true});
    TessaryNBTicket ticket;
    NB_zero(&ticket);
    ASSERT_EQ(features(&ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("FEAT_getFeatureList"));
    EXPECT_EQ(NB_cancel(&ticket), TESSARY_RESULT_OK);
    TessaryResult result = TESSARY_RESULT_OK;
    NB_blockAndCheck(&ticket, &result);
    EXPECT_EQ(result, TESSARY_RESULT_CANCELED);
    NB_destroy(&ticket);
    EXPECT_EQ(names.texts, nullptr);
    names.count = 0;
}

TEST_F(Frame, CopiesInputsThatTheCallerMayChange)
{
    connection.record().copy_nb_inputs = 1;
    // The call waits behind the frame's lock on nothing: it is held on the server only after the text has been changed.
    server.teach("FEAT_getFeatureValue", [](const Received &call) {
        return Answer::with({Value::of(0), Value::of(call.arguments.at(1).text)});
    });
    for (int i = 0; i < 50; ++i) {
        char key[] = "Duplex";
        char *value = nullptr;
        TessaryNBTicket ticket{};
        ASSERT_EQ(FEAT_getFeatureValue(handle, key, &value, &ticket), TESSARY_RESULT_OK);
        std::strcpy(key, "xxxxxx");
        ASSERT_EQ(NB_destroy(&ticket), TESSARY_RESULT_OK);
        ASSERT_STREQ(value, "Duplex");
        tessary_free(value);
    }
}

TEST_F(Frame, RefusesWhatCannotBeEncodedWithOrWithoutACopy)
{
    TessarySessionHandle session{1, handle};
    char printer[] = "print";
    TessaryAttributes attributes{};
    char *texts[] = {printer};
    attributes.keys = texts;
    attributes.num_attributes = -1;
    for (const int32 copies : {0, 1}) {
        connection.record().copy_nb_inputs = copies;
        EXPECT_EQ(LP_setAttributes(&session, printer, &attributes, nullptr), TESSARY_RESULT_PROTOCOL_ERROR) << copies;
    }
    EXPECT_TRUE(server.log("LP_setAttributes").empty());
}

TEST_F(Frame, RefusesHandlesInTheOrderOfItsChecks)
{
    TessarySessionHandle session{5, handle};
    char *value = nullptr;
    const auto call = [&] { return FEAT_getFeatureValue(handle, nullptr, &value, nullptr); };

    handle->last_call = nullptr;
    handle->self = nullptr;
    EXPECT_EQ(call(), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(ACCT_closeSession(&session, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    handle->self = handle;
    connection.record().copy_nb_inputs = 2;
    EXPECT_EQ(call(), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(handle->last_call, nullptr);
    connection.record().copy_nb_inputs = 0;

    TessaryNBTicket ticket{-1, handle};
    connection.record().fubar = 3333;
    EXPECT_EQ(FEAT_getFeatureValue(handle, nullptr, &value, &ticket), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(ticket.server_handle, nullptr);
    EXPECT_STREQ(handle->last_call, "FEAT_getFeatureValue");
    connection.record().fubar = 0;
    const int32 uid = std::exchange(handle->uid, -1027);
    EXPECT_EQ(call(), TESSARY_RESULT_CONNECTION_FAILED);
    handle->uid = uid;

    EXPECT_EQ(FEAT_getFeatureValue(nullptr, nullptr, &value, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(ACCT_closeSession(nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    session.server_handle = nullptr;
    EXPECT_EQ(ACCT_closeSession(&session, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_TRUE(server.log("FEAT_getFeatureValue").empty());
}

TEST_F(Frame, MakesNothingUpWhenTheReplyIsBroken)
{
    names.count = 5;
    struct Case {
        const char *what;
        Bend bend;
        TessaryResult result;
    };
    const Case cases[] = {
        {"truncated", {.truncate = 3}, TESSARY_RESULT_PROTOCOL_ERROR},
        {"other types", {.answer = Answer::with({Value::of("text")})}, TESSARY_RESULT_PROTOCOL_ERROR},
        {"arrays of different lengths",
         {.answer = Answer::with({Value::of(0), Value::of(1), Value::array({Value::of("a")}), Value::array({})})},
         TESSARY_RESULT_PROTOCOL_ERROR},
        {"garbage", {.raw_reply = zorpcore::Bytes(40, 'x')}, TESSARY_RESULT_PROTOCOL_ERROR},
        {"missing call", {.not_offered = true}, TESSARY_RESULT_FUNCTION_NOT_AVAILABLE},
        {"connection cut", {.cut = Bend::Cut::before_reply}, TESSARY_RESULT_CONNECTION_FAILED},
    };
    for (const Case &broken : cases) {
        SCOPED_TRACE(broken.what);
        names.texts = values.texts = reinterpret_cast<char **>(8);
        server.bend("FEAT_getFeatureList", broken.bend);
        EXPECT_EQ(features(), broken.result);
        EXPECT_EQ(names.count, 5);
        if (broken.result == TESSARY_RESULT_PROTOCOL_ERROR) {
            EXPECT_EQ(names.texts, nullptr);
            EXPECT_EQ(values.texts, nullptr);
        }
    }
    names = {};
    values.texts = nullptr;
    names.count = 0;
}

TEST_F(Frame, KeepsToTheCallersBuffers)
{
    const std::string longest(63, 'j');
    server.teach("JOBM_getJobListWithAttributes", [&](const Received &) {
        const Value attributes = Value::record({Value::of(0), Value::none(), Value::none(), Value::none(), Value::none()});
        const Value id = Value::of(longest);
        return Answer::with(
            {Value::of(0), Value::of(3), Value::array({attributes, attributes, attributes}), Value::array({id, id, id})});
    });
    TessarySessionHandle session{1, handle};
    char ids[3][64] = {"", "", "untouched"};
    char *jobs[] = {ids[0], ids[1], ids[2]};
    TessaryAttributes **attributes = nullptr;
    int32 count = 2;
    ASSERT_EQ(JOBM_getJobListWithAttributes(&session, 0, 2, jobs, &attributes, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(ids[0], longest);
    EXPECT_EQ(ids[1], longest);
    EXPECT_STREQ(ids[2], "untouched");
    for (int i = 0; i < count; ++i) freeTessaryAttributes(attributes[i]);
    tessary_free(attributes);

    count = -1;
    EXPECT_EQ(JOBM_getJobList(&session, 0, 2, jobs, &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_TRUE(server.log("JOBM_getJobList").empty());
}

TEST_F(Frame, BindsANewSessionToItsConnection)
{
    TessarySessionHandle session{-5, nullptr};
    char user[] = "guest", password[] = "secret";
    const auto open = [&] { return trpc_physical_FT_openSession(handle, user, password, &session, nullptr); };

    server.teach("FT_openSession", [](const Received &) { return Answer::with({Value::of(-2), Value::none()}); });
    EXPECT_EQ(open(), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(session.server_handle, handle);
    EXPECT_EQ(session.session_id, -5);

    session.server_handle = nullptr;
    server.bend("FT_openSession", {.cut = Bend::Cut::before_reply});
    EXPECT_EQ(open(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(session.server_handle, nullptr);
}

TEST_F(Frame, WaitsForAConnectionThatIsKeptAlive)
{
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    connection.record().fubar = 3333;
    handle->timeout_seconds = 30;
    std::thread reconnect([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        std::atomic_ref(connection.record().fubar) = 0;
    });
    // The public layer refuses at once; the layers below wait.
    EXPECT_EQ(trpc_retry_trpc_blocking_FEAT_getFeatureList(handle, &names.texts, &values.texts, &names.count, nullptr),
              TESSARY_RESULT_OK);
    reconnect.join();
    expect_features();
}

TEST_F(Frame, WaitsNoLongerThanItsTicket)
{
    TessaryNBTicket reconnecting{}, ticket{};
    connection.record().reconnect_ticket = &reconnecting;
    server.bend("FEAT_getFeatureList", {.cut = Bend::Cut::before_reply});
    ASSERT_EQ(features(&ticket), TESSARY_RESULT_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(200)); // it has failed and pauses
    const auto begin = std::chrono::steady_clock::now();
    NB_cancel(&ticket);
    TessaryResult result = TESSARY_RESULT_OK;
    NB_blockAndCheck(&ticket, &result);
    EXPECT_EQ(result, TESSARY_RESULT_CANCELED);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
    NB_destroy(&ticket);
    names.count = 0;
}

TEST_F(Frame, DoesNotTakeTheOutputsOfAProgressCallbackForItsOwn)
{
    TessaryNBTicket reconnecting{}, ticket{};
    connection.record().reconnect_ticket = &reconnecting;
    handle->timeout_seconds = 60;
    std::latch registered(1); // or the callback would run on this thread
    server.bend_chosen([&, first = true](const Received &) mutable {
        registered.wait();
        return std::exchange(first, false) ? std::optional(Bend{.hold = true, .percent = 40}) : std::nullopt;
    });
    std::function<void()> on_progress = [&] {
        if (names.texts) return;
        EXPECT_EQ(features(), TESSARY_RESULT_OK);
        server.cut_connections();
        connection.replace_connection(server);
    };
    char not_set[] = "nothing to release";
    char *value = not_set;
    EXPECT_EQ(FEAT_getFeatureValue(handle, "Duplex", &value, &ticket), TESSARY_RESULT_OK);
    NB_registerProgressCallback(&ticket, 1, 0, &on_progress,
                                [](char *state) { (*reinterpret_cast<std::function<void()> *>(state))(); });
    registered.count_down();
    NB_destroy(&ticket);
    expect_features();
    ASSERT_STREQ(value, "yes");
    tessary_core_free(value);
}

TEST_F(Frame, SendsACallThatMustNotBeRepeatedOnlyOnce)
{
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    TessarySessionHandle session{1, handle};
    char name[] = "file";
    server.bend("FT_streamFile", {.cut = Bend::Cut::before_reply});
    EXPECT_EQ(trpc_physical_FT_streamFile(&session, name, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.log("FT_streamFile").size(), 1u);
}

int32 served_with_null = 0;
TessaryResult serve_features(char ***names, char ***values, int32 *count, void *more)
{
    *names = *values = nullptr;
    *count = 0;
    served_with_null += !more;
    return TESSARY_RESULT_OK;
}

TEST_F(Frame, CallsAServerInTheSameProcessDirectly)
{
    handle->use_lpc = 1;
    EXPECT_EQ(features(), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
    trpc_lpc_register("trpc_actual_FEAT_getFeatureList", reinterpret_cast<trpc_lpc_function>(serve_features));
    EXPECT_EQ(features(), TESSARY_RESULT_OK);
    EXPECT_EQ(served_with_null, 1);
    EXPECT_EQ(names.count, 0);
    EXPECT_TRUE(server.log("FEAT_getFeatureList").empty());

    TessaryNBTicket ticket{};
    EXPECT_EQ(features(&ticket), TESSARY_RESULT_OK);
    NB_destroy(&ticket);
    EXPECT_EQ(server.log("FEAT_getFeatureList").size(), 1u);
    trpc_lpc_register("trpc_actual_FEAT_getFeatureList", nullptr);
}

TEST_F(Frame, TracesEachLayerUnderOneCallId)
{
    const std::string path = testing::TempDir() + "frame_trace";
    std::remove(path.c_str());
    trpc_tessary_global_set_dumpfile(path.c_str());
    connection.record().dump_file = tessary_core_strdup(path.c_str());
    EXPECT_EQ(features(), TESSARY_RESULT_OK);
    server.bend("FEAT_getFeatureList", {.answer = Answer::only(0)}); // done, with nothing to read
    char **const received = std::exchange(names.texts, reinterpret_cast<char **>(8));
    EXPECT_EQ(features(), TESSARY_RESULT_OK);
    names.texts = received;
    tessary_set_assert_callback(nullptr);
    trpc_tessary_global_set_dumpfile(nullptr);

    const std::string trace = file(path);
    EXPECT_THAT(trace, HasSubstr("FEAT_getFeatureList(  // <-- ENTER outer wrapper (call id 1)\n"));
    EXPECT_THAT(trace, HasSubstr("FEAT_getFeatureList()  // <-- ENTER nonblocking function (call id 1)\n"));
    EXPECT_THAT(trace, HasSubstr("    (*features)[1] = \"Staple\"\n"));
    EXPECT_THAT(trace, HasSubstr("    return_value = 0 (TESSARY_RESULT_OK)\n"));
    EXPECT_THAT(trace, HasSubstr("  /* EXIT parameters already dumped for call id 1 */\n"));
    EXPECT_THAT(trace, HasSubstr("    features = NULL\n"));
    EXPECT_THAT(trace, HasSubstr("  void (*callback)(char*,char*,int)   (IN)\n")); // as declared, blanks included
    std::remove(path.c_str());
}

TEST_F(Frame, LeavesAnAbandonedTicketToItsCaller)
{
    const std::string path = testing::TempDir() + "frame_abandoned_trace";
    std::remove(path.c_str());
    connection.record().dump_file = tessary_core_strdup(path.c_str());
    server.bend("FEAT_getFeatureList", {.hold = true});
    auto ticket = std::make_unique<TessaryNBTicket>();
    ASSERT_EQ(features(ticket.get()), TESSARY_RESULT_OK);
    const int64 id = ticket->ID;
    std::binary_semaphore ended{0};
    NB_registerCallback(ticket.get(), &ended, [](char *state) { reinterpret_cast<std::binary_semaphore *>(state)->release(); });
    EXPECT_EQ(NB_abandon(ticket.get()), TESSARY_RESULT_OK);
    ticket->ID = -5;
    ticket.reset();

    server.release("FEAT_getFeatureList");
    ASSERT_TRUE(ended.try_acquire_for(std::chrono::seconds(10)));
    EXPECT_THAT(file(path), HasSubstr("nbt->ID=" + std::to_string(id) + " "));
    expect_features();
    std::remove(path.c_str());
}

TEST_F(Frame, AnswersFamilyVersions)
{
    int32 major = 0, minor = 0;
    JOBM_client_api_version(&major, &minor, nullptr);
    EXPECT_EQ(major, 3);
    EXPECT_EQ(minor, 85);
    FEAT_query_api_version(handle, &major, &minor, nullptr);
    EXPECT_EQ(major, 2);
    EXPECT_EQ(minor, 4);
    connection.record().fubar = 1;
    major = minor = -1;
    FEAT_query_api_version(handle, &major, &minor, nullptr);
    EXPECT_EQ(major, -1);
    EXPECT_EQ(minor, -1);
}

} // namespace
