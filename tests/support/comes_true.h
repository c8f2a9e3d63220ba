// Waiting for what nothing announces.
#pragma once

#include <chrono>
#include <thread>

// False: it still doesn't hold after a long while.
template <class Condition>
bool comes_true(Condition condition)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition() && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}
