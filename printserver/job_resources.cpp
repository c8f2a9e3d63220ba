#include "job_resources.h"

namespace printserver {

JobResources::JobResources(PrintServer &server, Jobs &jobs, Files &files) : Service(server)
{
    teach("JOBM_getJobResourcePath", [&jobs, &files](const Request &call) {
        const std::string folder = folder_of(jobs.known(call.text("JobID")));
        std::error_code ignored; // the client's own calls will tell of it
        std::filesystem::create_directories(files.place(folder).parent_path(), ignored);
        return reply(folder);
    });

    answer({"JOBM_startAnalysis", "JOBM_cancelAnalysis", "JOBM_revertAnalysis"});
    answer("JOBM_getAnalysisError", reply("A font is missing."));
    answer("JOBM_discardPages", reply(12, "page-12"));

    answer({"JOBM_startExternalModules", "JOBM_cancelExternalModules", "JOBM_revertExternalModuleActions"});
    answer("JOBM_externalModuleSetup");
    teach("JOBM_externalModuleSetup2", [](const Request &call) { return reply(call.text("input_data")); });
}

std::string JobResources::folder_of(const std::string &job_id) { return "/not-scsi0/resources/" + job_id; }

} // namespace printserver
