// The settings of one connection, and what can be asked about it.
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api/shared/credentials.h"
#include "connected.h"
#include "layers.h"

using namespace printserver;
using testing::HasSubstr;
using testing::Not;

namespace {

struct Text {
    char *text = nullptr;
    ~Text() { tessary_free(text); }
};

class Options : public testing::Test {
protected:
    TessaryResult call()
    {
        Text value;
        return FEAT_getFeatureValue(handle, key, &value.text, nullptr);
    }
    std::string transport()
    {
        Text text;
        EXPECT_EQ(INIT_getConnectionVersion(handle, nullptr, nullptr, &text.text, nullptr, nullptr), TESSARY_RESULT_OK);
        return text.text;
    }

    PrintServer server;
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    tshx &record = connection.record();
    char key[7] = "Duplex";
};

TEST_F(Options, RefuseToWorkWithoutAHandle)
{
    const std::pair<TessaryResult, std::function<TessaryResult()>> cases[] = {
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_getTimeout(nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_setTimeout(nullptr, 1, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_getTimeoutValues(nullptr, nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_GENERAL_FAILURE, [] { return INIT_setIdleTimeout(nullptr, 1, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_useDedicatedThread(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_encrypt(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_useLPC(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_usePipe(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_copyNBInputBuffers(nullptr, 1); }},
        {TESSARY_RESULT_INVALID_HANDLE,
         [] { return INIT_getConnectionVersion(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_getConnectedAddress(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_reviseConnection(nullptr, nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_setClientVersion(nullptr, nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_forceUnsafeArchiveBehaviour(nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return trpc_blocking_INIT_enableDumpFile(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return trpc_blocking_INIT_disableDumpFile(nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_handleIsValid(nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_serverIsReady(nullptr, nullptr); }},
        {TESSARY_RESULT_BAD_PARAM, [] { return INIT_waitForServerReady(nullptr, nullptr, nullptr); }},
        {TESSARY_RESULT_INVALID_HANDLE, [] { return INIT_monitorServer(nullptr, 1, 1, nullptr); }},
        {TESSARY_RESULT_GENERAL_FAILURE, [] { return INIT_waitForEventChannelInit(nullptr, nullptr); }},
    };
    for (const auto &[result, operation] : cases) EXPECT_EQ(operation(), result) << "case " << &result - &cases[0].first;
}

TEST_F(Options, KeepTimeLimits)
{
    int32 total = 0, idle = 0;
    EXPECT_EQ(INIT_getTimeoutValues(handle, &total, &idle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(std::pair(total, idle), std::pair(10, 8));
    EXPECT_EQ(INIT_setTimeout(handle, 77, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_setIdleTimeout(handle, 30, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_getTimeoutValues(handle, nullptr, &idle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_getTimeout(handle, &total, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(std::pair(total, idle), std::pair(77, 30));
}

TEST_F(Options, EncryptOnlyWhenTheServerAgrees)
{
    boolean encrypted = 1;
    const auto is_encrypted = [&] {
        EXPECT_EQ(INIT_getConnectionVersion(handle, nullptr, nullptr, nullptr, &encrypted, nullptr), TESSARY_RESULT_OK);
        call();
        EXPECT_EQ(server.log("FEAT_getFeatureValue").back().sealed, encrypted != 0);
        return encrypted != 0;
    };
    server.bend("trpc_encrypt", {.not_offered = true, .times = 1});
    EXPECT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_FALSE(is_encrypted());
    EXPECT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(is_encrypted());
    server.bend("trpc_unencrypt", {.answer = Answer::only(-2), .times = 1});
    EXPECT_LT(INIT_unencrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(is_encrypted());
    EXPECT_EQ(INIT_unencrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(is_encrypted());
}

TEST_F(Options, GetADedicatedThreadWhenTheServerHasOne)
{
    const std::pair<int32, TessaryResult> refusals[] = {
        {-7249, TESSARY_RESULT_BUSY}, {0, TESSARY_RESULT_FUNCTION_NOT_AVAILABLE}, {-90, TESSARY_RESULT_FUNCTION_NOT_AVAILABLE}};
    for (const auto &[answer, result] : refusals) {
        server.bend("trpc_dedicated_thread", {.answer = Answer::only(answer)});
        EXPECT_EQ(INIT_useDedicatedThread(handle, nullptr), result);
        EXPECT_FALSE(handle->dedicated_thread);
    }
    server.straighten("trpc_dedicated_thread");
    EXPECT_EQ(INIT_useDedicatedThread(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(handle->dedicated_thread);
}

TEST_F(Options, ServeCallsInThisProcessWhenTheServerIsHere)
{
    EXPECT_EQ(INIT_useLPC(handle, nullptr), TESSARY_RESULT_ACTION_NOT_SUPPORTED);
    static const char *answer = nullptr;
    const auto served = +[] { return const_cast<char *>(answer); };
    trpc_lpc_register("trpc_server_lpc_test", reinterpret_cast<trpc_lpc_function>(served));
    for (const char *other : {static_cast<const char *>(nullptr), "yes"}) {
        answer = other;
        EXPECT_EQ(INIT_useLPC(handle, nullptr), TESSARY_RESULT_ACTION_NOT_SUPPORTED);
        EXPECT_EQ(transport(), "socket");
    }
    answer = TRPC_SERVER_LPC_ANSWER;
    EXPECT_EQ(INIT_useLPC(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(transport(), "lpc");
    EXPECT_EQ(INIT_useLPC(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(transport(), "socket");
    trpc_lpc_register("trpc_server_lpc_test", nullptr);
}

TEST_F(Options, TakeAnyTrueValueForCopying)
{
    EXPECT_EQ(INIT_copyNBInputBuffers(handle, 2), TESSARY_RESULT_OK);
    EXPECT_EQ(record.copy_nb_inputs, 1);
    EXPECT_EQ(call(), TESSARY_RESULT_KEY_NOT_FOUND); // the server's answer
    EXPECT_EQ(INIT_copyNBInputBuffers(handle, 0), TESSARY_RESULT_OK);
    EXPECT_EQ(record.copy_nb_inputs, 0);
}

TEST_F(Options, TellWhereTheServerIs)
{
    Text address;
    EXPECT_EQ(INIT_getConnectedAddress(handle, &address.text), TESSARY_RESULT_OK);
    EXPECT_STREQ(address.text, "127.0.0.1");
}

TEST_F(Options, ReviseTheUserWhenTheServerLetsThemIn)
{
    server.set_users({{"ann", "secret"}, {"ben", "hidden"}});
    char ann[] = "ann", secret[] = "secret", ben[] = "ben", hidden[] = "hidden";
    EXPECT_EQ(INIT_reviseConnection(handle, ann, secret, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(INIT_reviseConnection(handle, ben, secret, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    server.bend("AUTH_verifyPassword", {.answer = Answer::with({})});
    EXPECT_EQ(INIT_reviseConnection(handle, ben, hidden, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_STREQ(handle->username, "ann");
    EXPECT_STREQ(handle->password, "secret");

    record.utf8_requested = 1;
    EXPECT_EQ(INIT_reviseConnection(handle, ben, hidden, nullptr), TESSARY_RESULT_OK);
    EXPECT_STREQ(handle->username, "ben");
    EXPECT_STREQ(handle->password, "hidden");
}

// Everything here is replaced while calls read it.
TEST_F(Options, ChangeUnderRunningCalls)
{
    server.set_users({{"ann", "secret"}, {"ben", "hidden"}});
    char ann[] = "ann", secret[] = "secret", ben[] = "ben", hidden[] = "hidden";
    char nowhere[] = "/dev/null", key_text[] = "key";
    ASSERT_EQ(INIT_reviseConnection(handle, ann, secret, nullptr), TESSARY_RESULT_OK);
    std::atomic<bool> done = false;
    std::thread caller([&] {
        while (!done) {
            TessarySessionHandle session{};
            EXPECT_EQ(FT_openSession(handle, &session, nullptr), TESSARY_RESULT_OK); // never one's name with the other's password
            TessaryServerHandle *copy = nullptr;
            EXPECT_EQ(tessary_duplicateTessaryServerHandle(&copy, handle), TESSARY_RESULT_OK);
            EXPECT_STREQ(copy->password, *copy->username == 'a' ? secret : hidden);
            tessary_freeTessaryServerHandle(copy);
        }
    });
    for (int i = 0; i < 100; ++i) {
        const bool odd = i % 2 != 0;
        EXPECT_EQ(INIT_reviseConnection(handle, odd ? ann : ben, odd ? secret : hidden, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(handle, nowhere), TESSARY_RESULT_OK);
        EXPECT_EQ(INIT_setClientVersion(handle, key_text, odd ? nullptr : key_text, nullptr), TESSARY_RESULT_OK);
        if (odd) trpc_blocking_INIT_disableDumpFile(handle);
    }
    done = true;
    caller.join();
    EXPECT_STREQ(record.client_key, "key");
}

TEST_F(Options, TraceOneConnection)
{
    std::string path = testing::TempDir() + "options_trace";
    std::remove(path.c_str());
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(handle, path.data()), TESSARY_RESULT_OK);
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(handle, nullptr), TESSARY_RESULT_FILE_NOT_FOUND); // the process has none
    call();
    EXPECT_EQ(trpc_blocking_INIT_disableDumpFile(handle), TESSARY_RESULT_OK);
    INIT_getTimeout(handle, nullptr, nullptr);

    std::stringstream trace;
    trace << std::ifstream(path).rdbuf();
    std::remove(path.c_str());
    EXPECT_THAT(trace.str(), HasSubstr("FEAT_getFeatureValue"));
    EXPECT_THAT(trace.str(), Not(HasSubstr("INIT_getTimeout")));
}

} // namespace
