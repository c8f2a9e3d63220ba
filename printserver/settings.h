// The settings of the server's devices: keys with their values and defaults, and which settings exclude each other.
#pragma once

#include <map>
#include <set>

#include <zorp10/attr.h>

#include "service.h"

namespace printserver {

class Settings : public Service {
public:
    struct Key;

    struct Choice {
        std::string name;
        std::int32_t flags = 0; // bits of TessaryAttributeFlag
        std::optional<Attributes> attributes{};
        std::vector<Key> subkeys{};

        Value to_value() const;
    };
    static constexpr std::int32_t factory_default = TESSARY_ATTR_FLAG_FACTORY | TESSARY_ATTR_FLAG_CURRENT;

    // Key{"Duplex", {"print"}, {{"No", factory_default}, {"Yes"}}}
    struct Key {
        std::string name;
        std::vector<std::string> scopes{};
        std::vector<Choice> values{};
        std::string group{};
        TessaryAttributeType type = TESSARY_ATTR_TYPE_STRING;
        std::optional<Attributes> attributes{};
        bool takes_any_text = false;
        std::optional<std::string> free_text{}; // the default while no value is current

        std::optional<std::string> current() const;
        Value to_value() const;
    };

    struct Setting {
        std::string key;
        std::string value;

        bool operator==(const Setting &) const = default;
    };

    explicit Settings(PrintServer &server);
    void add_samples() override;

    // Setting up, of which no client hears. Devices 0 and 1 are there from the start, without keys; naming another makes it.
    // A key replaces the one of its name, and a scope is there once it has been named.
    void add(std::int32_t device, Key key);
    // A key that takes any text, with this one as its factory default.
    void add_text(std::int32_t device, const std::string &key, const std::string &text, std::vector<std::string> scopes = {});
    void add_scope(std::int32_t device, const std::string &scope);
    void remove(std::int32_t device, std::string_view key);
    void exclude(std::int32_t device, Setting one, Setting other);

    // Nothing: there is no such device or key, or it has no default.
    std::optional<Key> key(std::int32_t device, std::string_view name) const;
    std::optional<std::string> default_of(std::int32_t device, std::string_view key) const;
    Attributes defaults(std::int32_t device, std::string_view scope) const;

    // As a client does it: all or none, with events, and throws Refused. Constraints are only for clients to ask about.
    void set_defaults(std::int32_t device, const Attributes &defaults);

private:
    struct Device {
        std::set<std::string> scopes;
        std::vector<Key> keys;
        std::vector<std::pair<Setting, Setting>> exclusions;

        std::optional<Setting> conflict(const Setting &setting, const Attributes &others) const;
        std::vector<std::string> solutions(const std::string &key, const Attributes &others) const;
    };

    void teach_schema();
    void teach_defaults();
    void teach_edits();
    void teach_constraints();
    Reply check_one(const Request &call);
    Reply check_all(const Request &call);
    template <class Edit>
    void teach_edit(const Calls &calls, TessaryScopeEventType type, Edit edit);

    Device &device_at(std::int64_t index);
    Device &device_of(const Request &call);
    Key &key_of(const Request &call);
    std::vector<Key> keys_of(const Request &call);

    std::map<std::int64_t, Device> devices_{{0, {}}, {1, {}}};
};

} // namespace printserver
