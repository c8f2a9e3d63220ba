// What tests of connections share.
#pragma once

#include <chrono>
#include <cstdio>
#include <fstream>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <thread>

#include <unistd.h>

#include <zorp10/init.h>

#include "printserver.h"
#include "zorpcore.h"

// INIT_connect, where what a test doesn't name is the usual.
struct Connect {
    std::string host = "127.0.0.1";
    const char *username = nullptr;
    const char *password = nullptr;
    const char *application_name = "press";
    const char *application_key = nullptr;
    const char *protocol = "trpc";
    int32 port = -1;
    int32 version = -1;
    int32 timeout = 5;
    int32 tries = 1;
    boolean auto_reconnect = 0;

    // Any of the two operations that take all this.
    template <class Operation = decltype(INIT_connect)>
    TessaryResult operator()(TessaryServerHandle **handle, TessaryNBTicket *ticket = nullptr,
                             Operation *operation = INIT_connect) const
    {
        return operation(host.c_str(), username, password, application_name, application_key, protocol, port, version, timeout,
                         tries, auto_reconnect, handle, ticket);
    }
};

// Both traces in full, for as long as it lives.
class Traces {
public:
    Traces()
    {
        tessary_trpc_trace_set_hook([](char *line, void *traces) { static_cast<Traces *>(traces)->add(line); }, this);
        trpc_tessary_global_set_debug_bitmask(1);
        trpc_tessary_global_set_dumpfile(path_.c_str());
        tessary_core_set_dumpfile_detail_level(24);
    }
    ~Traces()
    {
        trpc_tessary_global_set_dumpfile(nullptr);
        trpc_tessary_global_set_debug_bitmask(0);
        tessary_trpc_trace_set_hook(nullptr, nullptr);
        std::remove(path_.c_str());
    }
    Traces(const Traces &) = delete;
    Traces &operator=(const Traces &) = delete;

    std::string text()
    {
        std::stringstream calls;
        calls << std::ifstream(path_).rdbuf();
        const std::lock_guard lock(mutex_);
        return lines_ + calls.str();
    }

private:
    void add(const char *line)
    {
        const std::lock_guard lock(mutex_);
        lines_ += line;
    }

    const std::string path_ = "/tmp/zorp10_trace." + std::to_string(getpid());
    std::mutex mutex_;
    std::string lines_;
};
