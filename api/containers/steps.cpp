#include "api/containers/steps.h"

#include <cstdio>

#include "api/jobs/single_job.h"
#include "api/settings/scope_keys.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"

namespace zorp10::containers {

bool all_there(char **texts, int32 count)
{
    return count < 1 || (texts && std::ranges::all_of(elements(texts, count), std::identity()));
}

std::optional<Children> children_from(char **ids, char **tags, int32 count)
{
    if (!all_there(ids, count) || !all_there(tags, count)) return std::nullopt;
    Children children;
    for (int32 i = 0; i < count; ++i) children.push_back({.tag = tags[i], .id = ids[i]});
    return children;
}

void stamp(TessarySessionHandle *session, const char *container)
{
    uint32 seconds = 0;
    uint32 microseconds = 0;
    trpc_blocking_SERVER_getTimeOfDay(session->server_handle, &seconds, &microseconds, nullptr);
    char text[64];
    std::snprintf(text, sizeof text, "%u:%06u", seconds, microseconds);
    JOBM_setJobAttribute(session, container, "OvJobEditorCreated", text, nullptr);
}

Settings &Settings::capture(TessarySessionHandle *session, const char *scope, const char *job_id)
{
    OwnedArray<char *> keys;
    get_interesting_keys2(session->server_handle, keys.out(), nullptr, keys.count_out(), scope);
    for (const char *const key : keys) {
        const Text value = key ? job_value(session, job_id, key).text : nullptr;
        if (is_blank(value.get())) continue;
        if (std::ranges::find(settings_, key, &Setting::key) == settings_.end()) settings_.push_back({key, value.get()});
    }
    return *this;
}

TessaryResult Settings::write_on(TessarySessionHandle *session, const char *job_id) const
{
    if (settings_.empty()) return TESSARY_RESULT_OK;
    ListBuilder list;
    for (const auto &[key, value] : settings_) list.add(key.c_str(), value.c_str());
    return JOBM_setJobAttributes(session, job_id, list.finish().get(), nullptr);
}

void Inheritance::gather(TessarySessionHandle *session, const Children &children)
{
    for (const Child &child : children) {
        container_priority_.capture(session, container_priority, child.id);
        container_only_.capture(session, container_only, child.id);
        child_priority_.capture(session, child_priority, child.id);
    }
}

TessaryResult Inheritance::write_on(TessarySessionHandle *session, const char *container)
{
    const TessaryResult first = container_priority_.write_on(session, container);
    const TessaryResult second = container_only_.write_on(session, container);
    const TessaryResult third = child_priority_.write_on(session, container);
    if (!failed(second)) moved_ = container_only_;
    return first_failure(first, first_failure(second, third));
}

void ChildWriter::set(const char *child, const char *key, const char *value)
{
    if (!failed(result_)) note(JOBM_setJobAttribute(session_, child, key, value, nullptr));
}

void ChildWriter::give(const char *child, const Settings &settings)
{
    if (!failed(result_)) note(settings.write_on(session_, child));
}

void ChildWriter::take_away(const char *child, const Settings &settings)
{
    for (const auto &setting : settings) set(child, setting.key.c_str(), nullptr);
}

void ChildWriter::note(TessaryResult written)
{
    if (is_out_of_reach(written)) result_ = written;
}

} // namespace zorp10::containers
