// Print data: the logical printers "hold" and "direct", the data of every job, and a job's way through the RIP and the engine.
// Whatever is given the ID of no job throws Refused with TESSARY_RESULT_JOB_NOT_FOUND.
#pragma once

#include <limits>

#include <zorp10/lp.h>

#include "files.h"
#include "job_log.h"
#include "jobs.h"

namespace printserver {

class Printing : public Service {
public:
    static constexpr std::int32_t backchannel = 68826; // the class of its messages

    Printing(PrintServer &server, Jobs &jobs, Files &files, JobLog &log);

    // The path of the job's data in the file store. A job that came another way gets an empty file. It goes with the job.
    std::string source(const std::string &id);
    std::string data(const std::string &id) { return files_.read(source(id)); }
    void set_data(const std::string &id, std::string_view bytes) { files_.write(source(id), bytes); }
    // As Jobs::add, for a job that comes with its data. It loses its "pagePreviews", whose images are another job's.
    std::string add_job(Attributes attributes, std::string_view data, std::optional<std::string> id = {});

    // Each takes the job through its statuses at once, with their events. A printed job gets an entry in the log.
    void rip(const std::string &id);   // "ripping", "done ripping"
    void print(const std::string &id); // "ripping" unless that is done, "printing", a backchannel message, "done printing"

    // From now on, data that would make a job larger is refused with TESSARY_RESULT_DISK_FULL.
    void limit_jobs_to(std::size_t bytes);

private:
    // What a session has sent so far, as its state.
    struct Submission {
        std::string id;
        TessaryInitialAction action;
        std::size_t size = 0;
        std::int32_t error = 0; // the first, which spoils the job
        bool ended = false;
        std::string results{}; // not yet read
    };

    void teach_sources();
    Reply open(const Request &call);
    Submission &submission(std::int32_t session);
    void add_data(Submission &job, const std::function<void()> &add);
    void append(Submission &job, std::string_view bytes);
    void end_data(Submission &job);
    Reply read_results(const Request &call);
    Submission end_session(const Request &call);
    void close(const Request &call);
    void discard(const Submission &job);

    Jobs &jobs_;
    Files &files_;
    JobLog &log_;
    std::map<std::string, std::string> sources_; // by job
    int last_source_ = 0;
    std::size_t room_ = std::numeric_limits<std::size_t>::max();
};

} // namespace printserver
