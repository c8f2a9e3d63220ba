#pragma once

#include <zorp10/server.h>

namespace zorp10 {

// The record that even the oldest server has, for a fallback: one call, neither traced nor repeated. After result 0 the record
// is there; a server that sends none gives TESSARY_RESULT_PROTOCOL_ERROR.
TessaryResult read_server_info(TessaryServerHandle *server, TessaryServerInfo **info);

} // namespace zorp10
