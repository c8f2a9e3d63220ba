#include "api/containers/model.h"

#include "api/shared/texts.h"

namespace zorp10::containers {

const char *text_of(TessaryContainerJobType type)
{
    return type == TESSARY_CJTYPE_MERGE_DOC ? "merge" : type == TESSARY_CJTYPE_BATCH_LIST ? "batch" : "";
}

TessaryContainerJobType type_named(const char *text)
{
    for (const TessaryContainerJobType type : {TESSARY_CJTYPE_MERGE_DOC, TESSARY_CJTYPE_BATCH_LIST})
        if (are_equal(text, text_of(type))) return type;
    return TESSARY_CJTYPE_ORIGINAL;
}

// Keys that begin with a full stop are kept free for other uses.
std::optional<Children> children_in(const TessaryAttributes *attributes)
{
    const TessaryAttributes *const listed = nested_of(attributes, container_key);
    if (!listed) return std::nullopt;

    Children children;
    for (const Attribute entry : Entries(listed))
        if (entry.key && entry.key[0] != '.' && entry.value) children.push_back({entry.key, entry.value});
    return children;
}

AttributeList container_attribute(const char *type_text, const Children &children)
{
    ListBuilder list;
    for (const Child &child : children) list.add(child.tag, child.id);
    return ListBuilder().add(container_key, type_text, false, list.finish()).finish();
}

void hand_over(const Children &children, char ***child_ids, char ***child_tags, int32 *child_count)
{
    clear(child_ids, child_tags, child_count);
    if (children.empty()) return;
    auto ids = OwnedArray<char *>::of(children, [](const Child &child) { return new_text(child.id); });
    auto tags = OwnedArray<char *>::of(children, [](const Child &child) { return new_text(child.tag); });
    ids.hand_to(child_ids, child_count);
    tags.hand_to(child_tags);
}

} // namespace zorp10::containers
