#include "layers.h"

// Without the caller's ticket: the log comes in one reply, which a cancel doesn't cut off.
TessaryResult trpc_blocking_ACCT_getJobLog(TessarySessionHandle *handle, TessaryAttributes ***jobLog, int32 *num_jobs,
                                           TessaryNBTicket *)
{
    return trpc_physical_ACCT_getJobLog(handle, jobLog, num_jobs, nullptr);
}
