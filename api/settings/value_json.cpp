#include "api/settings/value_json.h"

#include <cjson/cJSON.h>

#include <cerrno>
#include <map>
#include <memory>

namespace zorp10 {
namespace {

constexpr const char *unpublished_mark = "unpublish";

// cJSON keeps its own heap: its hooks for another one would hold for the whole process.
using Json = std::unique_ptr<cJSON, decltype([](cJSON *tree) { cJSON_Delete(tree); })>;
using Printed = std::unique_ptr<char, decltype([](char *text) { cJSON_free(text); })>;

template <class T>
T *made(T *thing)
{
    return thing ? thing : throw std::bad_alloc();
}

// NULL: it is no JSON. Only errno tells that from a lack of memory.
Json parse(const char *text)
{
    errno = 0;
    Json tree(cJSON_Parse(text));
    return tree || errno != ENOMEM ? std::move(tree) : throw std::bad_alloc();
}

// The members are walked, since their names may repeat and cJSON's search ignores case. Nothing: it is no value.
std::optional<ImportedValue> value_from(const cJSON &object)
{
    if (!cJSON_IsObject(&object)) return std::nullopt;
    std::vector<const char *> keys;
    std::map<std::string_view, const char *> texts; // the last for each key
    bool unpublished = false;
    for (const cJSON *member = object.child; member; member = member->next) {
        if (cJSON_IsTrue(member) && std::string_view(member->string) == unpublished_mark)
            unpublished = true;
        else if (!cJSON_IsString(member))
            return std::nullopt;
        else if (texts.insert_or_assign(member->string, member->valuestring).second)
            keys.push_back(member->string);
    }
    ListBuilder attributes;
    for (const char *key : keys) attributes.add(key, texts[key]);
    return ImportedValue{object.string, attributes.finish(), unpublished};
}

} // namespace

Text json_of(std::span<const KeyValue> values)
{
    const Json tree(made(cJSON_CreateObject()));
    for (const KeyValue &value : values) {
        cJSON *const object = made(cJSON_AddObjectToObject(tree.get(), value.name));
        for (const Attribute entry : Entries(value.attributes))
            if (entry.key && entry.value) made(cJSON_AddStringToObject(object, entry.key, entry.value));
        if (value.has(TESSARY_ATTR_FLAG_UNPUBLISHED)) made(cJSON_AddTrueToObject(object, unpublished_mark));
    }
    return new_text(Printed(made(cJSON_Print(tree.get()))).get());
}

ImportedValues values_from_json(const char *json)
{
    const Json tree = parse(json);
    if (!cJSON_IsObject(tree.get())) return {{}, false};
    std::vector<ImportedValue> values;
    for (const cJSON *member = tree->child; member; member = member->next) {
        auto value = value_from(*member);
        if (!value) return {std::move(values), false};
        values.push_back(std::move(*value));
    }
    return {std::move(values), true};
}

} // namespace zorp10
