// A record with a field of every kind, and its descriptor, for tests of the call formats.
#pragma once

#include <cstddef>

#include <zorp10/common.h>

struct Entry {
    char **names = nullptr;
    boolean *flags = nullptr;
    Entry **children = nullptr;
    int32 count = 0;
    char *title = nullptr;
    Entry *next = nullptr;
    int64 size = 0;
    float32 ratio = 0;
    boolean open = 0;
};

extern const int64 entry_table[];
inline char entry_format[] = "%b%f%l%0*{%0s%n%0n@0*{%0n@b%0n@0s";

// clang-format off
#define AT(field) offsetof(Entry, field)
#define ENTRY reinterpret_cast<int64>(entry_format), reinterpret_cast<int64>(entry_table)
inline const int64 entry_table[] = {
    sizeof(Entry),
    AT(open), AT(ratio), AT(size), AT(next), ENTRY, AT(title), AT(count),
    AT(children), 1, AT(count), ENTRY,
    AT(flags), 1, AT(count),
    AT(names), 1, AT(count)};
#undef ENTRY
#undef AT
// clang-format on
