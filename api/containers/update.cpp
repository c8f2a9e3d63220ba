// Other children for a container, or none any more.
#include <unordered_set>

#include "api/containers/contents.h"
#include "api/containers/reports.h"
#include "api/containers/source.h"
#include "api/containers/steps.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"

using namespace zorp10;
using namespace zorp10::containers;

namespace {

// The IDs of those that aren't among the others, the last one first.
std::vector<const char *> without(const Children &children, const Children &others)
{
    std::unordered_set<std::string_view> known;
    for (const Child &other : others) known.insert(other.id);
    std::vector<const char *> ids;
    for (auto child = children.rbegin(); child != children.rend(); ++child)
        if (!known.contains(child->id)) ids.push_back(child->id);
    return ids;
}

// The new list is written with the container's own text, which may be one that this library doesn't know. While another
// client's update has dropped the list there is no text, and that mustn't make an original container of it.
Text type_text(TessarySessionHandle *session, const char *container, const Contents &before)
{
    Text text = job_value(session, container, container_key).text;
    if (!text) text = copy_of(value_of(before.attributes.get(), container_key));
    return text ? std::move(text) : new_text("");
}

TessaryResult drop_list(TessarySessionHandle *session, const char *container)
{
    forbid_repetition(); // another run would find no container, or take the new children for the old ones
    return JOBM_setJobAttribute(session, container, container_key, nullptr, nullptr);
}

// The server merges lists by their keys, so the old one has to go first.
TessaryResult replace_list(TessarySessionHandle *session, const char *container, const char *type, const Contents &before,
                           const Children &children)
{
    const AttributeList list = container_attribute(type, children);
    const TessaryAttributes *const old_entries = nested_of(before.attributes.get(), container_key);
    const AttributeList old_list = ListBuilder().add(container_key, type, false, copy_of(old_entries)).finish();

    if (const TessaryResult dropped = drop_list(session, container); failed(dropped) || children.empty()) return dropped;
    const TessaryResult written = JOBM_setJobAttributes(session, container, list.get(), nullptr);
    if (is_out_of_reach(written)) drop_list(session, container); // it may have arrived all the same
    if (failed(written)) JOBM_setJobAttributes(session, container, old_list.get(), nullptr);
    return written;
}

// Marks the children that join and leave, and shares an original container's settings with them. Those that stay aren't written.
class Exchange {
public:
    Exchange(TessarySessionHandle *session, const char *container, const Children &before, const Children &after)
        : session_(session), container_(container), joining_(without(after, before)), leaving_(without(before, after))
    {
    }

    // moved: what the container has taken from those that join.
    TessaryResult mark(const Settings &moved = {})
    {
        for (const char *const child : joining_) {
            writer_.set(child, child_key, container_);
            writer_.take_away(child, moved);
        }
        for (const char *const child : leaving_) writer_.set(child, child_key, nullptr);
        return writer_.result();
    }

    // For a container that has its settings already.
    TessaryResult mark_and_share()
    {
        const Settings imposed = Settings().capture(session_, container_priority, container_);
        const Settings offered = Settings().capture(session_, child_priority, container_);
        const Settings given_back = Settings().capture(session_, container_only, container_);
        for (const char *const child : joining_) {
            writer_.set(child, child_key, container_);
            if (failed(writer_.result())) break;
            const Settings own = Settings().capture(session_, container_only, child);
            writer_.give(child, imposed);
            writer_.take_away(child, own);
            fill_gaps(child, offered);
        }
        for (const char *const child : leaving_) {
            writer_.set(child, child_key, nullptr);
            writer_.give(child, given_back);
        }
        return writer_.result();
    }

private:
    // Even an empty value is the child's own, and one that can't be read may be.
    void fill_gaps(const char *child, const Settings &offered)
    {
        for (const auto &[key, value] : offered) {
            if (failed(writer_.result())) return;
            Text own;
            const TessaryResult read = JOBM_getJobAttribute(session_, child, key.c_str(), own.out(), nullptr);
            if (is_conclusive(read) && !own) writer_.set(child, key.c_str(), value.c_str());
        }
    }

    TessarySessionHandle *session_;
    const char *container_;
    std::vector<const char *> joining_;
    std::vector<const char *> leaving_;
    ChildWriter writer_{session_};
};

// What was made of the old children is out of date.
void renew(TessarySessionHandle *session, const char *container, TessaryContainerJobType type)
{
    stamp(session, container);
    if (type == TESSARY_CJTYPE_BATCH_LIST) return;
    JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_REMOVE_RASTER, container, nullptr);
    if (type != TESSARY_CJTYPE_MERGE_DOC) return;
    for (const char *const key : {"cached preview image", "preview attempted?", "first page preview available?"})
        JOBM_setJobAttribute(session, container, key, nullptr, nullptr);
    report(session, Report::merged_document_refresh, container);
}

} // namespace

TessaryResult trpc_blocking_JOBM_updateContainerJob(TessarySessionHandle *session, char **child_job_ids, char **child_job_tags,
                                                    int32 n_jobs, const char *jobfile, const char *container_job_id,
                                                    TessaryNBTicket *)
{
    const char *const container = container_job_id;
    const auto children = children_from(child_job_ids, child_job_tags, n_jobs);
    if (!children) return TESSARY_RESULT_BAD_PARAM;

    Contents before;
    if (const TessaryResult read = before.read(session, container); failed(read)) return read;
    if (!before.find_children()) return TESSARY_RESULT_ITEM_NOT_FOUND;
    const Text text = type_text(session, container, before);
    const TessaryContainerJobType type = type_named(text.get());
    Exchange exchange(session, container, before.children, *children);

    if (jobfile)
        if (const TessaryResult replaced = replace_source(session, container, type, jobfile); failed(replaced)) return replaced;
    if (const TessaryResult listed = replace_list(session, container, text.get(), before, *children); failed(listed))
        return listed;

    // An original container without children is filled like a new one.
    const bool has_settings = type == TESSARY_CJTYPE_ORIGINAL && !before.children.empty();
    Inheritance inheritance;
    if (type == TESSARY_CJTYPE_ORIGINAL && !has_settings) inheritance.gather(session, *children);
    const TessaryResult inherited = inheritance.write_on(session, container);

    const TessaryResult marked = has_settings ? exchange.mark_and_share() : exchange.mark(inheritance.moved());
    if (failed(marked)) return marked;
    renew(session, container, type);
    return inherited;
}

TessaryResult trpc_blocking_JOBM_removeContainer(TessarySessionHandle *session, const char *JobID, boolean delete_container,
                                                 TessaryNBTicket *)
{
    int32 count = 0;
    OwnedArray<char *> children(&count);
    OwnedArray<char *> tags(&count);
    JOBM_getContainerContents(session, JobID, children.out(), tags.out(), &count, nullptr);
    if (count < 1) return TESSARY_RESULT_ACTION_NOT_SUPPORTED;

    // Every step is made, and the last failure is the one to tell.
    TessaryResult result = drop_list(session, JobID);
    for (const char *const child : children)
        result = first_failure(JOBM_setJobAttribute(session, child, child_key, nullptr, nullptr), result);
    if (!delete_container) return result;
    return first_failure(JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_DELETE, JobID, nullptr), result);
}
