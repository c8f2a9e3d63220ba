// Every remote call that the library can make, and what else the headers declare, written by the build from them.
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

struct RecordEntry {
    const char *name;
    const char *format; // empty: no call can carry it
    const char *fields; // as declared
};

struct EnumerationValue {
    const char *name;
    std::int64_t number;
};

extern const std::span<const CatalogueEntry> catalogue;
extern const std::span<const RecordEntry> record_catalogue;
extern const std::span<const EnumerationValue> value_catalogue; // of all enumerations
extern const std::span<const char *const> declarations;         // of all operations, those without a remote call too

// NULL: the library makes no such call.
inline const CatalogueEntry *catalogue_entry(std::string_view name)
{
    const auto found = std::ranges::find(catalogue, name, &CatalogueEntry::name);
    return found == catalogue.end() ? nullptr : &*found;
}

} // namespace printserver
