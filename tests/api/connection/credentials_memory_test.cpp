// A password that can't be copied. Going on without it would act in the name of nobody.
#include <dlfcn.h>

#include <atomic>
#include <cstring>

#include <zorp10/dev.h>
#include <zorp10/init.h>

#include "comes_true.h"
#include "server_test.h"
#include "zorpcore.h"

namespace {

std::atomic<int> copies_left = -1; // of the password "secret", before one fails

class CredentialsMemory : public ServerTest {
protected:
    CredentialsMemory() { server.set_users({{"ada", "secret"}, {"bob", "other"}}); }
    ~CredentialsMemory() override { copies_left = -1; }
};

TEST_F(CredentialsMemory, NoCallGoesOutWithoutThem)
{
    const Connection ada(server, {.username = "ada", .password = "secret"});
    server.forget();
    copies_left = 0;
    EXPECT_EQ(DEV_printPage(ada, 0, TESSARY_CONFIG_PAGE, nullptr), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_THAT(server.log("DEV_printPage2"), testing::IsEmpty());
}

TEST_F(CredentialsMemory, ARevisionThatFailsKeepsTheOldOnes)
{
    const Connection bob(server, {.username = "bob", .password = "other"});
    copies_left = 0;
    EXPECT_EQ(INIT_reviseConnection(bob, "ada", "secret", nullptr), TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_STREQ(bob->username, "bob");
    EXPECT_STREQ(bob->password, "other");
}

TEST_F(CredentialsMemory, AConnectFailsAndLeavesNothingOpen)
{
    for (const int copies : {0, 1, 2}) {
        copies_left = copies;
        TessaryServerHandle *made = nullptr;
        EXPECT_EQ(
            INIT_connect("127.0.0.1", "ada", "secret", nullptr, nullptr, nullptr, server.port(), 0, 30, 1, 0, &made, nullptr),
            TESSARY_RESULT_SYSTEM_ERROR)
            << copies;
        EXPECT_TRUE(comes_true([&] { return server.connections() == 1; })) << copies;
    }
}

} // namespace

// Stands in front of the core's.
char *tessary_core_strdup(const char *text)
{
    static auto *const copy = reinterpret_cast<decltype(&tessary_core_strdup)>(dlsym(RTLD_NEXT, __func__));
    return text && std::strcmp(text, "secret") == 0 && copies_left-- == 0 ? nullptr : copy(text);
}
