#include "api/jobs/attribute_helpers.h"

#include "api/shared/attributes.h"

using namespace zorp10;

int32 jobm_find_attr_index(TessaryAttributes *list, const char *key)
{
    const auto entry = key ? first_entry(list, key) : std::nullopt;
    return entry ? entry->index : -1;
}

char *jobm_find_attr_val(TessaryAttributes *list, const char *key)
{
    const int32 index = jobm_find_attr_index(list, key);
    return index >= 0 && list->values ? list->values[index] : nullptr;
}

int32 find_key(TessaryAttributes *list, const char *key, char **value)
{
    if (jobm_find_attr_index(list, key) < 0) return 0;
    if (value) *value = tessary_core_strdup(value_of(list, key));
    return 1;
}

TessaryAttributes *jobm_find_subattrs(TessaryAttributes *list, const char *key)
{
    const int32 index = jobm_find_attr_index(list, key);
    return index >= 0 ? Entries(list)[index].nested : nullptr;
}

TessaryAttributes *create_blank_attr(int32 count)
try {
    if (count < 0) return nullptr;
    const auto size = static_cast<std::size_t>(count);
    AttributeList list = new_record<TessaryAttributes>();
    list->keys = allocate<char *>(size);
    list->values = allocate<char *>(size);
    list->locked = allocate<boolean>(size);
    list->subattrs = allocate<TessaryAttributes *>(size);
    list->num_attributes = count;
    return list.release();
} catch (const std::bad_alloc &) {
    return nullptr;
}
