#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

// A list of one job, for the calls that take several. The ID may be NULL.
class OneJob {
public:
    explicit OneJob(const char *job_id) : id_(copy_of(job_id)) {}
    operator char **() { return &entry_; }

private:
    const Text id_;
    char *entry_ = id_.get();
};

} // namespace zorp10
