// Remote calls of the ACCT family that only bodies written by hand make.
#pragma once

#include <zorp10/acct.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_ACCT_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                           ZORP_CREDENTIAL const char *username,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                           ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_ACCT_getJobLog(TessarySessionHandle *handle,
                                                         ZORP_NEW_ARRAY(TessaryAttributes *, jobLog, num_jobs),
                                                         ZORP_OUT int32 *num_jobs, ZORP_TICKET);

ZORP_END
