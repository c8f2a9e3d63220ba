#include "api/shared/attributes.h"

namespace zorp10 {

// Only an array vouches for the count: without any, a few bytes from a server could count billions.
Entries::Entries(const TessaryAttributes *list)
    : list_(list),
      size_(list && (list->keys || list->values || list->locked || list->subattrs) ? std::max(list->num_attributes, 0) : 0)
{
}

Attribute Entries::operator[](int32 index) const
{
    return {.key = list_->keys ? list_->keys[index] : nullptr,
            .value = list_->values ? list_->values[index] : nullptr,
            .locked = list_->locked && list_->locked[index],
            .nested = list_->subattrs ? list_->subattrs[index] : nullptr,
            .index = index};
}

std::optional<Attribute> first_entry(const TessaryAttributes *list, std::string_view key)
{
    for (const Attribute entry : Entries(list))
        if (entry.has_key(key)) return entry;
    return std::nullopt;
}

std::optional<Attribute> last_entry(const TessaryAttributes *list, std::string_view key)
{
    const Entries entries(list);
    for (int32 index = entries.size(); index-- > 0;)
        if (entries[index].has_key(key)) return entries[index];
    return std::nullopt;
}

const char *value_of(const TessaryAttributes *list, std::string_view key)
{
    const auto entry = first_entry(list, key);
    return entry ? entry->value : nullptr;
}

const TessaryAttributes *nested_of(const TessaryAttributes *list, std::string_view key)
{
    const auto entry = first_entry(list, key);
    return entry ? entry->nested : nullptr;
}

ListBuilder &ListBuilder::add(Text key, Text value, bool locked, AttributeList nested)
{
    entries_.push_back({std::move(key), std::move(value), locked, std::move(nested)});
    return *this;
}

ListBuilder &ListBuilder::add(const char *key, const char *value, bool locked, AttributeList nested)
{
    return add(copy_of(key), copy_of(value), locked, std::move(nested));
}

AttributeList ListBuilder::finish(Arrays arrays)
{
    std::vector<Entry> entries = std::exchange(entries_, {});
    AttributeList list = new_record<TessaryAttributes>();
    if (entries.empty()) return list;
    list->keys = allocate<char *>(entries.size());
    list->values = allocate<char *>(entries.size());
    if (arrays.locked) list->locked = allocate<boolean>(entries.size());
    if (arrays.nested) list->subattrs = allocate<TessaryAttributes *>(entries.size());
    for (Entry &entry : entries) {
        const int32 index = list->num_attributes++;
        list->keys[index] = entry.key.release();
        list->values[index] = entry.value.release();
        if (arrays.locked) list->locked[index] = entry.locked;
        if (arrays.nested) list->subattrs[index] = entry.nested.release();
    }
    return list;
}

} // namespace zorp10
