// Reading all jobs in one call.
#pragma once

#include <functional>

#include "api/shared/owned.h"

namespace zorp10 {

// Counts the jobs, makes a buffer for each, and has list() fill them with one of the page calls. Its count is that of ids, so an
// array that comes with them can share ids.count_out(). Without jobs list() isn't called, nor for more than a reply can hold:
// that is TESSARY_RESULT_PROTOCOL_ERROR. When list() fails, ids is as it left them.
TessaryResult list_all_jobs(TessarySessionHandle *session, OwnedArray<char *> &ids,
                            const std::function<TessaryResult(char **buffers, int32 *count)> &list,
                            TessaryResult for_negative_count = TESSARY_RESULT_OK);

} // namespace zorp10
