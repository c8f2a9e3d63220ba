// Archiving, on a thread that is refused each of its allocations in turn.
#include <zorp10/init.h>

#include "archive_stage.h"
#include "failing_new.h"

namespace {

using ArchiveMemory = ArchiveTest;

TEST_F(ArchiveMemory, TheCallerLearnsWhereTheOnlyCopyIs)
{
    INIT_forceUnsafeArchiveBehaviour(handle);
    add_job(server, "menu");
    list_files({});
    server.bend("JOBM_finalizeArchive", {.answer = Answer::result(TESSARY_RESULT_OK)});
    // Each round allows one allocation more than the last. The loop ends with the first round that
    // doesn't use up its allowance.
    for (int allowed = 0, unused = -1; unused < 0; ++allowed) {
        server.forget();
        char *place = nullptr;
        allocations_left = allowed;
        JOBM_archiveJob(jobs, "menu", 1, 1, 1, folder.c_str(), &place, nullptr);
        // Reading the rest also lifts the limit, so the checks below can allocate again.
        unused = std::exchange(allocations_left, -1);
        const std::string name = taken(place);
        // Once finalization was requested, the caller must hold the name of an existing archive,
        // whatever failed afterwards.
        EXPECT_TRUE(server.log("JOBM_finalizeArchive").empty() || fs::exists(local / name + "/lastfile.000")) << allowed;
    }
}

} // namespace
