// The texts of an archive that depend on how the server encodes its own.
#pragma once

#include <string>

#include "api/shared/owned.h"

namespace zorp10::archive {

// Whether the server sends the texts of jobs over this connection in UTF-8. One that refuses to tell doesn't.
struct Utf8Texts {
    TessaryResult result = TESSARY_RESULT_OK; // a failure: nothing is known
    bool are_sent = false;
};
Utf8Texts ask_for_utf8(TessaryServerHandle *server);

// The title in UTF-8; it stays NULL when the server can't help, and then the title has to do as it is. It is a failure when
// nothing is known of a step that might have changed it.
TessaryResult title_in_utf8(TessaryServerHandle *server, const char *title, const Utf8Texts &utf8, Text &converted);

// Sets the job's "UTF8 archive path".
TessaryResult record_utf8_path(TessarySessionHandle *session, const char *job_id, const std::string &path);

} // namespace zorp10::archive
