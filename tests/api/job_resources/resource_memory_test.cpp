// A program of its own, since the watch on the heap bears no threads.
#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "server_test.h"
#include "starve.h"

TEST_F(ServerTest, AListOfResourcesComesWholeOrNotAtAll)
{
    OpenSession session(handle, JOBM_openSession, JOBM_closeSession);
    const std::string job = server.jobs.add();
    for (const char *name : {"a", "b"}) server.files.write(server.job_resources.folder_of(job) + "/art/" + name, "");

    starve([&] {
        char **names = nullptr;
        int32 count = 0;
        const TessaryResult result = JOBM_listJobResourceNames(session, job.c_str(), "art", &names, &count, nullptr);
        EXPECT_EQ(count, result == TESSARY_RESULT_OK ? 2 : 0);
        freeStringList(names, count);
        return result;
    });
}
