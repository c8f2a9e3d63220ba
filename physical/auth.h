// Remote calls of the AUTH family that only bodies written by hand make.
#pragma once

#include <zorp10/auth.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_AUTH_login(ZORP_INOUT TessaryServerHandle *server_handle,
                                                     ZORP_CREDENTIAL const char *username,
                                                     ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                     ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_AUTH_logout(TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_VERDICT TessaryResult trpc_physical_AUTH_analyzePasswordEx(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                              ZORP_MASKED const char *password, ZORP_TICKET);

/* These two answer the number itself, or a result code below 0. */
ZORP_PHYSICAL int32 trpc_physical_AUTH_getNumClasses(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

ZORP_PHYSICAL int32 trpc_physical_AUTH_getNumUsers(TessarySessionHandle *handle, ZORP_TICKET);

ZORP_END
