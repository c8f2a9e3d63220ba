// Attribute lists as the server keeps them and tests compare them.
#pragma once

#include <iosfwd>
#include <optional>

#include "values.h"

namespace printserver {

struct Attribute;

// Attributes{{"title", "Menu"}, {"no value"}, {"media", std::nullopt, Attributes{{"size", "A4"}}}}
struct Attributes {
    std::vector<Attribute> entries; // in order; a key may stand twice

    Attributes();
    Attributes(std::initializer_list<Attribute> given);

    // The first entry with the key. NULL: there is none.
    const Attribute *find(std::string_view key) const;
    Attribute *find(std::string_view key);
    std::optional<std::string> value(std::string_view key) const; // nothing: no entry, or one without a value
    Attribute &operator[](std::string_view key);                  // added at the end if it isn't there
    bool erase(std::string_view key);                             // false: it wasn't there
    // The entries whose keys the mask has. Without a mask, all.
    Attributes masked(const std::optional<Attributes> &mask) const;

    zorpcore::Value to_value() const;
    // Nothing for a list that is absent. Arrays that it lacks count as NULL values, open locks and absent lists; a NULL key
    // becomes an empty one.
    static std::optional<Attributes> from(const zorpcore::Value &list);

    bool operator==(const Attributes &other) const;
};

struct Attribute {
    std::string key;
    std::optional<std::string> value{};
    std::optional<Attributes> nested{};
    bool locked = false;

    bool operator==(const Attribute &) const = default;
};

std::ostream &operator<<(std::ostream &to, const Attribute &entry);
std::ostream &operator<<(std::ostream &to, const Attributes &list);

} // namespace printserver
