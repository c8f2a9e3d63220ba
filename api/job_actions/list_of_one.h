#pragma once

namespace zorp10 {

// A list of one job, for the calls that take several and only read them. The ID may be NULL, and has to outlive this. It isn't
// copied, so that a body that has run out of memory can still delete a job.
class ListOfOne {
public:
    explicit ListOfOne(const char *job_id) : entry_(const_cast<char *>(job_id)) {}
    operator char **() { return &entry_; }

private:
    char *entry_;
};

} // namespace zorp10
