// What bodies ask of one job.
#pragma once

#include "api/shared/owned.h"
#include "api/shared/outcome.h"

namespace zorp10 {

inline constexpr std::size_t job_id_size = 64; // with the NUL

// One attribute of a job. A reply without a value says that it has none.
struct JobValue {
    TessaryResult result;
    Text text; // NULL: it has none, or the read has failed, whatever that has brought
};

// The public operation, unless the body names another of its layers.
inline JobValue job_value(TessarySessionHandle *session, const char *job_id, const char *key,
                          decltype(JOBM_getJobAttribute) *read = JOBM_getJobAttribute)
{
    Text text;
    const TessaryResult result = ask(read, session, job_id, key, text.out());
    return {result, failed(result) ? nullptr : std::move(text)};
}

} // namespace zorp10
