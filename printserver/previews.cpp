#include "previews.h"

#include <numeric>
#include <utility>

namespace printserver {

Previews::Previews(PrintServer &server, Jobs &jobs, Files &files, Settings &settings, Printing &printing, JobActions &actions)
    : Service(server), jobs_(jobs), files_(files), settings_(settings), printing_(printing)
{
    teach_images();
    teach_pages();
    teach("JOBM_duplicateInvisible", [this, &actions](const Request &call) {
        const std::string copy = actions.duplicate(call.text("original_job_id"), {{"display hidden?", "yes"}});
        duplicates_[copy] = false;
        return reply(copy);
    });
    teach("JOBM_getPreflightResultFile", [this](const Request &call) {
        const std::string &id = jobs_.known(call.text("job_id"));
        if (call.number("generate")) preflight_results_[id] = keep(id, id + ": no faults");
        return reply(find_or_refuse(preflight_results_, id, TESSARY_RESULT_ITEM_NOT_FOUND));
    });
    teach("JOBM_performPreflightAction", [this](const Request &call) {
        const std::string &id = jobs_.known(call.text("job_id"));
        if (call.number("action") == PREFLIGHT_DELETE) preflight_results_.erase(id);
    });
    answer("JOBM_checkRipDuplication", reply(true));
    answer("JOBM_simulateRipError");

    actions.intercept(std::bind_front(&Previews::act, this));
    jobs_.on_removal([this](const std::string &id) { forget(id); });
}

void Previews::add_samples()
{
    constexpr std::int32_t usual = Settings::factory_default;
    settings_.add(0, {"OvColorMode", {"rerip"}, {{"CMYK", usual}, {"Gray"}}});
    settings_.add_text(0, "OvScale", "100", {"rerip"});
    settings_.add(0, {"OvResolution", {"rip"}, {{"600x600dpi", usual}, {"1200x600dpi"}, {"150x150dpi"}, {"300x300dpi"}}});
    settings_.add(0, {"RIPPreviewMode", {"rip"}, {{"NO", usual}, {"YES"}}});
}

void Previews::teach_images()
{
    teach({"JOBM_getPreviewFilename", "JOBM_getPreviewFilename2", "JOBM_getPreviewFilename3"}, [this](const Request &call) {
        const std::string &id = call.text("job_id");
        const std::string bytes = image(id, call.number("page_number"));
        const std::string path = keep(id, bytes);
        if (call.takes("checksum")) return reply(path, rotation(id), std::accumulate(bytes.begin(), bytes.end(), 0));
        return call.takes("rotation") ? reply(path, rotation(id)) : reply(path);
    });
    teach("JOBM_previewFirstPage2", [this](const Request &call) {
        const std::string &id = call.text("JobID");
        return reply(keep(id, image(id, 1)), rotation(id));
    });
    teach("JOBM_saveTempfile",
          [this](const Request &call) { return reply(keep(call.text("JobID"), files_.read(call.text("filepath")))); });
    teach("JOBM_sendThumbnailEvents", [this](const Request &) { sends_thumbnails_ = true; });
}

void Previews::teach_pages()
{
    const auto add_pages = [this](const std::string &id, std::int64_t more) {
        jobs_.set(id, "num pages", std::to_string(pages(id) + more));
    };
    teach("JOBM_getNumPages", [this](const Request &call) { return reply(pages(call.text("job_id"))); });
    teach("JOBM_deletePageRange",
          [=, this](const Request &call) { add_pages(call.text("job_id"), -pages_in_range(call, call.text("job_id"))); });
    teach("JOBM_insertPageRange", [=, this](const Request &call) {
        add_pages(call.text("destination_job_id"), pages_in_range(call, call.text("source_job_id")));
    });
}

std::int64_t Previews::pages(const std::string &id) const { return jobs_.number(id, "num pages", 1); }

// Both ends belong to it.
std::int64_t Previews::pages_in_range(const Request &call, const std::string &id) const
{
    const std::int64_t first = call.number("first_page_number"), last = call.number("last_page_number");
    return first >= 1 && first <= last && last <= pages(id) ? last - first + 1 : throw Refused{TESSARY_RESULT_BAD_PARAM};
}

std::int32_t Previews::rotation(const std::string &id) const { return static_cast<std::int32_t>(jobs_.number(id, "rotation")); }

// "page 2 in Gray". Whoever has asked for thumbnails gets it too.
std::string Previews::image(const std::string &id, std::int64_t page) const
{
    if (page < 1 || page > pages(id)) throw Refused{TESSARY_RESULT_BAD_PARAM};
    const std::string bytes = "page " + std::to_string(page) + " in " + jobs_.value(id, "OvColorMode").value_or("CMYK");
    if (sends_thumbnails_) push_event(thumbnail_message, 0, static_cast<std::int32_t>(page), 0, ended(bytes) + id);
    return bytes;
}

// Gives the path of a new file of the job's.
std::string Previews::keep(const std::string &id, std::string_view bytes)
{
    const std::string &path = kept_[jobs_.known(id)].emplace_back("/previews/" + std::to_string(++last_file_));
    files_.write(path, bytes);
    return path;
}

void Previews::forget(const std::string &id)
{
    for (const std::string &path : kept_[id]) files_.remove(path);
    kept_.erase(id);
    duplicates_.erase(id);
    preflight_results_.erase(id);
}

// An invisible duplicate is ripped in place.
bool Previews::act(const std::string &id, TessaryJobAction action)
{
    if (!duplicates_.contains(id)) return false;
    if (action == TESSARY_JOBACTION_CANCEL_PROCESSING && ending_ != Ending::never) end_rip(id, TESSARY_RESULT_CANCELED);
    if (action != TESSARY_JOBACTION_RIP) return false;
    duplicates_[id] = true;
    if (ending_ == Ending::at_once) end_rip(id, rip_result_);
    return true;
}

void Previews::end_rip(const std::string &id, std::int32_t result)
{
    if (!std::exchange(duplicates_.at(id), false)) return;
    if (result == TESSARY_RESULT_OK) printing_.rip(id);
    push_event(invisible_rip_message, 0, result, 0, ended(id));
}

void Previews::end_rips(Ending when, std::int32_t result)
{
    const auto held = lock();
    ending_ = when;
    rip_result_ = result;
}

void Previews::finish_rips()
{
    const auto held = lock();
    for (const std::string &id : duplicates()) end_rip(id, rip_result_);
}

std::vector<std::string> Previews::duplicates() const
{
    const auto held = lock();
    const auto ids = std::views::keys(duplicates_);
    return {ids.begin(), ids.end()};
}

} // namespace printserver
