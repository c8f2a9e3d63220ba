// Remote calls of the FT family that only bodies written by hand make.
#pragma once

#include <zorp10/ft.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_FT_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                         ZORP_CREDENTIAL const char *username,
                                                         ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                         ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_FT_write(TessarySessionHandle *handle, const char *remoteFileName,
                                                   ZORP_REQUIRED ZORP_ARRAY(const char, buf, length), int32 offset, int32 length,
                                                   ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_FT_write64(TessarySessionHandle *handle, const char *remoteFileName,
                                                     ZORP_REQUIRED ZORP_ARRAY(const char, buf, length), int64 offset,
                                                     int32 length, ZORP_TICKET);

ZORP_PHYSICAL ZORP_PUSH TessaryResult trpc_physical_FT_pushBuffer(TessarySessionHandle *handle, const char *remoteFileName,
                                                                  ZORP_REQUIRED ZORP_ARRAY(const char, buf, length), int32 offset,
                                                                  int32 length, ZORP_TICKET);

ZORP_PHYSICAL ZORP_PUSH TessaryResult trpc_physical_FT_pushBuffer64(TessarySessionHandle *handle, const char *remoteFileName,
                                                                    ZORP_REQUIRED ZORP_ARRAY(const char, buf, length),
                                                                    int64 offset, int32 length, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ROOM TessaryResult trpc_physical_FT_read(TessarySessionHandle *handle, const char *remoteFileName,
                                                            ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length), int32 offset,
                                                            ZORP_INOUT int32 *length, ZORP_TICKET);

/* A second request would send the file again, behind the pieces of the first. */
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_FT_streamFile(TessarySessionHandle *handle, const char *remoteFileName,
                                                                  ZORP_TICKET);

ZORP_END
