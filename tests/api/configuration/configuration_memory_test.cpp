// A program of its own, since the watch on the heap bears no threads.
#include <gtest/gtest.h>

#include <zorp10/sysconf.h>

#include "heap_watch.h"

TEST(ConfigurationWithoutMemory, NoUploadStarts)
{
    char mine = 0;
    char *path = &mine;
    heap_watch::allocations_left = 0;
    const TessaryResult result = sysconf_upload_file(nullptr, "archive", &path, nullptr); // an upload would answer -12
    heap_watch::allocations_left = -1;
    EXPECT_EQ(result, TESSARY_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(path, nullptr);
}
