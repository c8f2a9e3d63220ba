// Defaults that are worked out from the trees of keys: that of a range, and the factory's.
#include <cstring>

#include "api/settings/key_tree.h"
#include "api/shared/attributes.h"
#include "api/shared/outcome.h"

using namespace zorp10;

namespace {

// A key that takes a range has this value in place of a list of them, and the real default among that value's metadata.
constexpr std::string_view placeholder = "*";
constexpr const char *range_scope = "ovurange";
constexpr std::string_view real_default = "default";

// NULL: the key has none, or can't be read.
Text range_default(TessarySessionHandle *session, int32 device_index, const char *key)
{
    KeyTree tree;
    if (failed(tree.read(session, device_index, key))) return nullptr;
    if (!tree.scopes || !std::strstr(tree.scopes.get(), range_scope)) return nullptr;
    const auto range = value_named(values_of(*tree.key), placeholder);
    for (const Attribute entry : Entries(range ? range->attributes : nullptr))
        if (entry.has_key(real_default) && entry.value) return copy_of(entry.value);
    return nullptr;
}

// Only the first factory value counts. NULL: there is none, or it gives no text.
const char *factory_default(const TessaryKey &key)
{
    for (const KeyValue &value : values_of(key)) {
        if (!value.has(TESSARY_ATTR_FLAG_FACTORY)) continue;
        const auto entry = value.has(TESSARY_ATTR_FLAG_CURRENT) ? first_entry(value.attributes, real_default) : std::nullopt;
        return entry ? entry->value : value.name;
    }
    return nullptr;
}

} // namespace

TessaryResult trpc_blocking_ATTR_getKeyDefault(TessarySessionHandle *handle, int32 device_index, const char *key, char **value,
                                               TessaryNBTicket *)
{
    if (!value) return TESSARY_RESULT_BAD_PARAM;
    Text current;
    const TessaryResult read = trpc_blocking_ATTR_getDefault(handle, device_index, key, current.out(), nullptr);
    if (failed(read)) return read;

    Text resolved = current && current.get() == placeholder ? range_default(handle, device_index, key) : nullptr;
    (resolved ? resolved : current).hand_to(value);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_ATTR_getFactoryDefaults(TessarySessionHandle *handle, int32 device_index, const char *scope,
                                                    char ***keys, char ***default_values, int32 *count, TessaryNBTicket *)
{
    if (!keys || !default_values || !count) return TESSARY_RESULT_BAD_PARAM;
    clear(keys, default_values, count);
    OwnedArray<TessaryKey *> trees;
    const TessaryResult read =
        trpc_blocking_ATTR_getAttributeKeysEx(handle, device_index, scope, trees.out(), nullptr, trees.count_out(), nullptr);
    if (failed(read) || trees.size() == 0) return read;

    auto names = OwnedArray<char *>::of_zeros(trees.size());
    auto texts = OwnedArray<char *>::of_zeros(trees.size());
    std::size_t found = 0;
    for (const TessaryKey *key : trees) {
        const char *const text = key && key->name ? factory_default(*key) : nullptr;
        if (!text) continue;
        copy_of(key->name).hand_to(&names[found]);
        copy_of(text).hand_to(&texts[found++]);
    }
    names.hand_to(keys);
    texts.hand_to(default_values);
    *count = static_cast<int32>(found);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_ATTR_resetFactoryDefaults(TessarySessionHandle *handle, int32 device_index, const char *scope,
                                                      TessaryNBTicket *)
{
    const AttributeList defaults = new_record<TessaryAttributes>();
    const TessaryResult read = ask(trpc_blocking_ATTR_getFactoryDefaults, handle, device_index, scope, &defaults->keys,
                                   &defaults->values, &defaults->num_attributes);
    return failed(read) ? read : trpc_blocking_ATTR_setMultipleDefaults(handle, device_index, defaults.get(), nullptr);
}
