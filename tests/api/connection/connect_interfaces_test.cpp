// Connecting after a server has listed calls of the set-up with another interface. The process remembers that for good.
#include <gtest/gtest.h>

#include "connecting.h"
#include "layers.h"

using namespace printserver;

namespace {

TEST(OtherInterfaces, KeepNobodyFromConnecting)
{
    PrintServer odd, healthy;
    // Both calls belong to connecting: one fetches the features, the other checks the password.
    for (const char *call : {"FEAT_getFeatureList", "AUTH_verifyPasswordUTF8"}) odd.list_interface(call, "another");
    healthy.set_users({{"ann", "secret"}});

    TessaryServerHandle *handle = nullptr;
    // The odd server has to come first, so that the process has learned of the other interfaces
    // before it meets the healthy one.
    ASSERT_EQ(Connect{.port = odd.port()}(&handle), TESSARY_RESULT_OK);
    char **names = nullptr, **values = nullptr;
    int32 count = 0;
    EXPECT_EQ(FEAT_getFeatureList(handle, &names, &values, &count, nullptr), TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE);
    EXPECT_EQ(AUTH_verifyPasswordUTF8(handle, "ann", "secret", nullptr), TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE);
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);

    const Connect login{.username = "ann", .password = "secret", .port = healthy.port()};
    ASSERT_EQ(login(&handle, nullptr, INIT_connectUTF8), TESSARY_RESULT_OK);
    // The login must really reach the healthy server; skipping it because of what was remembered
    // would let any password pass.
    EXPECT_EQ(healthy.log("AUTH_verifyPasswordUTF8").size(), 1u);
    EXPECT_EQ(INIT_disconnect(handle, nullptr), TESSARY_RESULT_OK);
}

} // namespace
