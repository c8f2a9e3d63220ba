// What the server does for containers: their files, layouts and merged documents. The grouping itself is the client's work.
#pragma once

#include "printing.h"
#include "settings.h"

namespace printserver {

class Containers : public Service {
public:
    Containers(PrintServer &server, Jobs &jobs, Files &files, Printing &printing, Settings &settings);
    // A key for each of the three scopes by which a container shares settings: "collate" is the container's to decide, "staple"
    // only the container's, and "toner saving" the child's.
    void add_samples() override;

private:
    Reply new_file(const std::string &bytes, std::size_t children, const std::string &tag_prefix);
    std::string merged(const std::vector<std::string> &ids);
    const std::string &container(const Request &call) const;

    Jobs &jobs_;
    Files &files_;
    Printing &printing_;
    Settings &settings_;
    std::map<std::string, std::string> layouts_; // those that were replaced; a job file is its layout
    int last_file_ = 0;
};

} // namespace printserver
