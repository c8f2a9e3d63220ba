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

TessaryResult discard_raster(TessarySessionHandle *session, const char *container)
{
    const auto discard = [&] {
        return JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_REMOVE_RASTER, container, nullptr);
    };
    // The frame repeats no action that was cut, but this one does no harm twice.
    const TessaryResult first = discard();
    return failure_if_unknown(first == TESSARY_RESULT_CONNECTION_FAILED ? discard() : first);
}

TessaryResult Settings::capture(TessarySessionHandle *session, const char *scope, const char *job_id)
{
    const ScopeKeys listed = read_scope_keys(session->server_handle, scope, false);
    if (is_unknown(listed.listing)) return listed.listing;
    for (const char *const key : listed.keys) {
        if (!key) continue;
        const auto [read, value] = job_value(session, job_id, key);
        if (is_unknown(read)) return read;
        if (is_blank(value.get())) continue;
        if (std::ranges::find(settings_, key, &Setting::key) == settings_.end()) settings_.push_back({key, value.get()});
    }
    return TESSARY_RESULT_OK;
}

TessaryResult Settings::write_on(TessarySessionHandle *session, const char *job_id) const
{
    if (settings_.empty()) return TESSARY_RESULT_OK;
    ListBuilder list;
    for (const auto &[key, value] : settings_) list.add(key.c_str(), value.c_str());
    return JOBM_setJobAttributes(session, job_id, list.finish().get(), nullptr);
}

TessaryResult Inheritance::gather(TessarySessionHandle *session, const Children &children)
{
    for (const Child &child : children) {
        TessaryResult read = container_priority_.capture(session, container_priority, child.id);
        if (!failed(read)) read = container_only_.capture(session, container_only, child.id);
        if (!failed(read)) read = child_priority_.capture(session, child_priority, child.id);
        if (failed(read)) return read;
    }
    return TESSARY_RESULT_OK;
}

TessaryResult Inheritance::write_on(TessarySessionHandle *session, const char *container)
{
    TessaryResult refusal = TESSARY_RESULT_OK;
    for (const Settings *const settings : {&container_priority_, &container_only_, &child_priority_}) {
        const TessaryResult written = settings->write_on(session, container);
        if (is_unknown(written)) return written;
        if (settings == &container_only_ && !failed(written)) moved_ = container_only_;
        refusal = first_failure(refusal, written);
    }
    return refusal;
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

Settings ChildWriter::capture(const char *child, const char *scope)
{
    Settings own;
    if (!failed(result_)) note(own.capture(session_, scope, child));
    return own;
}

// Even an empty value is the child's own, and one that the server refuses to read may be.
void ChildWriter::fill_gaps(const char *child, const Settings &offered)
{
    for (const auto &[key, value] : offered) {
        if (failed(result_)) return;
        const JobValue own = job_value(session_, child, key.c_str());
        note(own.result);
        if (!own.text && !failed(failure_unless_none(own.result))) set(child, key.c_str(), value.c_str());
    }
}

void ChildWriter::note(TessaryResult step) { result_ = failure_if_unknown(step); }

} // namespace zorp10::containers
