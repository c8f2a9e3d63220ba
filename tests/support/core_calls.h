// Connections and calls as the core makes them, without the library.
#pragma once

#include <optional>
#include <vector>

#include "values.h"
#include "zorpcore.h"

// The version is a parameter by value, so whatever the core writes through its address is lost to
// the caller.
inline int32 connection_to(int port, int32 version = 0, int32 timeout = 10, bool tls = false, const char *host = "127.0.0.1")
{
    return tessary_trpc_io_initialize(host, port, &version, timeout, 0, tls);
}

struct Limits {
    int32 total = 20;
    int32 idle = 0;
    bool one_way = false;
    TessaryNBTicket *ticket = nullptr;
};

// Without a reply, values stays empty as an optional, which differs from a reply that holds no
// values.
struct Result {
    int32 code = 0;
    std::optional<std::vector<zorpcore::Value>> values;
};

inline Result call(int32 uid, const char *name, const std::vector<zorpcore::Value> &arguments = {}, const Limits &limits = {})
{
    const zorpcore::Bytes request = zorpcore::write_body(arguments, nullptr, false);
    char *reply = nullptr;
    Result result;
    result.code = trpc_call(uid, name, request.data(), static_cast<int32>(request.size()), nullptr, &reply, 20, 1, 0,
                            limits.total, limits.idle, limits.one_way, "match", limits.ticket, "the tests");
    // The reply starts with its own length in four bytes, which don't count themselves: a length
    // of 12 makes a view of 16 bytes. It has to be read before the block is released below.
    if (reply) result.values = zorpcore::read_body({reply, sizeof(std::uint32_t) + zorpcore::load<std::uint32_t>(reply)}, nullptr);
    tessary_core_free(reply);
    return result;
}
