#include "api/settings/key_tree.h"

#include "api/shared/outcome.h"

namespace zorp10 {

std::vector<KeyValue> values_of(const TessaryKey &key)
{
    std::vector<KeyValue> values;
    for (const TessaryValue *value : elements(key.values, key.num_values))
        values.push_back({.name = value ? value->name : nullptr,
                          .attributes = value ? value->attributes : nullptr,
                          .flags = key.flags ? int32{key.flags[values.size()]} : 0});
    return values;
}

std::optional<KeyValue> value_named(std::span<const KeyValue> values, std::string_view name)
{
    const auto found = std::ranges::find_if(values, [name](const KeyValue &value) { return value.is_named(name); });
    return found == values.end() ? std::nullopt : std::optional(*found);
}

TessaryResult KeyTree::read(TessarySessionHandle *session, int32 device_index, const char *name)
{
    const TessaryResult result =
        trpc_blocking_ATTR_getAttributeKey(session, device_index, name, key.out(), scopes.out(), nullptr);
    return with_output(result, key.get());
}

} // namespace zorp10
