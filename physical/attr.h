// Remote calls of the ATTR family that only bodies written by hand make.
#pragma once

#include <zorp10/attr.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_ATTR_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *username,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                           ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_END
