// Knows every ticket that a call was started on, also those that the library keeps to itself. The program's own definition
// stands in front of the core's, so include this in one source file only.
#pragma once

#include <dlfcn.h>

#include <string>

#include "collector.h"
#include "zorpcore.h"

namespace ticket_watch {

struct Started {
    int64 id;
    std::string call;
};
inline Collector<Started> started;

// The calls whose tickets haven't been released, whether they have ended or not.
inline std::vector<std::string> unreleased()
{
    std::vector<std::string> calls;
    for (const auto &[id, call] : started.all())
        if (TessaryNBTicket ticket{id, nullptr}; nb_check_progress(&ticket, nullptr, nullptr, nullptr) == 0)
            calls.push_back(call);
    return calls;
}

} // namespace ticket_watch

int32 trpc_nb_spawn2(TessaryNBTicket *ticket, TessaryResult (*layer)(void *block), void *block, int32 work, const char *name,
                     int32 uid)
{
    static auto *const spawn = reinterpret_cast<decltype(trpc_nb_spawn2) *>(dlsym(RTLD_NEXT, "trpc_nb_spawn2"));
    const int32 result = spawn(ticket, layer, block, work, name, uid);
    if (result == 0) ticket_watch::started.add({ticket->ID, name});
    return result;
}
