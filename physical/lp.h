// Remote calls of the LP family that only bodies written by hand make.
#pragma once

#include <zorp10/lp.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_LP_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                         ZORP_CREDENTIAL const char *username,
                                                         ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                         ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_END
