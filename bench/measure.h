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

struct Goal {
    bool is_ceiling;
    double limit;
};
constexpr Goal at_most(double limit) { return {true, limit}; }
constexpr Goal at_least(double limit) { return {false, limit}; }
// For pieces of files that a server acknowledges one by one. An idle machine reaches 0.85 to 0.95. About a third of the rest is the
// copy of each piece into its request, or out of its reply; the others are spread over the layers of the call.
constexpr Goal near_bare_throughput = at_least(0.80);
constexpr Goal no_growth_in_kib = at_most(256); // what allocators and buffers on the way may keep

inline int exit_status = EXIT_SUCCESS; // until a goal is missed

inline void report(const std::string &what, double value, Goal goal)
{
    const bool met = goal.is_ceiling ? value <= goal.limit : value >= goal.limit;
    std::printf("  %-92s %8.2f   %s %g%s\n", what.c_str(), value, goal.is_ceiling ? "at most" : "at least", goal.limit,
                met ? "" : "   MISSED");
    if (!met) exit_status = EXIT_FAILURE;
}

// What some work has cost for so many of something.
struct Sample {
    int count;
    double cost;
};

// Whether work costs in proportion to its size. Among four times as many, each should cost the same; it would cost four times as
// much if the work grew with the square.
inline void report_growth(const std::string &one, Sample few, Sample many, const char *unit)
{
    const double each = many.cost / many.count;
    char what[200];
    std::snprintf(what, sizeof what, "%s (%.2f %s), among %d against %d", one.c_str(), each, unit, many.count, few.count);
    report(what, each / (few.cost / few.count), at_most(2));
}

// The same for work that tells its seconds. The few come first, so that the many can be added to them.
inline void report_growth_in_time(const std::string &one, int many, const std::function<double(int count)> &seconds_for)
{
    const Sample few{many / 4, seconds_for(many / 4) * 1e6};
    report_growth(one, few, {many, seconds_for(many) * 1e6}, "us");
}

} // namespace bench
