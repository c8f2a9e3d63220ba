// What bodies ask of one job.
#pragma once

#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/texts.h"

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

// Several attributes of a job, for a body to which a refusal means that there is no value. Look at result() before building on
// any of them.
class JobReader {
public:
    JobReader(TessarySessionHandle *session, const char *job_id, decltype(JOBM_getJobAttribute) *read = JOBM_getJobAttribute)
        : session_(session), job_id_(job_id), read_(read)
    {
    }

    Text value(const char *key)
    {
        if (failed(result_)) return nullptr;
        JobValue read = job_value(session_, job_id_, key, read_);
        result_ = failure_if_unknown(read.result);
        return std::move(read.text);
    }
    TessaryResult result() const { return result_; } // of the read of which nothing is known; none follows it

private:
    TessarySessionHandle *const session_;
    const char *const job_id_;
    decltype(JOBM_getJobAttribute) *const read_;
    TessaryResult result_ = TESSARY_RESULT_OK;
};

// The result of a duplication. What a body does to the copy mustn't befall the user's job, so the original's ID counts as none.
inline TessaryResult with_duplicate(TessaryResult result, const char *duplicate_id, const char *original_id)
{
    return with_output(result, !is_blank(duplicate_id) && !are_equal(duplicate_id, original_id));
}

} // namespace zorp10
