// The record behind a connected server handle and the link by which the core finds it.
#pragma once

#include "services/connection_state.h"

namespace zorp10 {

// False, with nothing changed: the application has given the connection up.
bool change_state(tshx *record, ConnectionState state);

// Links the handle to a record, the existing one or a new one with its defaults, and gives that record. The handle's
// earlier host buffer is released, unless it already links to the existing record; hostname may be the text in it.
// Without a handle or a host text nothing is linked. NULL: no memory, and nothing has changed.
tshx *create_or_set_new_tshx(TessaryServerHandle *handle, const char *hostname, const char *protocol, tshx *existing, int32 port);

// From now on nobody finds the record through the handle. Comes before its release.
void unlink_tshx(TessaryServerHandle *handle);
void release_tshx(tshx *record); // with everything it owns

} // namespace zorp10
