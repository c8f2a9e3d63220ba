// Where the resource files of jobs lie, and plain answers for job analysis, external modules and discarding pages.
#pragma once

#include "files.h"
#include "jobs.h"

namespace printserver {

class JobResources : public Service {
public:
    JobResources(PrintServer &server, Jobs &jobs, Files &files);

    // As file transfer names it. It is the client that makes it, with its first upload.
    static std::string folder_of(const std::string &job_id);
};

} // namespace printserver
