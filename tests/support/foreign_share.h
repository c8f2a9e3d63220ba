// Imitates a share where all entries belong to one user, who isn't this process's. The program's own definition stands in front
// of the system's, so include this in one source file only.
#pragma once

#include <atomic>

#include <unistd.h>

inline std::atomic<bool> on_foreign_share = false;

[[gnu::visibility("default")]] uid_t geteuid() noexcept { return getuid() + on_foreign_share; }
