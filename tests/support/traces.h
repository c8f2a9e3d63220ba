// What the library and the core trace, for tests that read it.
#pragma once

#include <cstdio>
#include <mutex>
#include <string>

#include <unistd.h>

#include "local_files.h"
#include "zorpcore.h"

// Both traces in full, for as long as it lives.
class Traces {
public:
    // The hook and the lambda's second argument carry the bare address of this object, so it has
    // to stay where it is; the deleted copies keep it so.
    Traces()
    {
        tessary_trpc_trace_set_hook([](char *line, void *traces) { static_cast<Traces *>(traces)->add(line); }, this);
        trpc_tessary_global_set_debug_bitmask(1);
        trpc_tessary_global_set_dumpfile(path_.c_str());
        tessary_core_set_dumpfile_detail_level(24);
    }
    // Everything is switched off while the members still exist, since add() would otherwise write
    // into a destroyed string.
    ~Traces()
    {
        trpc_tessary_global_set_dumpfile(nullptr);
        trpc_tessary_global_set_debug_bitmask(0);
        tessary_trpc_trace_set_hook(nullptr, nullptr);
        std::remove(path_.c_str());
    }
    Traces(const Traces &) = delete;
    Traces &operator=(const Traces &) = delete;

    // The hook's lines come first and the file's after them, so positions in the result say
    // nothing about the order in time.
    std::string text()
    {
        const std::string calls = contents(path_);
        const std::lock_guard lock(mutex_);
        return lines_ + calls;
    }

private:
    void add(const char *line)
    {
        // Traced lines may come from several threads at once.
        const std::lock_guard lock(mutex_);
        lines_ += line;
    }

    const std::string path_ = "/tmp/zorp10_trace." + std::to_string(getpid());
    std::mutex mutex_;
    std::string lines_;
};
