#include "api/archive/container.h"

#include <unordered_map>

#include "api/archive/progress.h"
#include "api/containers/contents.h"
#include "api/jobs/single_job.h"
#include "api/shared/outcome.h"
#include "api/shared/texts.h"
#include "api/shared/two_waits.h"
#include "services/call_terms.h"

namespace zorp10::archive {
namespace {

using containers::child_key;
using containers::container_key;

// With a list to fall back on, silence does no harm.
JobValue read_again(TessarySessionHandle *session, const char *job_id, const ContainerContents &contents, const char *key)
{
    if (!contents.is_listed) return job_value(session, job_id, key);
    Text text;
    const TessaryResult result = JOBM_getJobAttribute(session, job_id, key, text.out(), nullptr);
    return {result, failed(result) ? nullptr : std::move(text)};
}

ContainerContents contents_of(const TessaryAttributes *attributes, const containers::Children &children)
{
    ContainerContents contents;
    if (const char *const type = value_of(attributes, container_key)) contents.type = type;
    for (const containers::Child &child : children) {
        contents.children.push_back(child.id);
        contents.tags.push_back(child.tag);
    }
    contents.is_child = value_of(attributes, child_key) != nullptr;
    contents.is_listed = true;
    return contents;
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
    const TessaryResult listed = found.read(session, job_id);
    if (is_unknown(listed)) return listed;
    if (failed(listed)) {
        const auto [result, type] = job_value(session, job_id, container_key);
        return type ? listed : failure_if_unknown(result);
    }
    found.find_children();
    contents = contents_of(found.attributes.get(), found.children);
    return TESSARY_RESULT_OK;
}

TessaryResult read_type(TessarySessionHandle *session, const char *job_id, ContainerContents &contents)
{
    if (!contents.is_listed) return TESSARY_RESULT_OK; // read_children has just asked, and there is none
    const auto [result, type] = read_again(session, job_id, contents, container_key);
    if (type) contents.type = type.get();
    return failure_if_unknown(result);
}

TessaryResult read_membership(TessarySessionHandle *session, const char *job_id, ContainerContents &contents)
{
    const auto [result, container] = read_again(session, job_id, contents, child_key);
    if (container) contents.is_child = true;
    return failure_if_unknown(result);
}

// A tag without a value is no child, and the file has an empty text for it. Its reader has turned the list of children round,
// which does no harm where their tags tell the order. Any other list is turned back.
ContainerContents contents_in(const TessaryAttributes *attributes)
{
    containers::Children children = containers::children_in(attributes).value_or(containers::Children());
    std::erase_if(children, [](const containers::Child &child) { return is_blank(child.id); });
    const TessaryContainerJobType type = containers::type_named(value_of(attributes, container_key));
    if (!containers::ordered_by_tags(type, children)) std::ranges::reverse(children);
    return contents_of(attributes, children);
}

TessaryResult rebuild(TessarySessionHandle *session, const ContainerContents &contents, const char *container, Ids children)
{
    const AttributeList list = attribute_of(contents, children);
    TessaryResult result = TESSARY_RESULT_OK;
    TwoWaits waits(session->server_handle);
    for (const std::string &child : children)
        result = first_failure(result, waits.note(JOBM_setJobAttribute(session, child.c_str(), child_key, container, nullptr)));
    // Or the server would merge the two lists. The new one is written whatever has become of the old.
    const TessaryResult cleared = waits.note(JOBM_setJobAttribute(session, container, container_key, nullptr, nullptr));
    result = first_failure(result, failure_if_unknown(cleared));
    result = first_failure(result, waits.note(JOBM_setJobAttributes(session, container, list.get(), nullptr)));
    if (containers::type_named(contents.type.c_str()) != TESSARY_CJTYPE_MERGE_DOC) return result;
    return first_failure(result, merge_again(session, container, contents.children, std::move(children)));
}

TessaryResult clear_attribute(TessarySessionHandle *session, const char *job_id, const char *key)
{
    const CallTerms terms(session->server_handle, {.insists = true});
    return JOBM_setJobAttribute(session, job_id, key, nullptr, nullptr);
}

TessaryResult set_free(TessarySessionHandle *session, const char *job_id)
{
    return is_blank(job_id) ? TESSARY_RESULT_OK : failure_if_unknown(clear_attribute(session, job_id, child_key));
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

void ContainerProgress::pass_over()
{
    ++ended_;
    TicketId(caller_).report(1, percent());
}

} // namespace zorp10::archive
