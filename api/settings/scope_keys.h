// The keys of one scope of device 0, for bodies that treat a job's settings by their kind.
#pragma once

#include <zorp10/common.h>

ZORP_BEGIN

// Reads them in an attribute session of its own, and answers only for that session's open and close: a scope that can't be read
// has no keys. defaults may be NULL. Otherwise it gets one for each key, NULL where the server sent none, and stays as it is
// when there are no keys. A key may be NULL. Release both lists with freeStringList and the count, also after a failed close.
TessaryResult get_interesting_keys2(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count,
                                    const char *scope);

ZORP_END
