#pragma once

#include <zorp10/jobm.h>

namespace zorp10::containers {

// jobfile is the new source itself for a batch list, and otherwise its path on the server.
TessaryResult replace_source(TessarySessionHandle *session, const char *container, TessaryContainerJobType type,
                             const char *jobfile);

} // namespace zorp10::containers
