// Refuses one allocation of one thread. It replaces the program's operator new, so include this in one source file only.
#pragma once

#include <cstdlib>
#include <new>

inline thread_local int allocations_left = -1; // before the one that fails; -1: none does

void *operator new(std::size_t size)
{
    const bool fails = allocations_left >= 0 && allocations_left-- == 0;
    void *const block = fails ? nullptr : std::malloc(size);
    if (!block) throw std::bad_alloc();
    return block;
}
void *operator new(std::size_t size, const std::nothrow_t &) noexcept { return std::malloc(size); }
void operator delete(void *block) noexcept { std::free(block); }
void operator delete(void *block, std::size_t) noexcept { std::free(block); }
