#pragma once

#include <zorp10/common.h>

namespace zorp10::containers {

enum class Report : int32 { batch_status = 2, merged_document_refresh = 3 };

// Tells other programs of a change, through the connection's event channel. Nobody learns whether it went out.
void report(TessarySessionHandle *session, Report kind, const char *job_id);

} // namespace zorp10::containers
