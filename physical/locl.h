// Remote calls of the LOCL family that only bodies written by hand make.
#pragma once

#include <zorp10/locl.h>

// Declares calls that look up strings by key within a session bound to a device index, a locale
// and an encoding. openSession fills the handle that the lookups use, and closeSession ends it, so
// lookups belong between the two. To use another locale, open another session, as the lookups take
// none.
ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_openSession(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
                                                           const char *locale, const char *encoding,
                                                           ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_getString(TessarySessionHandle *handle, const char *key, ZORP_NEW char **value,
                                                         ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_getStringWithContext(TessarySessionHandle *handle, const char *context,
                                                                    const char *key, ZORP_NEW char **value, ZORP_TICKET);

// num_keys goes in as the length of keys and comes out as the length of values. The single result
// covers the whole batch.
ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_getStrings(TessarySessionHandle *handle, ZORP_ARRAY(char *, keys, num_keys),
                                                          ZORP_NEW_ARRAY(char *, values, num_keys), ZORP_INOUT int32 *num_keys,
                                                          ZORP_TICKET);

// contexts and keys are parallel arrays under one count, so a context has to be repeated for each
// key that it applies to.
ZORP_PHYSICAL TessaryResult trpc_physical_LOCL_getStringsWithContext(TessarySessionHandle *handle,
                                                                     ZORP_ARRAY(char *, contexts, num_keys),
                                                                     ZORP_ARRAY(char *, keys, num_keys),
                                                                     ZORP_NEW_ARRAY(char *, values, num_keys),
                                                                     ZORP_INOUT int32 *num_keys, ZORP_TICKET);

ZORP_END
