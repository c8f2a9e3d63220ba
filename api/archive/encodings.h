// The texts of an archive that depend on how the server encodes its own.
#pragma once

#include <string>

#include "api/shared/owned.h"

namespace zorp10::archive {

// Whether the server sends the texts of jobs over this connection in UTF-8.
bool speaks_utf8(TessaryServerHandle *server);

// The title in UTF-8. NULL: the server can't help, and it has to do as it is.
Text title_in_utf8(TessaryServerHandle *server, const char *title, bool is_utf8_already);

// Sets the job's "UTF8 archive path".
TessaryResult record_utf8_path(TessarySessionHandle *session, const char *job_id, const std::string &path);

} // namespace zorp10::archive
