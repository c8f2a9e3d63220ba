// Every remote call that the library can make, written by the build from the headers that declare them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

namespace printserver {

struct Parameter {
    std::string_view name;
    bool output;
    std::string_view count; // of an array
    bool in_room;           // the caller's array, whose count comes with the room in it
};

struct CatalogueEntry {
    const char *name;
    const char *call_fingerprint;
    const char *interface_fingerprint;
    const char *request; // call formats
    const char *reply;
    std::int32_t major; // version of the family
    std::int32_t minor;
    std::span<const Parameter> parameters; // as declared, without the handle that carries the call and without tickets
    bool in_session;
    bool verdict; // a success is an answer
    bool one_way;
};

struct RecordEntry { // of a record that calls can carry
    const char *name;
    const char *format;
    const char *fields; // as declared
};

extern const std::span<const CatalogueEntry> catalogue;
extern const std::span<const RecordEntry> record_catalogue;

// NULL: the library makes no such call.
inline const CatalogueEntry *catalogue_entry(std::string_view name)
{
    const auto found = std::ranges::find(catalogue, name, &CatalogueEntry::name);
    return found == catalogue.end() ? nullptr : &*found;
}

} // namespace printserver
