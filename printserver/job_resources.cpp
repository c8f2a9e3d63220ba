#include "job_resources.h"

namespace printserver {

namespace {
constexpr char all_resources[] = "/not-scsi0/resources/";
}

JobResources::JobResources(PrintServer &server, Jobs &jobs, Files &files) : Service(server)
{
    teach("JOBM_getJobResourcePath", [&jobs, &files](const Request &call) {
        const std::string &id = jobs.known(call.text("JobID"));
        files.make_folder(all_resources);
        return reply(folder_of(id));
    });

    answer({"JOBM_startAnalysis", "JOBM_cancelAnalysis", "JOBM_revertAnalysis"});
    answer("JOBM_getAnalysisError", reply("A font is missing."));
    answer("JOBM_discardPages", reply(12, "page-12"));

    answer({"JOBM_startExternalModules", "JOBM_cancelExternalModules", "JOBM_revertExternalModuleActions"});
    answer("JOBM_externalModuleSetup");
    teach("JOBM_externalModuleSetup2", [](const Request &call) { return reply(call.text("input_data")); });
}

std::string JobResources::folder_of(const std::string &job_id) { return all_resources + job_id; }

} // namespace printserver
