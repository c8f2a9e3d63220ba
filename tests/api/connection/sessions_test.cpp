// Sessions with the server's services, and what else belongs to the one who is connected.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api/shared/credentials.h"
#include "connected.h"
#include "layers.h"

using namespace printserver;

namespace {

struct Service {
    const char *call; // by which the server opens a session
    TessaryResult (*open)(TessaryServerHandle *, TessarySessionHandle *, TessaryNBTicket *);
    TessaryResult (*close)(TessarySessionHandle *, TessaryNBTicket *);
};

constexpr Service services[] = {
    {"ACCT_openSession", ACCT_openSession, ACCT_closeSession}, {"ATTR_openSession", ATTR_openSession, ATTR_closeSession},
    {"AUTH_login", AUTH_openSession, AUTH_closeSession},       {"FONT_openSession", FONT_openSession, FONT_closeSession},
    {"FT_openSession", FT_openSession, FT_closeSession},       {"JOBM_openSession", JOBM_openSession, JOBM_closeSession},
    {"LP_openSession", LP_openSession, LP_closeSession},
};

class Sessions : public testing::TestWithParam<Service> {
protected:
    Sessions() { server.set_users({{"ops", "secret"}}); }

    PrintServer server;
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    TessarySessionHandle session{-1, nullptr};
};

TEST_P(Sessions, OpenWithTheCredentialsOfTheConnection)
{
    zorp10::set_credentials(handle, "ops", "wrong");
    EXPECT_EQ(GetParam().open(handle, &session, nullptr), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(session.session_id, -1);

    zorp10::set_credentials(handle, "ops", "secret");
    ASSERT_EQ(GetParam().open(handle, &session, nullptr), TESSARY_RESULT_OK);
    EXPECT_GT(session.session_id, 0);
    EXPECT_EQ(session.server_handle, handle);
    EXPECT_EQ(server.log(GetParam().call).back().arguments.at(1).kind, Value::Kind::credential);
    EXPECT_EQ(GetParam().close(&session, nullptr), TESSARY_RESULT_OK);
}

TEST_P(Sessions, OpenWithoutARecordExceptForAttributes)
{
    zorp10::set_credentials(handle, "ops", "secret");
    const bool refused = GetParam().open == ATTR_openSession;
    EXPECT_EQ(GetParam().open(handle, nullptr, nullptr), refused ? TESSARY_RESULT_INVALID_HANDLE : TESSARY_RESULT_OK);
    EXPECT_EQ(server.log(GetParam().call).size(), refused ? 0u : 1u);
    EXPECT_EQ(GetParam().open(nullptr, &session, nullptr), TESSARY_RESULT_INVALID_HANDLE);
}

INSTANTIATE_TEST_SUITE_P(All, Sessions, testing::ValuesIn(services), [](const auto &service) {
    return std::string(service.param.call, std::strchr(service.param.call, '_'));
});

// An auth id and its parts. Texts may be NULL.
struct AuthId {
    const char *id;
    const char *domain;
    const char *name;
};

constexpr AuthId auth_ids[] = {
    {"sales/:u//1", "sales", "u/1"}, {"a////b", nullptr, "a//b"}, {"corp///:ops", "corp/", "ops"},
    {"corp/://ops", "corp", "/ops"}, {"a//:b", nullptr, "a/:b"},  {"u1", nullptr, "u1"},
};

struct Text {
    char *text = nullptr;
    ~Text() { tessary_free(text); }
};

TEST(AuthIds, LeadToTheirPartsAndBack)
{
    for (const AuthId &each : auth_ids) {
        Text id, domain, name;
        AUTH_setLdapNameEx(const_cast<char *>(each.name), const_cast<char *>(each.domain), &id.text);
        EXPECT_STREQ(id.text, each.id);
        AUTH_getLdapNameEx(const_cast<char *>(each.id), &name.text, &domain.text);
        EXPECT_STREQ(name.text, each.name) << each.id;
        EXPECT_STREQ(domain.text, each.domain) << each.id;
    }
}

TEST(AuthIds, AreReadAsFarAsTheyMakeSense)
{
    const std::string longest(1023, 'n');
    const std::string too_long(1024, 'n');
    const AuthId cases[] = {
        {"a/:b/:c", "a", "b/:c"},
        {"a/b", nullptr, "a/b"},
        {"dom/:", nullptr, "dom"},
        {"/:ops", nullptr, nullptr},
        {"", nullptr, nullptr},
        {nullptr, nullptr, nullptr},
        {longest.c_str(), nullptr, longest.c_str()},
        {too_long.c_str(), nullptr, nullptr},
    };
    for (const AuthId &each : cases) {
        Text domain, name;
        AUTH_getLdapNameEx(const_cast<char *>(each.id), &name.text, &domain.text);
        EXPECT_STREQ(name.text, each.name) << (each.id ? each.id : "NULL");
        EXPECT_STREQ(domain.text, each.domain);
    }
    Text id;
    AUTH_setLdapNameEx(const_cast<char *>((longest.substr(1) + "/").c_str()), nullptr, &id.text);
    EXPECT_EQ(id.text, nullptr);
}

struct Derivation {
    TessaryAuthType type;
    const char *domain;
    const char *marked_as; // the value of its attribute, NULL: none
    const char *id;        // expected, of "u/1"
    TessaryAuthType found_type;
};

TEST(AuthIds, AreDerivedFromAnEntry)
{
    const Derivation cases[] = {
        {TESSARY_AUTH_TYPE_USER, nullptr, nullptr, "u//1", TESSARY_AUTH_TYPE_USER},
        {TESSARY_AUTH_TYPE_USER, "", nullptr, "u//1", TESSARY_AUTH_TYPE_USER},
        {TESSARY_AUTH_TYPE_GROUP, "corp", nullptr, "corp/:u//1", TESSARY_AUTH_TYPE_LDAP},
        {TESSARY_AUTH_TYPE_SCOPE, nullptr, "ldap", "u//1", TESSARY_AUTH_TYPE_LDAP},
        {TESSARY_AUTH_TYPE_SCOPE, nullptr, "LDAP", nullptr, TESSARY_AUTH_TYPE_SCOPE},
        {TESSARY_AUTH_TYPE_SSO, "corp", nullptr, nullptr, TESSARY_AUTH_TYPE_LDAP},
    };
    char first[] = "AuthenticationType", id[] = "u/1", ldap[] = "ldap";
    char *keys[] = {first, first};
    for (const Derivation &each : cases) {
        char *values[] = {ldap, const_cast<char *>(each.marked_as)}; // the last one counts
        TessaryAttributes attributes{.keys = keys, .values = values, .locked = nullptr, .subattrs = nullptr, .num_attributes = 2};
        Text found;
        auto type = TESSARY_AUTH_TYPE_MAX;
        const TessaryResult result =
            AUTH_getAuthID(id, const_cast<char *>(each.domain), each.type, &attributes, &found.text, &type, nullptr);
        EXPECT_EQ(result, each.id ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM);
        EXPECT_STREQ(found.text, each.id);
        EXPECT_EQ(type, each.found_type);
    }
}

TEST(AuthIds, TakeTheDomainAsTheServerWritesIt)
{
    PrintServer server;
    Connected handle(server);
    char id[] = "ops", domain[] = "corp";
    for (const char *expected : {"corp/:ops", "corp.example/:ops"}) {
        Text found;
        EXPECT_EQ(AUTH_getAuthIDEx(handle, id, domain, TESSARY_AUTH_TYPE_LDAP, nullptr, &found.text, nullptr, nullptr), 0);
        EXPECT_STREQ(found.text, expected);
        server.teach("AUTH_resolveLdapDomain", [](const Received &call) {
            return Answer::with({Value::of(0), Value::of(std::string_view(call.arguments.at(1).text + ".example"))});
        });
    }
}

TEST(Records, AreReleasedWithoutAConnection)
{
    auto *const device = static_cast<TessaryDeviceInfo *>(tessary_calloc(1, sizeof(TessaryDeviceInfo)));
    device->events = static_cast<TessaryDeviceEventID *>(tessary_calloc(3, sizeof(TessaryDeviceEventID)));
    device->num_events = 3;
    char name[] = "engine";
    device->pretty_name = tessary_strdup(name);
    EXPECT_EQ(DEV_freeInfo(nullptr, device, nullptr), TESSARY_RESULT_OK);
    auto *const info = static_cast<TessaryServerInfo *>(tessary_calloc(1, sizeof(TessaryServerInfo)));
    info->timezone = tessary_strdup(name);
    EXPECT_EQ(SERVER_freeInfo(nullptr, info, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(SERVER_freeInfo(nullptr, nullptr, nullptr), TESSARY_RESULT_OK);
}

} // namespace
