// Remote calls of the FONT family that only bodies written by hand make.
#pragma once

#include <zorp10/font.h>

ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_FONT_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                           ZORP_CREDENTIAL const char *username,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                           ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_FONT_download(TessarySessionHandle *handle, int32 device_index, const char *filename,
                                                        TessaryFontFormatType font_format, TessaryServerPdlType pdl, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_FONT_backup(TessarySessionHandle *handle, int32 to_client, const char *path,
                                                      ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_FONT_restore(TessarySessionHandle *handle, int32 from_client, const char *path,
                                                       ZORP_TICKET);

ZORP_END
