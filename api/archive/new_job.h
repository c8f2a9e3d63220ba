#pragma once

#include "api/archive/local_disk.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"

namespace zorp10::archive {

// For a step whose new job is needed afterwards: a success that names none isn't one.
inline TessaryResult with_job(TessaryResult result, const char *new_id)
{
    return !failed(result) && is_blank(new_id) ? TESSARY_RESULT_PROTOCOL_ERROR : result;
}

} // namespace zorp10::archive
