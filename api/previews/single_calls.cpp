// Operations that add little or nothing to the server's call.
#include "api/shared/fallback.h"
#include "api/shared/owned.h"

using namespace zorp10;

TessaryResult trpc_blocking_JOBM_checkRipDuplication(TessaryServerHandle *server_handle, boolean *dup_flag, TessaryNBTicket *)
{
    // The substitute answer for with_fallback. It sets the flag to 1 and reports success, so the
    // caller can't tell it from the server's own yes.
    const auto assume_it_does = [&] {
        put(dup_flag, 1);
        return TESSARY_RESULT_OK;
    };
    return with_fallback([&] { return trpc_physical_JOBM_checkRipDuplication(server_handle, dup_flag, nullptr); },
                         assume_it_does);
}

// There is no substitute answer here: the server's result goes back as it came, and the ticket
// isn't passed on.
TessaryResult trpc_blocking_JOBM_getPreflightResultFile(TessarySessionHandle *session, boolean generate, const char *job_id,
                                                        char *result_file, TessaryNBTicket *)
{
    return trpc_physical_JOBM_getPreflightResultFile(session, generate, job_id, result_file, nullptr);
}
