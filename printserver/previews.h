// The pages of jobs: their count and their images, invisible duplicates, and preflight. A job has as many pages as its attribute
// "num pages" says, or one. An image is a line of text that tells what it was made of, and goes with its job.
#pragma once

#include "job_actions.h"
#include "settings.h"

namespace printserver {

class Previews : public Service {
public:
    static constexpr std::int32_t thumbnail_message = 68510;
    static constexpr std::int32_t invisible_rip_message = 68849;

    Previews(PrintServer &server, Jobs &jobs, Files &files, Settings &settings, Printing &printing, JobActions &actions);
    // On device 0: "OvColorMode" and "OvScale" in the scope "rerip", "OvResolution" and "RIPPreviewMode".
    void add_samples() override;

    // When the RIP of an invisible duplicate ends. At first at once, and well.
    enum class Ending {
        at_once,
        late, // at finish_rips(), or when it is asked to stop
        never
    };
    void end_rips(Ending when, std::int32_t result = TESSARY_RESULT_OK);
    void finish_rips();

    std::vector<std::string> duplicates() const; // the invisible ones that are there

private:
    void teach_images();
    void teach_pages();

    std::int64_t pages(const std::string &id) const;
    std::int64_t pages_in_range(const Request &call, const std::string &id) const;
    std::int32_t rotation(const std::string &id) const;
    std::string image(const std::string &id, std::int64_t page) const;
    std::string keep(const std::string &id, std::string_view bytes);
    void forget(const std::string &id);

    bool act(const std::string &id, TessaryJobAction action);
    void end_rip(const std::string &id, std::int32_t result);

    Jobs &jobs_;
    Files &files_;
    Settings &settings_;
    Printing &printing_;
    std::map<std::string, std::vector<std::string>> kept_; // the paths of each job's files
    std::map<std::string, bool> duplicates_;               // true: its RIP hasn't ended
    std::map<std::string, std::string> preflight_results_; // by job
    int last_file_ = 0;
    bool sends_thumbnails_ = false;
    Ending ending_ = Ending::at_once;
    std::int32_t rip_result_ = TESSARY_RESULT_OK;
};

} // namespace printserver
