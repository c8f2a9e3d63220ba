// Archives of jobs. Each is a directory of the file store with the job's source and a file of its attributes; one for a client
// waits there to be fetched, and goes with its job.
#pragma once

#include "printing.h"

namespace printserver {

class Archive : public Service {
public:
    Archive(PrintServer &server, Jobs &jobs, Files &files, Printing &printing);

private:
    Reply prepare(const Request &call);
    void finalize(const Request &call);
    Reply unarchive(const std::string &directory);
    Reply list(const Request &call) const;

    std::string source_in(const std::string &directory) const;
    Attributes attributes_in(const std::string &directory) const;

    Jobs &jobs_;
    Files &files_;
    Printing &printing_;
    std::map<std::string, std::string> prepared_;         // each job's last directory
    std::map<std::string, std::string> finalized_;        // the one that has the data of a job which has lost its own
    std::multimap<std::string, std::string> for_clients_; // all that were prepared for one
    int last_number_ = 0;
};

} // namespace printserver
