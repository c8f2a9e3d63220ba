/*
 * Makes files for container jobs and merged documents out of child jobs, and reads and changes the
 * layout of containers. A layout has two sources: the job's own data and, once it has been
 * updated, an entry in layouts_ that hides them. Replacing the source data or removing the job
 * drops that entry.
 */
#include "containers.h"

#include <sstream>

namespace printserver {

Containers::Containers(PrintServer &server, Jobs &jobs, Files &files, Printing &printing, Settings &settings)
    : Service(server), jobs_(jobs), files_(files), printing_(printing), settings_(settings)
{
    teach("JOBM_createContainerJobFile", [this](const Request &call) {
        const auto children = call.texts("child_job_ids");
        for (const std::string &id : children) jobs_.known(id);
        return new_file(call.text("layout_data"), children.size(), "part-");
    });
    teach("JOBM_createMergedDocumentFile", [this](const Request &call) {
        const auto children = call.texts("child_job_ids");
        return new_file(merged(children), children.size(), "");
    });
    teach("JOBM_updateMergedDocumentJob",
          [this](const Request &call) { printing_.set_data(container(call), merged(call.texts("updated_child_ids"))); });

    teach("JOBM_getContainerLayout", [this](const Request &call) {
        const std::string &id = container(call);
        // An updated layout wins over the job's data. contains() is asked first because [] would
        // add an empty layout for a job that has none.
        return reply(layouts_.contains(id) ? layouts_[id] : printing_.data(id));
    });
    // Only the entry in layouts_ changes; the job's data stay as they were.
    teach("JOBM_updateContainerLayout",
          [this](const Request &call) { layouts_[container(call)] = call.text("new_layout_data"); });
    // Without this, layouts of removed jobs would pile up.
    jobs_.on_removal([this](const std::string &id) { layouts_.erase(id); });

    teach("JOBM_updateSourceData", [this](const Request &call) {
        printing_.set_data(call.text("JobID"), files_.read(call.text("remote_file")));
        // An older layout would otherwise go on hiding the data just set.
        layouts_.erase(call.text("JobID"));
    });
}

void Containers::add_samples()
{
    settings_.add_text(0, "collate", "yes", {"containerpriority"});
    settings_.add_text(0, "staple", "none", {"containeronly"});
    settings_.add_text(0, "toner saving", "no", {"childpriority"});
}

// Each tag ends with its child's position in hexadecimal.
Reply Containers::new_file(const std::string &bytes, std::size_t children, const std::string &tag_prefix)
{
    // The number of tags so far is the next child's position, from 0. With the prefix "part-" the
    // eleventh child gets "part-a"; without one the seventeenth gets "10".
    std::vector<std::string> tags;
    while (tags.size() < children) tags.push_back((std::ostringstream() << tag_prefix << std::hex << tags.size()).str());
    const std::string path = "/containers/" + std::to_string(++last_file_);
    files_.write(path, bytes);
    return reply(tags, path);
}

std::string Containers::merged(const std::vector<std::string> &ids)
{
    std::string document;
    // The data are joined in the order given, with nothing between them. An id that stands twice
    // adds its data twice, and no ids give an empty document.
    for (const std::string &id : ids) document += printing_.data(id);
    return document;
}

const std::string &Containers::container(const Request &call) const
{
    const std::string &id = call.text("JobID");
    // Gives back the id from the call if that job has a containerJob value, and refuses the call
    // otherwise, so handlers can use the result without a further check.
    return jobs_.value(id, "containerJob") ? id : throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
}

} // namespace printserver
