#ifndef ZORP_PHYSICAL_ATTR_H
#define ZORP_PHYSICAL_ATTR_H

#include <zorp10/attr.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_ATTR_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL char *username,
    ZORP_CREDENTIAL char *password,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_END

#endif
