// Which children a container has, and in what order.
#include "api/containers/contents.h"

#include <cstdlib>

#include "api/shared/outcome.h"

namespace zorp10::containers {

std::optional<Children> ordered_by_tags(TessaryContainerJobType type, const Children &listed)
{
    if (type == TESSARY_CJTYPE_ORIGINAL) return std::nullopt;
    Children ordered(listed.size());
    for (const Child &child : listed) {
        char *end = nullptr;
        const long long position = std::strtoll(child.tag, &end, 16);
        if (end == child.tag || position < 0 || position >= std::ssize(listed)) return std::nullopt;
        if (std::exchange(ordered[static_cast<std::size_t>(position)], child).id) return std::nullopt;
    }
    return ordered;
}

TessaryResult Contents::read(TessarySessionHandle *session, const char *job_id)
{
    const TessaryResult asked = ask(JOBM_getJobAttributes, session, job_id, attributes.out());
    return with_output(asked, attributes.get() != nullptr); // every job has some
}

bool Contents::find_children()
{
    const auto listed = children_in(attributes.get());
    if (!listed) return false;
    type = type_named(value_of(attributes.get(), container_key));
    children = ordered_by_tags(type, *listed).value_or(*listed);
    return true;
}

} // namespace zorp10::containers

using namespace zorp10;
using namespace zorp10::containers;

TessaryResult trpc_blocking_JOBM_getContainerContents2(TessarySessionHandle *session, const char *containerJobID,
                                                       char ***child_ids, char ***child_tags, int32 *child_count,
                                                       TessaryContainerJobType *container_type, TessaryNBTicket *)
{
    if (!child_ids || !child_tags || !child_count) return TESSARY_RESULT_BAD_PARAM;
    Contents contents;
    if (const TessaryResult read = contents.read(session, containerJobID); failed(read)) return read;
    clear(child_ids, child_tags, child_count);
    const bool is_container = contents.find_children();
    hand_over(contents.children, child_ids, child_tags, child_count);
    put(container_type, contents.type);
    return is_container ? TESSARY_RESULT_OK : TESSARY_RESULT_ITEM_NOT_FOUND;
}

TessaryResult trpc_blocking_JOBM_getContainerContents(TessarySessionHandle *session, const char *containerJobID,
                                                      char ***child_ids, char ***child_tags, int32 *child_count,
                                                      TessaryNBTicket *)
{
    return trpc_blocking_JOBM_getContainerContents2(session, containerJobID, child_ids, child_tags, child_count, nullptr,
                                                    nullptr);
}
