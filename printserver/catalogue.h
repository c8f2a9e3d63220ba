// Every remote call that the library can make, written by the build from the headers that declare them.
#pragma once

#include <cstdint>
#include <span>

namespace printserver {

struct CatalogueEntry {
    const char *name;
    const char *call_fingerprint;
    const char *interface_fingerprint;
    const char *request; // call formats
    const char *reply;
    std::int32_t major; // version of the family
    std::int32_t minor;
};

extern const std::span<const CatalogueEntry> catalogue;

} // namespace printserver
