// Other children for a container, or none any more.
#include <unordered_set>

#include "api/containers/contents.h"
#include "api/containers/reports.h"
#include "api/containers/source.h"
#include "api/containers/steps.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"
#include "api/shared/same_connection.h"
#include "api/shared/session.h"
#include "api/shared/two_waits.h"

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

// Any read waits for a connection that is down. Nothing is sent while it stands.
TessaryResult await_connection(TessarySessionHandle *session, const char *container)
{
    if (SameConnection(session->server_handle).stands()) return TESSARY_RESULT_OK;
    return failure_if_unknown(job_value(session, container, container_key).result);
}

TessaryResult drop_list(TessarySessionHandle *session, const char *container)
{
    forbid_repetition(); // another run would find no container, or take the new children for the old ones
    return JOBM_setJobAttribute(session, container, container_key, nullptr, nullptr);
}

// The server merges lists by their keys, so one has to go before the other comes. In between the job is no container, and only
// this object knows its children.
class ChildList {
public:
    ChildList(TessarySessionHandle *session, const char *container, const char *type, const Contents &before)
        : session_(session), container_(container), type_(type),
          old_(ListBuilder().add(container_key, type, false, copy_of(nested_of(before.attributes.get(), container_key))).finish())
    {
    }

    // A failure leaves the old list.
    TessaryResult replace(const Children &children)
    {
        const AttributeList list = container_attribute(type_, children);
        const TessaryResult dropped = drop_list(session_, container_);
        if (is_unknown(dropped)) put_back();
        if (failed(dropped) || children.empty()) return dropped;

        const TessaryResult written = JOBM_setJobAttributes(session_, container_, list.get(), nullptr);
        may_be_new_ = !failed(written) || is_unknown(written);
        if (failed(written)) put_back();
        return written;
    }

    void put_back() const
    {
        roll_back(session_, JOBM_openSession, JOBM_closeSession, [this](TessarySessionHandle *session) {
            if (may_be_new_) drop_list(session, container_);
            return JOBM_setJobAttributes(session, container_, old_.get(), nullptr);
        });
    }

private:
    TessarySessionHandle *session_;
    const char *container_;
    const char *type_;
    AttributeList old_;
    bool may_be_new_ = false;
};

// Marks the children that join and leave, and shares an original container's settings with them. Those that stay aren't written.
class Exchange {
public:
    Exchange(TessarySessionHandle *session, const char *container, TessaryContainerJobType type, const Children &before,
             const Children &after)
        : session_(session), container_(container), after_(after), joining_(without(after, before)),
          leaving_(without(before, after)), is_original_(type == TESSARY_CJTYPE_ORIGINAL),
          has_settings_(is_original_ && !before.empty())
    {
    }

    // Touches no child. An original container without children is filled like a new one, and only that can be refused.
    TessaryResult prepare()
    {
        if (has_settings_) return capture_settings();
        if (!is_original_) return TESSARY_RESULT_OK;
        const TessaryResult gathered = inheritance_.gather(session_, after_);
        return failed(gathered) ? gathered : inheritance_.write_on(session_, container_);
    }

    TessaryResult mark()
    {
        ChildWriter writer(session_);
        for (const char *const child : joining_) {
            writer.set(child, child_key, container_);
            const Settings lost = has_settings_ ? writer.capture(child, container_only) : inheritance_.moved();
            writer.give(child, imposed_);
            writer.take_away(child, lost);
            writer.fill_gaps(child, offered_);
        }
        for (const char *const child : leaving_) {
            writer.set(child, child_key, nullptr);
            writer.give(child, given_back_);
        }
        return writer.result();
    }

private:
    TessaryResult capture_settings()
    {
        TessaryResult read = imposed_.capture(session_, container_priority, container_);
        if (!failed(read)) read = offered_.capture(session_, child_priority, container_);
        if (!failed(read)) read = given_back_.capture(session_, container_only, container_);
        return read;
    }

    TessarySessionHandle *session_;
    const char *container_;
    const Children &after_;
    std::vector<const char *> joining_;
    std::vector<const char *> leaving_;
    bool is_original_;
    bool has_settings_;
    Inheritance inheritance_; // empty if it has settings; otherwise the next three are
    Settings imposed_;
    Settings offered_;
    Settings given_back_;
};

// What was made of the old children is out of date.
TessaryResult renew(TessarySessionHandle *session, const char *container, TessaryContainerJobType type)
{
    stamp(session, container);
    if (type == TESSARY_CJTYPE_BATCH_LIST) return TESSARY_RESULT_OK;
    const TessaryResult discarded = discard_raster(session, container);
    if (failed(discarded) || type != TESSARY_CJTYPE_MERGE_DOC) return discarded;
    for (const char *const key : {"cached preview image", "preview attempted?", "first page preview available?"})
        if (const TessaryResult cleared = JOBM_setJobAttribute(session, container, key, nullptr, nullptr); is_unknown(cleared))
            return cleared;
    report(session, Report::merged_document_refresh, container);
    return TESSARY_RESULT_OK;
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
    ChildList list(session, container, text.get(), before);
    Exchange exchange(session, container, type, before.children, *children);

    const CallTerms bridged = bridge_outages(session);
    if (const TessaryResult hopeless = failure_if_in_vain(session->server_handle); failed(hopeless)) return hopeless;
    if (jobfile)
        if (const TessaryResult replaced = replace_source(session, container, type, jobfile); failed(replaced)) return replaced;

    // From the clear of the list on, giving up could lose the children. An outage that has begun before gets no such patience.
    if (const TessaryResult reached = await_connection(session, container); failed(reached)) return reached;
    const CallTerms patient(session->server_handle, {.grace = patience_of(session->server_handle)});
    if (const TessaryResult listed = list.replace(*children); failed(listed)) return listed;

    const TessaryResult prepared = exchange.prepare();
    if (is_unknown(prepared)) {
        list.put_back(); // or the next update would take the children for marked
        return prepared;
    }
    if (const TessaryResult marked = exchange.mark(); failed(marked)) return marked;
    return first_failure(renew(session, container, type), prepared);
}

TessaryResult trpc_blocking_JOBM_removeContainer(TessarySessionHandle *session, const char *JobID, boolean delete_container,
                                                 TessaryNBTicket *)
{
    int32 count = 0;
    OwnedArray<char *> children(&count);
    OwnedArray<char *> tags(&count);
    const TessaryResult read = JOBM_getContainerContents(session, JobID, children.out(), tags.out(), &count, nullptr);
    if (is_unknown(read)) return read;
    if (count < 1) return TESSARY_RESULT_ACTION_NOT_SUPPORTED;

    // No later call can find the children, so each is tried as long as there is a connection. The last failure is the one to
    // tell, but no refusal hides that nothing is known of a step.
    const CallTerms bridged = bridge_outages(session);
    TwoWaits waits(session->server_handle);
    TessaryResult result = waits.note(drop_list(session, JobID));
    for (const char *const child : children) {
        if (result == TESSARY_RESULT_CONNECTION_FAILED) break;
        const TessaryResult freed = waits.note(JOBM_setJobAttribute(session, child, child_key, nullptr, nullptr));
        if (is_unknown(freed) || !is_unknown(result)) result = first_failure(freed, result);
    }
    if (!delete_container || is_unknown(result)) return result;
    return first_failure(JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_DELETE, JobID, nullptr), result);
}
