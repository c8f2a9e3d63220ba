// Times, memory and how they are told.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>

namespace bench {

using Clock = std::chrono::steady_clock;

inline double seconds(int times, const std::function<void()> &what)
{
    const auto start = Clock::now();
    for (int i = 0; i < times; ++i) what();
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// The median of several rounds: one that the machine disturbed doesn't count.
inline double median(const std::function<double()> &round)
{
    double times[7];
    for (double &time : times) time = round();
    std::ranges::sort(times);
    return times[3];
}

inline long resident_kib()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::strtol(line.c_str() + 6, nullptr, 10);
    return 0;
}

inline void report(const char *what, double value, const char *goal) { std::printf("%-58s %8.2f   (%s)\n", what, value, goal); }

} // namespace bench
