// The heap of everything that crosses the interface: whoever receives a block gives it back here.
#include <cstdlib>
#include <cstring>
#include <limits>

#include "zorpcore.h"

namespace {
constexpr int64 largest = std::numeric_limits<int32>::max();
}

void *tessary_core_malloc(int32 size) { return size < 0 ? nullptr : std::malloc(static_cast<std::size_t>(size)); }

void *tessary_core_calloc(int32 count, int32 size)
{
    if (count < 0 || size < 0 || int64{count} * size > largest) return nullptr;
    return std::calloc(static_cast<std::size_t>(count), static_cast<std::size_t>(size));
}

void *tessary_core_realloc(void *block, int32 size)
{
    if (size < 0) return nullptr;
    // The system's realloc may free a block that becomes empty, and its owner would free it again.
    return std::realloc(block, size == 0 ? 1 : static_cast<std::size_t>(size));
}

char *tessary_core_strdup(const char *text) { return text ? strdup(text) : nullptr; }

void tessary_core_free(void *block) { std::free(block); }
