// Passwords: what makes a good one, how they are checked and changed, and that nobody sees them.
#include <fstream>
#include <functional>
#include <sstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "connected.h"
#include "layers.h"

using namespace printserver;
using testing::HasSubstr;
using testing::Not;

namespace {

char *text(const char *constant) { return const_cast<char *>(constant); } // the library only reads it

// The unit is a string and not a char, as one character may take several bytes in UTF-8. A count
// of 0 or less gives an empty text.
std::string times(int count, const std::string &character)
{
    std::string text;
    while (count-- > 0) text += character;
    return text;
}

TEST(PasswordRule, CountsCharactersAndComparesNeighbours)
{
    // These take 2, 2, 3 and 4 bytes. The two umlauts share their first byte, C3, so a comparison
    // of first bytes alone would take them for the same character.
    const std::string umlaut = "\xc3\xa4", other_umlaut = "\xc3\xb6", euro = "\xe2\x82\xac", clef = "\xf0\x9d\x84\x9e";
    constexpr TessaryResult limit = TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL;
    constexpr TessaryResult repetitive = TESSARY_RESULT_AUTH_PWD_REPETITIVE_FAIL;
    constexpr TessaryResult good = TESSARY_RESULT_OK;
    const struct {
        std::string password;
        TessaryResult result;
    } cases[] = {
        {"", limit},
        {"abcdefg", limit},
        {"abcdefgh", good},
        {"abcdefghijklmno", good},
        {"abcdefghijklmnop", limit},
        {times(16, "a"), limit}, // the length comes first
        {times(8, "a"), repetitive},
        {times(7, "a") + "b", good},
        {"b" + times(7, "a"), good},
        {times(7, umlaut), limit},
        {times(8, umlaut), repetitive},
        {times(15, clef), repetitive},
        {times(7, umlaut) + other_umlaut, good},
        {times(7, euro) + umlaut, good},
        {times(7, umlaut) + "\xc3", good}, // cut off in the middle of its last character
        {times(15, "a") + "\xff", limit},
        {times(8, "\xfd\xbf\xbf\xbf\xbf\xbf"), repetitive}, // the longest that there are
    };
    // A good password has 8 to 15 characters that aren't all the same, and bytes don't count:
    // seven umlauts fill 14 bytes and are still too short. A lone C3 behind seven umlauts counts
    // as the eighth character, and FF behind fifteen letters as the sixteenth, which is one too
    // many.
    for (const auto &[password, result] : cases) EXPECT_EQ(AUTH_analyzePassword(text(password.c_str())), result) << password;
    EXPECT_EQ(AUTH_analyzePassword(nullptr), limit);
}

class Passwords : public testing::Test {
protected:
    Passwords()
    {
        // The server has to know ann before the session is opened in her name.
        server.set_users({{"ann", "secret"}});
        tessary_replace_credentials(handle, "ann", "secret");
        EXPECT_EQ(AUTH_openSession(handle, &session, nullptr), TESSARY_RESULT_OK);
    }
    ~Passwords() override { tessary_replace_credentials(handle, nullptr, nullptr); }

    // Checking a password takes the handle and not the session, so it doesn't depend on who is
    // logged in.
    TessaryResult verify(const char *password) { return AUTH_verifyPassword(handle, text("ann"), text(password), nullptr); }

    PrintServer server;
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    TessarySessionHandle session{};
};

TEST_F(Passwords, ANewOneLogsIn)
{
    EXPECT_EQ(verify("secret"), TESSARY_RESULT_OK);
    EXPECT_EQ(AUTH_setPassword(&session, text("ann"), text("changed"), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(verify("secret"), TESSARY_RESULT_ACCESS_DENIED);
    // A missing password is refused like a wrong one, with a result and not a crash.
    EXPECT_EQ(verify(nullptr), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(AUTH_verifyPasswordUTF8(handle, text("ann"), text("changed"), nullptr), TESSARY_RESULT_OK);
    char *password = nullptr;
    EXPECT_EQ(AUTH_getPassword(handle, text("ann"), &password, nullptr), TESSARY_RESULT_OK);
    EXPECT_STREQ(password, "changed");
    // The text was allocated by the library and belongs to the caller, who returns it through the
    // library's own function.
    tessary_free(password);

    // The handle still carries the old password, and changing it on the server doesn't update the
    // handle. A new session is refused until the credentials are replaced.
    EXPECT_EQ(AUTH_openSession(handle, &session, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    tessary_replace_credentials(handle, "ann", "changed");
    EXPECT_EQ(AUTH_openSession(handle, &session, nullptr), TESSARY_RESULT_OK);
}

TEST_F(Passwords, OnlyTheServerSaysYes)
{
    // The first of each pair names the call that the server is told to answer differently, so it
    // has to match what the second one sends.
    const std::pair<const char *, std::function<TessaryResult()>> calls[] = {
        {"AUTH_verifyPassword", [&] { return verify("secret"); }},
        {"AUTH_verifyPasswordUTF8", [&] { return AUTH_verifyPasswordUTF8(handle, text("ann"), text("secret"), nullptr); }},
        {"AUTH_analyzePasswordEx", [&] { return AUTH_analyzePasswordEx(handle, text("secret"), nullptr); }},
    };
    constexpr auto service_missing = static_cast<TessaryResult>(7733); // results aren't always negative
    for (const auto &[name, call] : calls) {
        SCOPED_TRACE(name);
        // Neither a lone 0 nor an empty answer may pass for a yes.
        server.bend(name, {.answer = Answer::only(0)});
        EXPECT_EQ(call(), TESSARY_RESULT_PROTOCOL_ERROR);
        server.bend(name, {.answer = Answer::with({})});
        EXPECT_EQ(call(), TESSARY_RESULT_PROTOCOL_ERROR);
        // A result that the server did send comes through unchanged, whether it is positive,
        // negative or OK.
        for (const TessaryResult result : {service_missing, TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE, TESSARY_RESULT_OK}) {
            server.bend(name, {.answer = Answer::result(result)});
            EXPECT_EQ(call(), result);
        }
    }
    server.bend("AUTH_analyzePasswordEx", {.not_offered = true}); // a server without a rule
    // An operation that isn't offered counts as no objection. That differs from a server that
    // offers it and answers TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE, which the loop above expects
    // to be passed on.
    EXPECT_EQ(calls[2].second(), TESSARY_RESULT_OK);
}

TEST_F(Passwords, StayOutOfSight)
{
    // The process id keeps test processes that run side by side out of each other's trace.
    const std::string path = testing::TempDir() + "passwords_trace." + std::to_string(getpid());
    trpc_tessary_global_set_dumpfile(path.c_str());
    // The record gets a copy, because path ends with this test while the fixture's connection
    // lives on. The results of the following calls aren't checked, as what they leave in the trace
    // and in the log is what counts.
    connection.record().dump_file = tessary_core_strdup(path.c_str());
    char *password = nullptr;
    AUTH_openSession(handle, &session, nullptr);
    verify("secret");
    AUTH_verifyPasswordUTF8(handle, text("ann"), text("secret"), nullptr);
    AUTH_getPassword(handle, text("ann"), &password, nullptr);
    AUTH_setPassword(&session, text("ann"), text("secret"), nullptr);
    AUTH_createUser(&session, text("bob"), text("secret"), nullptr);
    AUTH_analyzePassword(text("secret"));
    AUTH_analyzePasswordEx(handle, text("secret"), nullptr);
    trpc_tessary_global_set_dumpfile(nullptr);
    tessary_free(password);

    std::stringstream trace;
    trace << std::ifstream(path).rdbuf();
    std::remove(path.c_str());
    // An empty trace would pass this line too. The three after it prove that the calls were
    // written, with names readable and passwords masked both as input and as output.
    EXPECT_THAT(trace.str(), Not(HasSubstr("secret")));
    EXPECT_THAT(trace.str(), HasSubstr("    username = \"ann\"\n"));
    EXPECT_THAT(trace.str(), HasSubstr("    password = \"********\"\n"));
    EXPECT_THAT(trace.str(), HasSubstr("    (*password) = \"********\"\n"));

    for (const Received &call : server.log()) {
        for (const Value &argument : call.arguments) {
            if (call.name == "AUTH_analyzePasswordEx") continue; // servers read that one as a plain text
            // The comparison works in both directions: a name or password has to travel as a
            // credential, and nothing else may.
            const bool confidential = argument.text == "ann" || argument.text == "bob" || argument.text == "secret";
            EXPECT_EQ(confidential, argument.kind == Value::Kind::credential) << call.name;
        }
    }
}

} // namespace
