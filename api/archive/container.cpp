#include "api/archive/container.h"

#include <unordered_map>

#include "api/archive/progress.h"
#include "api/containers/contents.h"
#include "api/jobs/single_job.h"
#include "api/shared/texts.h"
#include "api/shared/outcome.h"
#include "services/call_terms.h"

namespace zorp10::archive {
namespace {

using containers::child_key;
using containers::container_key;

// A lack of memory, on either side, and the refusal of a session that has ended say nothing about the job.
TessaryResult unless_refused(TessaryResult result)
{
    const bool is_unknown = is_out_of_reach(result) || result == TESSARY_RESULT_PROTOCOL_ERROR ||
                            result == TESSARY_RESULT_SYSTEM_ERROR || result == TESSARY_RESULT_INVALID_HANDLE;
    return is_unknown ? result : TESSARY_RESULT_OK;
}

void add_children(ContainerContents &contents, const containers::Children &children)
{
    for (const containers::Child &child : children) {
        contents.children.push_back(child.id);
        contents.tags.push_back(child.tag);
    }
}

// A repeated tag names the last of its children.
AttributeList attribute_of(const ContainerContents &contents, const Ids &children)
{
    containers::Children list;
    std::unordered_map<std::string_view, std::size_t> places;
    for (std::size_t i = 0; i < children.size(); ++i) {
        const auto [place, is_new] = places.try_emplace(contents.tags[i], list.size());
        (is_new ? list.emplace_back() : list[place->second]) = {contents.tags[i].c_str(), children[i].c_str()};
    }
    return containers::container_attribute(contents.type.c_str(), list);
}

// A merged document's source names its children too. Older servers can't change it.
TessaryResult merge_again(TessarySessionHandle *session, const char *container, Ids before, Ids now)
{
    const TessaryResult result = JOBM_updateMergedDocumentJob(session, container, pointers_to(before).data(),
                                                              pointers_to(now).data(), static_cast<int32>(now.size()), nullptr);
    return is_not_offered(result) ? TESSARY_RESULT_OK : result;
}

} // namespace

TessaryResult read_children(TessarySessionHandle *session, const char *job_id, ContainerContents &contents)
{
    containers::Contents found;
    contents.refusal = found.read(session, job_id);
    if (failed(contents.refusal)) return unless_refused(contents.refusal);
    if (!found.attributes) return TESSARY_RESULT_PROTOCOL_ERROR; // every job has some
    found.find_children();
    add_children(contents, found.children);
    return TESSARY_RESULT_OK;
}

TessaryResult read_type(TessarySessionHandle *session, const char *job_id, ContainerContents &contents)
{
    const auto [result, type] = job_value(session, job_id, container_key);
    contents.type = type ? type.get() : "";
    return unless_refused(result);
}

TessaryResult read_membership(TessarySessionHandle *session, const char *job_id, bool &is_child)
{
    const auto [result, container] = job_value(session, job_id, child_key);
    is_child = container.get() != nullptr;
    return unless_refused(result);
}

ContainerContents contents_in(const TessaryAttributes *attributes)
{
    ContainerContents contents;
    if (const char *const type = value_of(attributes, container_key)) contents.type = type;
    add_children(contents, containers::children_in(attributes).value_or(containers::Children()));
    return contents;
}

TessaryResult rebuild(TessarySessionHandle *session, const ContainerContents &contents, const char *container, Ids children)
{
    const AttributeList list = attribute_of(contents, children);
    TessaryResult result = TESSARY_RESULT_OK;
    for (const std::string &child : children)
        result = first_failure(result, JOBM_setJobAttribute(session, child.c_str(), child_key, container, nullptr));
    JOBM_setJobAttribute(session, container, container_key, nullptr, nullptr); // or the server would merge the two lists
    result = first_failure(result, JOBM_setJobAttributes(session, container, list.get(), nullptr));
    if (containers::type_named(contents.type.c_str()) != TESSARY_CJTYPE_MERGE_DOC) return result;
    return first_failure(result, merge_again(session, container, contents.children, std::move(children)));
}

// The operation fails at once while the connection is down. Its retry layer waits for it.
TessaryResult clear_attribute(TessarySessionHandle *session, const char *job_id, const char *key)
{
    const TessaryResult result = JOBM_setJobAttribute(session, job_id, key, nullptr, nullptr);
    if (result != TESSARY_RESULT_CONNECTION_FAILED) return result;
    const CallTerms terms(session->server_handle, {.seconds = patience_of(session->server_handle)});
    return trpc_retry_trpc_blocking_JOBM_setJobAttribute(session, job_id, key, nullptr, nullptr);
}

TessaryResult set_free(TessarySessionHandle *session, const char *job_id)
{
    return is_blank(job_id) ? TESSARY_RESULT_OK : clear_attribute(session, job_id, child_key);
}

TessaryResult ContainerProgress::next_job(const std::function<TessaryResult(TessaryNBTicket *)> &start)
{
    forbid_repetition();
    const float32 from = percent();
    ++ended_;
    const Window window{.from = from, .to = percent(), .every = fine_steps, .full_at = 99};
    const TessaryResult result = run_step(caller_, {.window = window, .heeds_cancel = false}, start);
    TicketId(caller_).report(1, window.to);
    return result;
}

} // namespace zorp10::archive
