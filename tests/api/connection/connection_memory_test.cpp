// What a connection tells of itself, with the library's heap running out at each allocation in turn.
#include <zorp10/init.h>

#include "server_test.h"
#include "starve.h"
#include "taken.h"

namespace {

using ConnectionMemory = ServerTest;

TEST_F(ConnectionMemory, ATextThatIsMissingIsNoSuccess)
{
    starve([&] {
        char *name = nullptr, *transport = nullptr, *address = nullptr;
        TessaryResult result = INIT_getConnectionVersion(handle, nullptr, &name, &transport, nullptr, nullptr);
        EXPECT_EQ((Texts{taken(name), taken(transport)}), (result == 0 ? Texts{"trpc", "socket"} : Texts{"NULL", "NULL"}));
        if (result == 0) result = INIT_getConnectedAddress(handle, &address);
        EXPECT_EQ(taken(address), result == 0 ? "127.0.0.1" : "NULL");
        return result;
    });
}

} // namespace
