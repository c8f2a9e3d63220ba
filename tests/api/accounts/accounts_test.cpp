// Users, classes and rights, managed through a session of the authentication service.
#include <array>
#include <functional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "connected.h"
#include "layers.h"

using namespace printserver;
using testing::ElementsAre;

namespace {

// Texts of the caller's, as the list operations fill them.
template <std::size_t Count, std::size_t Size = 256>
struct Texts {
    // The entries of pointers lead into storage of the same object, so a copied Texts would still
    // point into the one it was copied from. The tests hand out pointers.data() and keep the
    // object where it is.
    std::array<std::array<char, Size>, Count> storage;
    std::array<char *, Count> pointers;

    Texts()
    {
        // strcpy returns its destination, so one statement fills a row and yields the pointer to
        // it. The word makes an entry recognizable that an operation has left alone, which an
        // empty text would not.
        for (std::size_t i = 0; i < Count; ++i) pointers[i] = std::strcpy(storage[i].data(), "untouched");
    }
    std::vector<std::string> all() const { return {pointers.begin(), pointers.end()}; }
};

char *text(const char *constant) { return const_cast<char *>(constant); } // the library only reads it

class Accounts : public testing::Test {
protected:
    // The credentials have to be on the handle before the session is opened with them. The order
    // of creation matters to the tests: proof, colour and large get the indices 0, 1 and 2, and
    // ann follows guest in the list of users. A constructor can't hold the fatal ASSERT macros,
    // hence EXPECT.
    Accounts()
    {
        tessary_replace_credentials(handle, "guest", "");
        EXPECT_EQ(AUTH_openSession(handle, &session, nullptr), TESSARY_RESULT_OK);
        for (const char *name : {"proof", "colour", "large"})
            EXPECT_EQ(AUTH_createClass(&session, text(name), text("short"), text("long"), nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(AUTH_createUser(&session, text("ann"), text("secret"), nullptr), TESSARY_RESULT_OK);
    }
    // The body of a destructor runs before the members go, so the handle still belongs to a living
    // connection here.
    ~Accounts() override { tessary_replace_credentials(handle, nullptr, nullptr); }

    // The order of these members counts: the connection is made from the server and the handle
    // from the connection, and they are destroyed in reverse.
    PrintServer server;
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    TessarySessionHandle session{};
};

TEST_F(Accounts, GrantAndWithdrawAccess)
{
    const auto by_name = [&](const char *name) {
        // 7 is neither of the two answers, so an operation that reports success without writing
        // its output would show up in the comparisons below.
        boolean allowed = 7;
        EXPECT_EQ(AUTH_checkAccessByName(&session, 1, text(name), text("ann"), &allowed, nullptr), TESSARY_RESULT_OK);
        return allowed;
    };
    const auto by_index = [&](int32 device, int32 index) {
        boolean allowed = 7;
        EXPECT_EQ(AUTH_checkAccessByIndex(&session, device, index, text("ann"), &allowed, nullptr), TESSARY_RESULT_OK);
        return allowed;
    };
    EXPECT_EQ(by_name("colour"), 0);
    EXPECT_EQ(AUTH_setAccessByName(&session, 1, text("colour"), text("ann"), 1, nullptr), TESSARY_RESULT_OK);
    // Ann now has two of the three classes on device 1, one granted by name and one by index.
    // Index 2 is large, and the checks below look up colour both ways to show that name and index
    // lead to the same right.
    EXPECT_EQ(AUTH_setAccessByIndex(&session, 1, 2, text("ann"), 1, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(by_name("colour"), 1);
    EXPECT_EQ(by_index(1, 1), 1);
    // The grant was for device 1, so the same class stays closed on device 0.
    EXPECT_EQ(by_index(0, 1), 0);

    std::array<boolean, 5> allowed{7, 7, 7, 7, 7};
    // On the way in, count is the room in the array, and on the way out the number of entries
    // written. With 5 places and 3 classes it drops to 3, and the last two places keep their 7.
    int32 count = 5;
    EXPECT_EQ(AUTH_checkAccessAll(&session, 1, text("ann"), allowed.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 3);
    EXPECT_THAT(allowed, ElementsAre(0, 1, 1, 7, 7));

    Texts<3> names;
    count = 3;
    EXPECT_EQ(AUTH_getUserListByClass(&session, 1, text("colour"), names.pointers.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 1);
    EXPECT_THAT(names.all(), ElementsAre("ann", "untouched", "untouched"));

    // Colour has to be withdrawn before it is deleted. Index 1 then reads 0 for colour and 1 once
    // large has taken its place, and with both rights still granted the two readings would be the
    // same.
    EXPECT_EQ(AUTH_setAccessByName(&session, 1, text("colour"), text("ann"), 0, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(by_index(1, 1), 0);
    EXPECT_EQ(AUTH_deleteClass(&session, text("colour"), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(by_index(1, 1), 1); // the last class has moved up
}

TEST_F(Accounts, ListUsersAndClasses)
{
    int32 count = 0;
    EXPECT_EQ(AUTH_getNumUsers(&session, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(AUTH_getNumClasses(handle, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 3);

    Texts<3> names;
    // The room is still the 3 that the number of classes left in count, which is just what names
    // has.
    EXPECT_EQ(AUTH_getUserList(&session, names.pointers.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 2);
    EXPECT_THAT(names.all(), ElementsAre("guest", "ann", "untouched"));
    std::array<boolean, 2> needs_password{7, 7};
    // The names from the list go back in as input, and count, now 2, keeps the third entry out.
    // Guest was given an empty password and needs none, while ann needs hers.
    EXPECT_EQ(AUTH_needPassword(handle, names.pointers.data(), needs_password.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(needs_password, ElementsAre(0, 1));

    EXPECT_EQ(AUTH_deleteUser(&session, text("ann"), nullptr), TESSARY_RESULT_OK);
    count = 3;
    EXPECT_EQ(AUTH_getUserList(&session, names.pointers.data(), &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 1);
}

TEST_F(Accounts, TextsKeepToTheCallersStorage)
{
    // Each text is longer than the storage it will be read into. With the terminating zero, 256
    // bytes hold 255 characters and 1024 hold 1023, so 300, 300 and 1100 characters come back cut
    // to 255, 255 and 1023.
    const std::string name(300, 'n'), brief(300, 's'), full(1100, 'l');
    ASSERT_EQ(AUTH_createClass(&session, text(name.c_str()), text(brief.c_str()), text(full.c_str()), nullptr),
              TESSARY_RESULT_OK);
    Texts<1> one_name, one_brief;
    Texts<1, 1024> one_full;
    // The fixture's classes take the indices 0 to 2, so the new one is at 3.
    EXPECT_EQ(AUTH_getClassInfo(handle, 3, one_name.pointers[0], one_brief.pointers[0], one_full.pointers[0], nullptr),
              TESSARY_RESULT_OK);
    EXPECT_THAT(one_name.all(), ElementsAre(name.substr(0, 255)));
    EXPECT_THAT(one_brief.all(), ElementsAre(brief.substr(0, 255)));
    EXPECT_THAT(one_full.all(), ElementsAre(full.substr(0, 1023)));

    // The list operation has to cut in the same places, and a text that was cut must not spill
    // into the entries beside it.
    Texts<4> names, briefs;
    Texts<4, 1024> fulls;
    int32 count = 4;
    EXPECT_EQ(AUTH_getClassInfoAll(handle, names.pointers.data(), briefs.pointers.data(), fulls.pointers.data(), &count, nullptr),
              TESSARY_RESULT_OK);
    EXPECT_THAT(names.all(), ElementsAre("proof", "colour", "large", name.substr(0, 255)));
    EXPECT_THAT(briefs.all(), ElementsAre("short", "short", "short", brief.substr(0, 255)));
    EXPECT_THAT(fulls.all(), ElementsAre("long", "long", "long", full.substr(0, 1023)));
}

TEST_F(Accounts, ListsNeedRoom)
{
    Texts<2> names;
    boolean allowed = 7;
    // A negative room is refused, and count keeps its value, unlike after a failed
    // AUTH_getNumClasses, which writes its result there.
    int32 count = -1;
    EXPECT_EQ(AUTH_getUserList(&session, names.pointers.data(), &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(AUTH_checkAccessAll(&session, 0, text("ann"), &allowed, &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(count, -1);
    count = 2;
    // With room for two, a missing count or a missing array is refused as a bad count.
    // AUTH_getNumUsers has no array to measure, and calls its missing output a bad parameter.
    EXPECT_EQ(AUTH_getUserList(&session, names.pointers.data(), nullptr, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(AUTH_getUserList(&session, nullptr, &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(AUTH_checkAccessAll(&session, 0, text("ann"), nullptr, &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(AUTH_needPassword(handle, nullptr, &allowed, &count, nullptr), ZORPCORE_BAD_COUNT);
    EXPECT_EQ(AUTH_getNumUsers(&session, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    // The empty logs show that these calls were refused on the client, before anything was sent.
    for (const char *call : {"AUTH_getUserList", "AUTH_checkAccessAll", "AUTH_needPassword", "AUTH_getNumUsers"})
        EXPECT_TRUE(server.log(call).empty()) << call;

    count = 0; // asks with room for nothing
    // A null array is accepted here because nothing would be written to it. The request does reach
    // the server, with 0 as its first logged argument.
    EXPECT_EQ(AUTH_getUserList(&session, nullptr, &count, nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(server.log("AUTH_getUserList").size(), 1u);
    EXPECT_EQ(server.log("AUTH_getUserList")[0].arguments.at(0).number, 0);

    for (const Answer &answer : {Answer::only(0), Answer::result(0)}) {
        count = 2; // must not pass for the number of names that came, and neither must 0
        server.bend("AUTH_getUserList", {.answer = answer});
        EXPECT_EQ(AUTH_getUserList(&session, names.pointers.data(), &count, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    }
}

TEST_F(Accounts, CountsTellTheirFailureTwice)
{
    // The count is a second place where a failure can be read: a refusal and a cut connection put
    // the same value into the result and into count. A lone 0 in the reply is taken as a count of
    // none, with success.
    const struct {
        Bend bend;
        int32 result;
        int32 count;
    } cases[] = {
        {{.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)}, TESSARY_RESULT_ACCESS_DENIED, TESSARY_RESULT_ACCESS_DENIED},
        {{.answer = Answer::only(0)}, TESSARY_RESULT_OK, 0},
        {{.cut = Bend::Cut::before_reply}, TESSARY_RESULT_CONNECTION_FAILED, TESSARY_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[bend, result, expected] : cases) {
        server.bend("AUTH_getNumClasses", bend);
        int32 count = 5;
        EXPECT_EQ(AUTH_getNumClasses(handle, &count, nullptr), result);
        EXPECT_EQ(count, expected);
    }

    // Lost after the operation began: the body finds the connection down.
    connection.record().fubar = 1;
    int32 count = 5;
    // The blocking bodies are called directly, so they meet the broken connection themselves.
    EXPECT_EQ(trpc_blocking_AUTH_getNumClasses(handle, &count, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(trpc_blocking_AUTH_getNumUsers(&session, &count, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(count, TESSARY_RESULT_CONNECTION_FAILED);
    // The assignment yields count itself, so its address can be passed in the same expression. A
    // null handle is refused before the output is touched, and the 5 stays.
    EXPECT_EQ(AUTH_getNumClasses(nullptr, &(count = 5), nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(count, 5);
}

TEST_F(Accounts, SilenceAllowsNothing)
{
    // Both start at 1, so an answer that brings no right finds a granted one in place. The calls
    // below capture them by reference and share them.
    boolean allowed = 1;
    int32 count = 1;
    const struct {
        const char *name;
        std::function<TessaryResult()> call;
    } checks[] = {
        {"AUTH_checkAccessByName",
         [&] { return AUTH_checkAccessByName(&session, 0, text("proof"), text("ann"), &allowed, nullptr); }},
        {"AUTH_checkAccessByIndex", [&] { return AUTH_checkAccessByIndex(&session, 0, 0, text("ann"), &allowed, nullptr); }},
        {"AUTH_checkAccessAll", [&] { return AUTH_checkAccessAll(&session, 0, text("ann"), &allowed, &count, nullptr); }},
        {"AUTH_needPassword",
         [&] {
             char *names[] = {text("ann")};
             return AUTH_needPassword(handle, names, &allowed, &count, nullptr);
         }},
    };
    for (const auto &[name, call] : checks) {
        SCOPED_TRACE(name);
        // A success without the values it should bring is a protocol error, be it a lone 0 or a
        // result of OK. A real refusal passes through with its own result.
        server.bend(name, {.answer = Answer::only(0)});
        EXPECT_EQ(call(), TESSARY_RESULT_PROTOCOL_ERROR);
        server.bend(name, {.answer = Answer::result(TESSARY_RESULT_OK)}); // and nothing else
        EXPECT_EQ(call(), TESSARY_RESULT_PROTOCOL_ERROR);
        server.bend(name, {.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)});
        EXPECT_EQ(call(), TESSARY_RESULT_ACCESS_DENIED);
    }
    // The earlier rounds may have changed it, so the 1 is put back. With the connection down the
    // check has to write a 0, for a caller who looks at the output and not at the result.
    allowed = 1;
    connection.record().fubar = 1;
    EXPECT_EQ(checks[0].call(), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(allowed, 0);
}

TEST_F(Accounts, SessionsEnd)
{
    const TessarySessionHandle open = session;
    // The last operation of the fixture's constructor. Closing then goes by the name of
    // AUTH_logout, both here and in the server's log.
    EXPECT_STREQ(handle->last_call, "AUTH_createUser");
    EXPECT_EQ(AUTH_closeSession(&session, nullptr), TESSARY_RESULT_OK);
    EXPECT_STREQ(handle->last_call, "AUTH_logout");
    // Closing leaves the caller's structure as it was, so the refusal of the next call doesn't
    // come from a cleared handle or id.
    EXPECT_EQ(session.session_id, open.session_id);
    EXPECT_EQ(session.server_handle, open.server_handle);
    EXPECT_EQ(AUTH_deleteUser(&session, text("ann"), nullptr), TESSARY_RESULT_INVALID_HANDLE);
    EXPECT_EQ(AUTH_closeSession(nullptr, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    // One entry, since closing a null session sent nothing.
    EXPECT_EQ(server.log("AUTH_logout").size(), 1u);
}

} // namespace
