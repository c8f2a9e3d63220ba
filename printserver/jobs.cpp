#include "jobs.h"

#include <set>

#include "sessions.h"

namespace printserver {
namespace {

bool is_selected(const Attributes &job, const Attributes &selection)
{
    return std::ranges::all_of(selection.entries,
                               [&](const Attribute &wanted) { return !wanted.value || job.value(wanted.key) == wanted.value; });
}

// Gives the change as it is announced: with the values that its entries have now.
Attribute merge_entry(Attribute &entry, const Attribute &change)
{
    if (change.value || !change.nested) entry.value = change.value;
    entry.locked = change.locked;
    Attribute announced{entry.key, entry.value, std::nullopt, entry.locked};
    if (!change.nested) return announced;

    if (!entry.nested) entry.nested.emplace();
    announced.value = entry.value.value_or(""); // none would tell of a removal
    announced.nested.emplace();
    std::vector<Attribute> &entries = entry.nested->entries;
    std::unordered_map<std::string, std::size_t> places; // a nested list may be long: a job's children, or its pages
    for (std::size_t i = 0; i < entries.size(); ++i) places.emplace(entries[i].key, i);
    for (const Attribute &below : change.nested->entries) {
        const auto [place, is_new] = places.emplace(below.key, entries.size());
        if (is_new) entries.push_back({below.key});
        announced.nested->entries.push_back(merge_entry(entries[place->second], below));
    }
    return announced;
}

} // namespace

Jobs::Jobs(PrintServer &server) : Service(server)
{
    teach("JOBM_lockJobList", &Jobs::lock_list);
    teach("JOBM_unlockJobList", [this](const Request &call) { locked_lists_.erase(call.session()); });
    teach("JOBM_getNumJobs", [this](const Request &call) { return reply(list_for(call).size()); });
    teach({"JOBM_getJobList", "JOBM_getJobListWithAttributes", "JOBM_getJobListWithSelectedAttributes"}, &Jobs::page);

    teach("JOBM_getJobAttribute", [this](const Request &call) { return reply(value(call.text("job_id"), call.text("key"))); });
    teach("JOBM_getJobAttributes", [this](const Request &call) { return reply(job(call.text("job_id")).attributes); });
    teach("JOBM_setJobAttribute",
          [this](const Request &call) { set(call.text("job_id"), call.text("key"), call.optional_text("value")); });
    teach("JOBM_setJobAttributes",
          [this](const Request &call) { merge(call.text("job_id"), call.attributes("attributes").value_or(Attributes())); });
    teach("JOBM_deleteJobsWithSelectedAttributes", &Jobs::delete_selected);

    answer({"JOBM_applyLPSettings", "JOBM_deletePreparse", "JOBM_registerMask", "JOBM_getInitialJobEvents"});
    answer("JOBM_checkConstraint", reply(std::nullopt, std::nullopt, std::nullopt));
    answer({"JOBM_getDocumentSetting", "JOBM_revertValueToDocumentSetting"}, reply("default"));
    answer("JOBM_getJobKeyAttributes", reply(Attributes{{"source", "document"}}));
    answer("JOBM_getVKTVersion", reply("3.85"));
}

void Jobs::add_samples()
{
    const auto sample = [this](const char *title, const char *status, const char *size) {
        add({{"title", title}, {"status", status}, {"size", size}, {"device index", "0"}});
    };
    sample("Spring catalogue", "done printing", "18350080");
    sample("Wedding invitations", "done ripping", "2411520");
    sample("Lunch menu", "done spooling", "86016");
}

std::string Jobs::add(Attributes attributes, std::optional<std::string> id)
{
    const auto held = lock();
    const auto added = std::make_shared<Job>(Job{id ? *id : new_id(), std::move(attributes)});
    if (!by_id_.emplace(added->id, added).second) throw Refused{TESSARY_RESULT_BAD_PARAM};
    list_.push_back(added);
    push({JobMessage::new_job, job_data(added->id, added->attributes)});
    return added->id;
}

std::string Jobs::new_id()
{
    for (;;)
        if (std::string id = "job." + std::to_string(++last_number_); !has(id)) return id;
}

Jobs::Job &Jobs::job(const std::string &id) const { return *find_or_refuse(by_id_, id, TESSARY_RESULT_JOB_NOT_FOUND); }

bool Jobs::has(const std::string &id) const
{
    const auto held = lock();
    return by_id_.contains(id);
}

const std::string &Jobs::known(const std::string &id) const
{
    if (!has(id)) throw Refused{TESSARY_RESULT_JOB_NOT_FOUND};
    return id;
}

Attributes Jobs::attributes(const std::string &id) const
{
    const auto held = lock();
    return job(id).attributes;
}

std::optional<std::string> Jobs::value(const std::string &id, std::string_view key) const
{
    const auto held = lock();
    return job(id).attributes.value(key);
}

std::int64_t Jobs::number(const std::string &id, std::string_view key, std::int64_t otherwise) const
{
    const auto text = value(id, key);
    return text ? std::strtoll(text->c_str(), nullptr, 10) : otherwise;
}

std::vector<std::string> Jobs::ids(const Attributes &selection) const
{
    const auto held = lock();
    std::vector<std::string> selected;
    for (const auto &job : list_)
        if (is_selected(job->attributes, selection)) selected.push_back(job->id);
    return selected;
}

void Jobs::set(const std::string &id, const std::string &key, std::optional<std::string> value)
{
    merge(id, {{key, std::move(value)}});
}

void Jobs::merge(const std::string &id, const Attributes &changes)
{
    const auto held = lock();
    Attributes &attributes = job(id).attributes;
    Attributes announced;
    for (const Attribute &change : changes.entries) {
        const bool removes = !change.value && !change.nested;
        if (removes) attributes.erase(change.key);
        announced.entries.push_back(removes ? change : merge_entry(attributes[change.key], change));
    }
    if (announced.entries.empty()) return;
    const auto device = static_cast<std::int32_t>(number(id, "device index"));
    for (const JobMessage &message : single_changes(id, announced, device)) push(message);
    push({JobMessage::coalesced, job_data(id, announced), device});
}

void Jobs::reorder(const std::vector<std::string> &ids)
{
    const auto held = lock();
    std::set<std::string> moved;
    List in_order;
    for (const std::string &id : ids)
        if (moved.insert(known(id)).second) in_order.push_back(by_id_.at(id));
    auto next = in_order.begin();
    for (auto &place : list_)
        if (moved.contains(place->id)) place = *next++;
}

void Jobs::remove(const std::string &id)
{
    const auto held = lock();
    const auto gone = by_id_.at(known(id));
    by_id_.erase(gone->id);
    std::erase(list_, gone);
    push({JobMessage::deleted, job_data(gone->id)});
    for (const Removal &hook : removal_hooks_) hook(gone->id);
}

void Jobs::on_removal(Removal hook)
{
    const auto held = lock();
    removal_hooks_.push_back(std::move(hook));
}

bool Jobs::push(const JobMessage &message) { return server.push(message.code, 0, message.value, message.index, &message.data); }

void Jobs::lock_list(const Request &call)
{
    std::erase_if(locked_lists_, [this](const auto &locked) { return !server.sessions().is_open(locked.first); });
    locked_lists_[call.session()] = list_;
}

const Jobs::List &Jobs::list_for(const Request &call) const
{
    const auto locked = locked_lists_.find(call.session());
    return locked == locked_lists_.end() ? list_ : locked->second;
}

Reply Jobs::page(const Request &call) const
{
    const auto selection = call.takes("selected_attributes") ? call.attributes("selected_attributes") : std::nullopt;
    const bool restricts = selection && !is_selected({}, *selection);
    const std::int64_t max = call.number("max");
    const std::int64_t room = max > 0 ? std::min(max, call.number("num_jobs")) : call.number("num_jobs");
    const std::int64_t skip = std::max<std::int64_t>(call.number("skip"), 0);

    std::vector<std::string> ids;
    std::vector<Attributes> lists;
    std::int64_t to_pass = restricts ? skip : 0; // of the selected jobs; where all are, the page's place is known
    for (const auto &job : list_for(call) | std::views::drop(skip - to_pass)) {
        if (std::ssize(ids) >= room) break;
        if (restricts && (!is_selected(job->attributes, *selection) || to_pass-- > 0)) continue;
        ids.push_back(job->id);
        if (call.takes("attributes")) lists.push_back(job->attributes.masked(selection));
    }
    return call.takes("attributes") ? reply(ids, lists) : reply(ids);
}

void Jobs::delete_selected(const Request &call)
{
    const auto selection = call.attributes("selected_attributes");
    if (!selection) throw Refused{TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL};
    for (const std::string &id : ids(*selection))
        if (has(id)) remove(id); // it may have gone with an earlier one
}

} // namespace printserver
