// Times, memory and how they are told.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>

#include <malloc.h>

namespace bench {

using Clock = std::chrono::steady_clock;

inline double seconds(int times, const std::function<void()> &what)
{
    const auto start = Clock::now();
    for (int i = 0; i < times; ++i) what();
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// How many times as long as the other the first one takes. They run in turns, and each counts by its median, since now and
// then the machine disturbs a round, or favours it. What prepares each run isn't timed.
inline double ratio(
    const std::function<void()> &one, const std::function<void()> &other, const std::function<void()> &prepare = [] {})
{
    constexpr int rounds = 15;
    double times[2][rounds];
    for (int round = 0; round < rounds; ++round) {
        prepare();
        times[0][round] = seconds(1, one);
        prepare();
        times[1][round] = seconds(1, other);
    }
    for (auto &all : times) std::ranges::sort(all);
    return times[0][rounds / 2] / times[1][rounds / 2];
}

inline long resident_kib()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::strtol(line.c_str() + 6, nullptr, 10);
    return 0;
}

inline double heap_kib()
{
    const auto heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd) / 1024;
}

inline void report(const char *what, double value, const char *goal) { std::printf("%-58s %8.2f   (%s)\n", what, value, goal); }

} // namespace bench
