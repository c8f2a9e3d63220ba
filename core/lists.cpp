// The library heap for applications, and the two containers that most operations hand out.
#include <algorithm>
#include <cstring>
#include <limits>

#include "layers.h"
#include "services/call.h"

namespace {

// Makes the array as long as asked, with zeros in its new elements. One that is missing is new as a whole.
template <class T>
bool grow(T *&array, int32 from, int32 to)
{
    const int64 size = int64{to} * static_cast<int64>(sizeof(T));
    if (size > std::numeric_limits<int32>::max()) return false;
    if (!array) from = 0;
    auto *const grown = static_cast<T *>(tessary_core_realloc(array, static_cast<int32>(size)));
    if (!grown) return false;
    array = grown;
    std::fill(array + from, array + to, T{});
    return true;
}

int32 find(const TessaryAttributes &list, const char *key)
{
    for (int32 i = 0; list.keys && i < list.num_attributes; ++i)
        if (list.keys[i] && std::strcmp(list.keys[i], key) == 0) return i;
    return -1;
}

// Appends an entry that has only a key. Gives its index, or -1 when the heap has no room.
int32 append(TessaryAttributes &list, const char *key)
{
    // Only an array vouches for the count: without any, a few bytes from a server could claim gigabytes.
    if (!list.keys && !list.values && !list.locked && !list.subattrs) list.num_attributes = 0;
    const int32 count = std::max(list.num_attributes, 0);
    if (count == std::numeric_limits<int32>::max()) return -1;
    zorp10::CoreBlock copy(tessary_core_strdup(key));
    if (!copy || !grow(list.keys, count, count + 1) || !grow(list.values, count, count + 1) ||
        !grow(list.locked, count, count + 1) || !grow(list.subattrs, count, count + 1))
        return -1;
    list.keys[count] = copy.release();
    list.num_attributes = count + 1;
    return count;
}

} // namespace

void *trpc_blocking_tessary_malloc(int32 size) { return tessary_core_malloc(size); }

void *trpc_blocking_tessary_calloc(int32 nmemb, int32 size) { return tessary_core_calloc(nmemb, size); }

void *trpc_blocking_tessary_realloc(void *ptr, int32 size) { return tessary_core_realloc(ptr, size); }

char *trpc_blocking_tessary_strdup(const char *input_string) { return tessary_core_strdup(input_string); }

void trpc_blocking_tessary_free(void *ptr) { tessary_core_free(ptr); }

void trpc_blocking_freeStringList(char **strings, int32 num_strings)
{
    for (int32 i = 0; strings && i < num_strings; ++i) tessary_core_free(strings[i]);
    tessary_core_free(strings);
}

void trpc_blocking_tessary_update_attribute(TessaryAttributes *attrs, const char *key, const char *value, boolean locked)
{
    if (!attrs || !key) return;
    // A caller may pass the very text that the entry holds, so it is copied before the old one goes.
    zorp10::CoreBlock copy(tessary_core_strdup(value));
    if (value && !copy) return;
    int32 entry = find(*attrs, key);
    if (entry < 0) entry = append(*attrs, key);
    if (entry < 0) return;
    const int32 count = attrs->num_attributes;
    if ((!attrs->values && !grow(attrs->values, 0, count)) || (!attrs->locked && !grow(attrs->locked, 0, count))) return;
    tessary_core_free(attrs->values[entry]);
    attrs->values[entry] = copy.release();
    attrs->locked[entry] = locked;
}
