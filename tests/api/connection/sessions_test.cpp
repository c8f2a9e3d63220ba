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
