/*
 * Converts between the tests' Attributes and the library's C lists, in both directions and through
 * nested lists. What make() builds comes from the core's heap, so that AttributeList can hand it
 * to freeTessaryAttributes().
 */
#include "attribute_lists.h"

#include <utility>

#include "zorpcore.h"

namespace {

template <class Element>
Element *allocate(int32 count)
{
    return count > 0 ? static_cast<Element *>(tessary_core_calloc(count, sizeof(Element))) : nullptr;
}

// An entry without a value or nested list leaves its slot as allocated, which attributes_of()
// reads back as nothing.
TessaryAttributes *make(const Attributes &attributes)
{
    const auto count = static_cast<int32>(attributes.entries.size());
    auto *const list = allocate<TessaryAttributes>(1);
    *list = {allocate<char *>(count), allocate<char *>(count), allocate<boolean>(count), allocate<TessaryAttributes *>(count),
             count};
    for (int32 i = 0; const printserver::Attribute &entry : attributes.entries) {
        list->keys[i] = tessary_core_strdup(entry.key.c_str());
        if (entry.value) list->values[i] = tessary_core_strdup(entry.value->c_str());
        if (entry.nested) list->subattrs[i] = make(*entry.nested);
        // The index moves on here, in the last use of the round, so the lines above must stay
        // before it.
        list->locked[i++] = entry.locked;
    }
    return list;
}

} // namespace

std::optional<Attributes> attributes_of(const TessaryAttributes *list)
{
    if (!list) return std::nullopt;
    Attributes read;
    for (int32 i = 0; i < list->num_attributes; ++i) {
        printserver::Attribute &entry = read.entries.emplace_back();
        if (list->keys && list->keys[i]) entry.key = list->keys[i];
        if (list->values && list->values[i]) entry.value = list->values[i];
        // A null nested list ends the recursion as nothing, unlike an empty one.
        if (list->subattrs) entry.nested = attributes_of(list->subattrs[i]);
        entry.locked = list->locked && list->locked[i];
    }
    return read;
}

AttributeList::AttributeList(const Attributes &attributes) : list_(make(attributes)) {}

TessaryAttributes **AttributeList::out()
{
    // The member is null before its address is handed out, so a call that writes nothing leaves no
    // released list for the destructor.
    freeTessaryAttributes(std::exchange(list_, nullptr));
    return &list_;
}
