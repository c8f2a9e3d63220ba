#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

using ServerInfo = Owned<TessaryServerInfo, SERVER_freeInfo>;

// The record that even the oldest server has, for a fallback: one call, neither traced nor repeated. After result 0 the record
// is there; a server that sends none gives TESSARY_RESULT_PROTOCOL_ERROR.
TessaryResult read_server_info(TessaryServerHandle *server, ServerInfo &info);

} // namespace zorp10
