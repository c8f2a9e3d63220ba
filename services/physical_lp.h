#ifndef ZORP_PHYSICAL_LP_H
#define ZORP_PHYSICAL_LP_H

#include <zorp10/lp.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_LP_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL char *username,
    ZORP_CREDENTIAL char *password,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_END

#endif
