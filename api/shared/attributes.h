// Reading and building attribute lists. One from outside may be NULL, lack any of its arrays, and hold NULL anywhere.
#pragma once

#include <optional>
#include <vector>

#include "api/shared/owned.h"

namespace zorp10 {

// One entry, as long as its list lives. What isn't there is NULL.
struct Attribute {
    const char *key;
    const char *value;
    bool locked;
    TessaryAttributes *nested;
    int32 index;

    bool has_key(std::string_view wanted) const { return key && wanted == key; }
};

// for (const Attribute entry : Entries(list))
class Entries {
public:
    explicit Entries(const TessaryAttributes *list);

    int32 size() const { return size_; }
    Attribute operator[](int32 index) const;

    struct Iterator {
        const Entries *of;
        int32 index;

        Attribute operator*() const { return (*of)[index]; }
        void operator++() { ++index; }
        bool operator==(const Iterator &) const = default;
    };
    Iterator begin() const { return {this, 0}; }
    Iterator end() const { return {this, size_}; }

private:
    const TessaryAttributes *list_;
    int32 size_;
};

// Keys may repeat. An entry that is found may still have no value.
std::optional<Attribute> first_entry(const TessaryAttributes *list, std::string_view key);
std::optional<Attribute> last_entry(const TessaryAttributes *list, std::string_view key);

// Of the first entry with the key. NULL: there is none, or it has no such thing.
const char *value_of(const TessaryAttributes *list, std::string_view key);
const TessaryAttributes *nested_of(const TessaryAttributes *list, std::string_view key);

using AttributeList = Owned<TessaryAttributes>;

// Makes a list of entries in the order in which they are added, in linear time. Equal keys stay apart.
class ListBuilder {
public:
    ListBuilder &add(Text key, Text value, bool locked = false, AttributeList nested = {});
    // Copies the texts, which may be NULL.
    ListBuilder &add(const char *key, const char *value, bool locked = false, AttributeList nested = {});

    // Which arrays the list has beside its keys and values. One without entries has none at all.
    struct Arrays {
        bool locked;
        bool nested;
    };
    // Leaves the builder empty.
    AttributeList finish(Arrays arrays = {.locked = true, .nested = true});
    AttributeList finish_unless_empty() { return entries_.empty() ? nullptr : finish(); }

private:
    struct Entry {
        Text key;
        Text value;
        bool locked;
        AttributeList nested;
    };
    std::vector<Entry> entries_;
};

} // namespace zorp10
