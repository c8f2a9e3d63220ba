// Watches the core's heap from a test: which blocks are out, and what happens when there is no more. The program's own
// definitions stand in front of the core's, so include this in one source file only.
#pragma once

#include <dlfcn.h>

#include <cstring>
#include <mutex>
#include <set>

#include "zorpcore.h"

namespace heap_watch {

inline std::set<void *> &blocks() // out and not yet released
{
    static std::set<void *> all;
    return all;
}
inline int allocations_left = -1; // -1: no limit
inline std::size_t bytes = 0;     // handed out so far

// The library's threads allocate under this lock. While they are at work, a test uses nothing of the above but this count.
inline std::mutex lock;
inline std::size_t count()
{
    const std::lock_guard held(lock);
    return blocks().size();
}

inline void release_all()
{
    while (!blocks().empty()) tessary_core_free(*blocks().begin());
}

template <class Function>
Function *core(const char *name)
{
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, name));
}

// Makes one allocation, if the limit allows it.
template <class Allocate>
void *watched(std::size_t size, Allocate allocate)
{
    const std::lock_guard held(lock);
    if (allocations_left == 0) return nullptr;
    if (allocations_left > 0) --allocations_left;
    void *const block = allocate();
    if (block) blocks().insert(block);
    if (block) bytes += size;
    return block;
}

} // namespace heap_watch

void *tessary_core_malloc(int32 size)
{
    static auto *const allocate = heap_watch::core<void *(int32)>("tessary_core_malloc");
    return heap_watch::watched(static_cast<std::size_t>(size), [&] { return allocate(size); });
}

void *tessary_core_calloc(int32 count, int32 size)
{
    static auto *const allocate = heap_watch::core<void *(int32, int32)>("tessary_core_calloc");
    return heap_watch::watched(static_cast<std::size_t>(int64{count} * size), [&] { return allocate(count, size); });
}

// Only follows the block: growing isn't limited.
void *tessary_core_realloc(void *block, int32 size)
{
    static auto *const resize = heap_watch::core<void *(void *, int32)>("tessary_core_realloc");
    const std::lock_guard held(heap_watch::lock);
    void *const resized = resize(block, size);
    if (resized) heap_watch::blocks().erase(block);
    if (resized) heap_watch::blocks().insert(resized);
    return resized;
}

char *tessary_core_strdup(const char *text)
{
    static auto *const copy = heap_watch::core<char *(const char *)>("tessary_core_strdup");
    return text ? static_cast<char *>(heap_watch::watched(std::strlen(text) + 1, [&] { return copy(text); })) : nullptr;
}

void tessary_core_free(void *block)
{
    static auto *const release = heap_watch::core<void(void *)>("tessary_core_free");
    const std::lock_guard held(heap_watch::lock);
    heap_watch::blocks().erase(block);
    release(block);
}
