#include "settings.h"

namespace printserver {

namespace {

using Choice = Settings::Choice;
using Key = Settings::Key;

constexpr std::int32_t default_changed = 68757;
constexpr std::int32_t scope_changed = 68758;

// Of keys or of values. NULL: none has the name.
template <class Range>
auto *named(Range &all, std::string_view name)
{
    const auto found = std::ranges::find_if(all, [name](const auto &one) { return one.name == name; });
    return found == all.end() ? nullptr : &*found;
}

Key &key_in(std::vector<Key> &keys, std::string_view name)
{
    Key *const key = named(keys, name);
    return key ? *key : throw Refused{TESSARY_RESULT_KEY_NOT_FOUND};
}

Choice &choice_in(Key &key, std::string_view name)
{
    Choice *const choice = named(key.values, name);
    return choice ? *choice : throw Refused{TESSARY_RESULT_VALUE_NOT_FOUND};
}

bool is_in(const Key &key, std::string_view scope) { return std::ranges::count(key.scopes, scope) > 0; }

std::string scopes_text(const Key &key)
{
    std::string text;
    for (const std::string &scope : key.scopes) text += (text.empty() ? "" : ",") + scope;
    return text;
}

void make_default(Key &key, const std::string &text)
{
    for (Choice &choice : key.values) choice.flags &= ~TESSARY_ATTR_FLAG_CURRENT;
    key.free_text.reset();
    if (key.takes_any_text && !named(key.values, text))
        key.free_text = text;
    else
        choice_in(key, text).flags |= TESSARY_ATTR_FLAG_CURRENT;
}

std::int32_t word_at(const Value &words, std::size_t index)
{
    return index < words.items.size() ? static_cast<std::int32_t>(words.items[index].number) : 0;
}

Key key_from(const Value &tree);

// A value as a client sends it: its name alone, or its whole tree.
Choice choice_from(const Value &sent, std::int32_t flags)
{
    if (sent.kind == Value::Kind::absent) throw Refused{TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL};
    if (sent.kind == Value::Kind::text) return {sent.text, flags};
    Choice choice{field(sent, 0).text, flags, Attributes::from(field(sent, 1))};
    for (const Value &subkey : field(sent, 2).items) choice.subkeys.push_back(key_from(subkey));
    return choice;
}

std::vector<Choice> choices_from(const Value &values, const Value &flags)
{
    std::vector<Choice> choices;
    for (const Value &sent : values.items) choices.push_back(choice_from(sent, word_at(flags, choices.size())));
    return choices;
}

Key key_from(const Value &tree)
{
    if (tree.kind == Value::Kind::absent) throw Refused{TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL};
    return {.name = field(tree, 0).text,
            .values = choices_from(field(tree, 4), field(tree, 3)),
            .type = static_cast<TessaryAttributeType>(field(tree, 2).number),
            .attributes = Attributes::from(field(tree, 1))};
}

// An edit is about one value or several, with flags or without.
std::vector<Choice> choices_of(const Request &call)
{
    if (call.takes("values")) return choices_from(call["values"], call.takes("flags") ? call["flags"] : Value::none());
    return {choice_from(call["value"], call.takes("flag") ? static_cast<std::int32_t>(call.number("flag")) : 0)};
}

void add_choice(Key &key, const Choice &choice)
{
    if (named(key.values, choice.name)) throw Refused{TESSARY_RESULT_BAD_PARAM};
    key.values.push_back(choice);
}

} // namespace

Value Choice::to_value() const { return record(name, attributes, subkeys, count_of(subkeys)); }

Value Key::to_value() const { return record(name, attributes, type, column(values, &Choice::flags), values, count_of(values)); }

std::optional<std::string> Key::current() const
{
    const auto found = std::ranges::find_if(values, [](const Choice &one) { return one.flags & TESSARY_ATTR_FLAG_CURRENT; });
    return found == values.end() ? free_text : found->name;
}

Settings::Settings(PrintServer &server) : Service(server)
{
    teach_schema();
    teach_defaults();
    teach_edits();
    teach_constraints();
    answer("ATTR_getKeyCommand", reply("key command"));
    answer("ATTR_getValueCommand", reply("value command"));
    answer({"ATTR_generatedSettingsWithSelectedAttrs", "ATTR_generatedSettingsWithSelectedAttrs2"},
           reply(Attributes{{"generated", "yes"}}));
}

void Settings::add_samples()
{
    for (const std::int32_t device : {0, 1}) {
        add(device, {"Duplex", {"print"}, {{"No", factory_default}, {"Yes"}}, "Layout"});
        add(device, {"MediaType", {"print"}, {{"Plain", factory_default}, {"Coated"}, {"Transparency"}}, "Media"});
        exclude(device, {"Duplex", "Yes"}, {"MediaType", "Transparency"});
    }
}

void Settings::add(std::int32_t device, Key key)
{
    const auto held = lock();
    remove(device, key.name);
    devices_[device].scopes.insert(key.scopes.begin(), key.scopes.end());
    devices_[device].keys.push_back(std::move(key));
}

void Settings::add_text(std::int32_t device, const std::string &key, const std::string &text, std::vector<std::string> scopes)
{
    add(device, {.name = key, .scopes = std::move(scopes), .values = {{text, factory_default}}, .takes_any_text = true});
}

void Settings::add_scope(std::int32_t device, const std::string &scope)
{
    const auto held = lock();
    devices_[device].scopes.insert(scope);
}

void Settings::remove(std::int32_t device, std::string_view key)
{
    const auto held = lock();
    std::erase_if(devices_[device].keys, [key](const Key &one) { return one.name == key; });
}

void Settings::exclude(std::int32_t device, Setting one, Setting other)
{
    const auto held = lock();
    devices_[device].exclusions.emplace_back(one, other);
    devices_[device].exclusions.emplace_back(other, one);
}

std::optional<Key> Settings::key(std::int32_t device, std::string_view name) const
{
    const auto held = lock();
    const Key *const found = devices_.contains(device) ? named(devices_.at(device).keys, name) : nullptr;
    return found ? std::optional(*found) : std::nullopt;
}

std::optional<std::string> Settings::default_of(std::int32_t device, std::string_view name) const
{
    const auto found = key(device, name);
    return found ? found->current() : std::nullopt;
}

Attributes Settings::defaults(std::int32_t device, std::string_view scope) const
{
    const auto held = lock();
    Attributes all;
    if (!devices_.contains(device)) return all;
    for (const Key &key : devices_.at(device).keys)
        if (is_in(key, scope)) all.entries.push_back({key.name, key.current()});
    return all;
}

void Settings::set_defaults(std::int32_t device, const Attributes &defaults)
{
    const auto held = lock();
    std::vector<Key> &keys = device_at(device).keys;
    std::vector<Key> changed = keys;
    for (const Attribute &entry : defaults.entries)
        make_default(key_in(changed, entry.key), entry.value ? *entry.value : throw Refused{TESSARY_RESULT_VALUE_NOT_FOUND});
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto before = keys[i].current(), now = changed[i].current();
        if (now != before) push_event(default_changed, 0, device, 0, ended(keys[i].name, now.value_or(""), before.value_or("")));
    }
    keys = std::move(changed);
}

void Settings::teach_schema()
{
    teach("ATTR_getScopes", [this](const Request &call) { return reply(device_of(call).scopes); });
    teach("ATTR_getGroups", [this](const Request &call) {
        std::set<std::string> groups;
        for (const Key &key : keys_of(call))
            if (!key.group.empty()) groups.insert(key.group);
        return reply(groups);
    });
    teach("ATTR_getAttributeKeys", [this](const Request &call) {
        const std::vector<Key> keys = keys_of(call);
        return reply(column(keys, &Key::name), column(keys, scopes_text), column(keys, &Key::type));
    });
    teach("ATTR_getAttributeKeysEx", [this](const Request &call) {
        const std::vector<Key> keys = keys_of(call);
        return reply(keys, column(keys, scopes_text));
    });
    teach("ATTR_getAttributeKey", [this](const Request &call) { return reply(key_of(call), scopes_text(key_of(call))); });
    teach("ATTR_getAttributeValues", [this](const Request &call) {
        return reply(column(key_of(call).values, &Choice::name), column(key_of(call).values, &Choice::flags));
    });
    teach("ATTR_getAttributeValuesEx",
          [this](const Request &call) { return reply(key_of(call).values, column(key_of(call).values, &Choice::flags)); });
    teach("ATTR_getTessaryValue", [this](const Request &call) {
        const Choice &choice = choice_in(key_of(call), call.text("value"));
        return reply(choice, choice.flags);
    });
}

void Settings::teach_defaults()
{
    const auto device = [](const Request &call) { return static_cast<std::int32_t>(call.number("device_index")); };
    teach("ATTR_getDefault", [this](const Request &call) { return reply(key_of(call).current()); });
    teach("ATTR_getMultipleDefaults", [this](const Request &call) {
        std::vector<Key> &keys = device_of(call).keys;
        return reply(column(call.texts("keys"), [&](const std::string &name) { return key_in(keys, name).current(); }));
    });
    teach("ATTR_getAvailableDefaults", [=, this](const Request &call) {
        const auto value = [&](const std::string &name) { return default_of(device(call), name); };
        const auto has_one = [&](const std::string &name) { return value(name).has_value(); };
        return reply(column(call.texts("keys"), value), column(call.texts("keys"), has_one));
    });
    teach("ATTR_setDefault", [=, this](const Request &call) {
        set_defaults(device(call), {{call.text("key"), call.optional_text("value")}});
    });
    teach("ATTR_setMultipleDefaults", [=, this](const Request &call) {
        const auto defaults = call.attributes("newdefaults");
        set_defaults(device(call), defaults ? *defaults : throw Refused{TESSARY_RESULT_MALFORMED_ATTRIBUTES});
    });
}

// The edit is made for each value of the request, on a copy of the key, so that a refusal changes nothing.
template <class Edit>
void Settings::teach_edit(const Calls &calls, TessaryScopeEventType type, Edit edit)
{
    teach(calls, [=, this](const Request &call) {
        Key key = key_of(call);
        const auto tell = [&](TessaryScopeEventType what, const std::string &before, const std::string &now) {
            push_event(scope_changed, 0, static_cast<std::int32_t>(call.number("device_index")), what,
                       ended(key.name, scopes_text(key), before, now));
        };
        const bool replaces = type == TESSARY_SCOPE_EVENT_TYPE_VALUES_CLEARED;
        const std::vector<Choice> choices = choices_of(call);
        if (replaces) key.values.clear();
        for (const Choice &choice : choices) edit(key, choice);
        key_of(call) = key;

        if (replaces) tell(type, "", "");
        const auto each = replaces ? TESSARY_SCOPE_EVENT_TYPE_VALUE_ADDED : type;
        for (const Choice &choice : choices)
            tell(each, each == TESSARY_SCOPE_EVENT_TYPE_VALUE_ADDED ? "" : choice.name,
                 each == TESSARY_SCOPE_EVENT_TYPE_VALUE_DELETED ? "" : choice.name);
    });
}

void Settings::teach_edits()
{
    teach_edit({"ATTR_setValues", "ATTR_setTessaryValues", "ATTR_setTessaryValuesEx"}, TESSARY_SCOPE_EVENT_TYPE_VALUES_CLEARED,
               add_choice);
    teach_edit({"ATTR_addTessaryValue", "ATTR_addTessaryValues"}, TESSARY_SCOPE_EVENT_TYPE_VALUE_ADDED, add_choice);
    teach_edit({"ATTR_editTessaryValue", "ATTR_editTessaryValues"}, TESSARY_SCOPE_EVENT_TYPE_VALUE_CHANGED,
               [](Key &key, const Choice &sent) { choice_in(key, sent.name) = sent; });
    teach_edit({"ATTR_setTessaryValueFlag", "ATTR_setTessaryValuesFlag"}, TESSARY_SCOPE_EVENT_TYPE_VALUE_FLAG_CHANGED,
               [](Key &key, const Choice &sent) { choice_in(key, sent.name).flags = sent.flags; });
    teach_edit({"ATTR_deleteTessaryValue", "ATTR_deleteTessaryValues"}, TESSARY_SCOPE_EVENT_TYPE_VALUE_DELETED,
               [](Key &key, const Choice &sent) {
                   key.values.erase(key.values.begin() + (&choice_in(key, sent.name) - key.values.data()));
               });
}

void Settings::teach_constraints()
{
    teach({"ATTR_checkConstraint", "ATTR_checkConstraintsEx"}, &Settings::check_one);
    teach({"ATTR_checkConstraints", "ATTR_checkConstraints2"}, &Settings::check_all);
    teach("ATTR_getKeyConstraints", [this](const Request &call) {
        const std::string &name = key_of(call).name;
        std::vector<Value> found;
        for (const auto &[one, other] : device_of(call).exclusions)
            if (one.key == name) found.push_back(record(one.key, one.value, other.key, other.value));
        return reply(found);
    });
}

// The solutions are other values for the key that was asked about.
Reply Settings::check_one(const Request &call)
{
    const Device &device = device_of(call);
    const Setting asked{key_of(call).name, call.text("value")};
    const Attributes others = call.takes("attrs") ? call.attributes("attrs").value_or(Attributes()) : Attributes();
    const auto conflict = device.conflict(asked, others);
    if (!conflict) return {};
    return {TESSARY_RESULT_CONSTRAINTS_VIOLATED, to_values(conflict->key, conflict->value, device.solutions(asked.key, others))};
}

// The conflict is the first pair that doesn't go together; each solution has another value for the first of the two.
Reply Settings::check_all(const Request &call)
{
    const Device &device = device_of(call);
    const auto asked = call.attributes("attr");
    if (!asked) throw Refused{TESSARY_RESULT_MALFORMED_ATTRIBUTES};
    for (const Attribute &entry : asked->entries) {
        const auto conflict = device.conflict({entry.key, entry.value.value_or("")}, *asked);
        if (!conflict) continue;
        const auto as_list = [&](const std::string &value) { return Attributes{{entry.key, value}}; };
        return {TESSARY_RESULT_CONSTRAINTS_VIOLATED,
                to_values(Attributes{{entry.key, entry.value}, {conflict->key, conflict->value}},
                          column(device.solutions(entry.key, *asked), as_list))};
    }
    return {};
}

// A key that isn't among the others counts with its default.
std::optional<Settings::Setting> Settings::Device::conflict(const Setting &setting, const Attributes &others) const
{
    for (const auto &[one, other] : exclusions) {
        const Key *const key = named(keys, other.key);
        if (one != setting || !key) continue;
        if ((others.find(other.key) ? others.value(other.key) : key->current()) == other.value) return other;
    }
    return std::nullopt;
}

std::vector<std::string> Settings::Device::solutions(const std::string &name, const Attributes &others) const
{
    std::vector<std::string> found;
    if (const Key *const key = named(keys, name))
        for (const Choice &choice : key->values)
            if (!conflict({name, choice.name}, others)) found.push_back(choice.name);
    return found;
}

Settings::Device &Settings::device_at(std::int64_t index)
{
    return find_or_refuse(devices_, index, TESSARY_RESULT_BAD_DEVICE_INDEX);
}

// A call that names no device means the first.
Settings::Device &Settings::device_of(const Request &call)
{
    return device_at(call.takes("device_index") ? call.number("device_index") : 0);
}

Key &Settings::key_of(const Request &call)
{
    return key_in(device_of(call).keys, call.text(call.takes("keyname") ? "keyname" : "key"));
}

std::vector<Key> Settings::keys_of(const Request &call)
{
    const Device &device = device_of(call);
    const std::string &scope = call.text("scope");
    if (!device.scopes.contains(scope)) throw Refused{TESSARY_RESULT_NO_SUCH_SCOPE};
    std::vector<Key> keys;
    std::ranges::copy_if(device.keys, std::back_inserter(keys), [&](const Key &key) { return is_in(key, scope); });
    return keys;
}

} // namespace printserver
