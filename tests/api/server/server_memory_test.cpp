// The fallbacks, with the library's heap running out at each allocation in turn.
#include <zorp10/server.h>

#include "starve.h"
#include "server_test.h"

namespace {

using ServerMemory = ServerTest;

TEST_F(ServerMemory, AFallbackHandsOutAllOrNothing)
{
    for (const char *call : {"SERVER_getInfo64", "SERVER_getDiskInfoEx", "SERVER_getDiskInfo"})
        server.bend(call, {.not_offered = true});
    starve([&] {
        TessaryServerInfo64 *info = nullptr;
        const TessaryResult result = SERVER_getInfo64(handle, &info, nullptr);
        heap_watch::allocations_left = -1;
        EXPECT_TRUE(result == 0 ? info->name && info->timezone : !info);
        SERVER_freeInfo64(nullptr, info, nullptr);
        return result;
    });
    starve([&] {
        char **servers = nullptr;
        int64 *free = nullptr, *total = nullptr;
        int32 count = 0;
        const TessaryResult result = SERVER_getDiskInfoEx(handle, &servers, &free, &total, &count, nullptr);
        EXPECT_TRUE(result == 0 ? count == 1 && servers[0] && free && total : !count && !servers && !free && !total);
        freeStringList(servers, count), tessary_free(free), tessary_free(total);
        return result;
    });
}

} // namespace
