// Carrying the values of a key to another device or server.
#include "api/settings/value_json.h"
#include "api/shared/results.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr int highest_number = 999; // behind a name that is taken

bool is_selected(const KeyValue &value, std::span<char *> selection)
{
    return selection.empty() || std::ranges::any_of(selection, [&](const char *name) { return name && value.is_named(name); });
}

// In any order. Having no list is not the same as having an empty one.
bool has_attributes(const KeyValue &value, const TessaryAttributes *imported)
{
    if (!value.attributes || Entries(value.attributes).size() != Entries(imported).size()) return false;
    for (const Attribute entry : Entries(imported))
        if (!are_equal(value_of(value.attributes, entry.key), entry.value)) return false;
    return true;
}

// The first free one of X, X_1, X_2 and so on. Nothing: the value was met on the way, or all of them are taken.
std::optional<std::string> free_name(const ImportedValue &value, std::span<const KeyValue> existing)
{
    for (int number = 0; number <= highest_number; ++number) {
        std::string name = number == 0 ? value.name : value.name + "_" + std::to_string(number);
        const auto holder = value_named(existing, name);
        if (!holder) return name;
        if (has_attributes(*holder, value.attributes.get())) break;
    }
    return std::nullopt;
}

// The key is read for every value, so that it holds those added before, also by a run that lost its connection.
TessaryResult import_value(TessarySessionHandle *session, int32 device_index, const char *key, const ImportedValue &value)
{
    KeyTree tree;
    if (const TessaryResult read = tree.read(session, device_index, key); failed(read)) return read;
    auto name = free_name(value, values_of(*tree.key));
    if (!name) return TESSARY_RESULT_OK;

    TessaryValue added{.name = name->data(), .attributes = value.attributes.get(), .subkeys = nullptr, .num_subkeys = 0};
    const int32 flags = TESSARY_ATTR_FLAG_VALUE_CUSTOM | (value.unpublished ? int32{TESSARY_ATTR_FLAG_UNPUBLISHED} : 0);
    return trpc_blocking_ATTR_addTessaryValue(session, device_index, key, &added, TessaryAttributeFlag{flags}, nullptr);
}

} // namespace

TessaryResult trpc_blocking_ATTR_exportValues(TessarySessionHandle *handle, int32 device_index, const char *key,
                                              char **selected_values, int32 num_selected, boolean custom_flag, char **export_data,
                                              TessaryNBTicket *)
{
    if (!key || !export_data || (num_selected > 0 && !selected_values)) return TESSARY_RESULT_BAD_PARAM;
    clear(export_data);
    KeyTree tree;
    if (const TessaryResult read = tree.read(handle, device_index, key); failed(read)) return read;

    std::vector<KeyValue> values = values_of(*tree.key);
    std::erase_if(values, [&](const KeyValue &value) {
        return !value.name || (custom_flag && !value.has(TESSARY_ATTR_FLAG_VALUE_CUSTOM)) ||
               !is_selected(value, elements(selected_values, num_selected));
    });
    json_of(values).hand_to(export_data);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_ATTR_importValues(TessarySessionHandle *handle, int32 device_index, const char *key,
                                              const char *import_data, TessaryNBTicket *)
{
    if (!key || !import_data) return TESSARY_RESULT_BAD_PARAM;
    const ImportedValues imported = values_from_json(import_data);
    for (const ImportedValue &value : imported.values)
        if (const TessaryResult added = import_value(handle, device_index, key, value); failed(added)) return added;
    return imported.sound ? TESSARY_RESULT_OK : TESSARY_RESULT_VALUE_NOT_FOUND;
}
