// What the tests of devices share.
#pragma once

#include <zorp10/dev.h>

#include "server_test.h"
#include "taken.h"

using printserver::Answer;
using printserver::Bend;
using printserver::Value;
using testing::ElementsAre;
using testing::IsEmpty;

inline const Bend without_reply{.answer = Answer::only(0)};
inline const Bend not_offered{.not_offered = true};

// The outputs as they are declared, counts included.
template <class... Outputs>
Bend answering(int32 result, Outputs &&...outputs)
{
    return {.answer = Answer::with(printserver::record(outputs..., result).items)};
}

// For an output that has to be overwritten, or left alone.
template <class T>
T *stale()
{
    static T thing;
    return &thing;
}

// The names of the calls that have arrived since the last time.
inline Texts new_calls(printserver::PrintServer &server)
{
    Texts names;
    for (const printserver::Received &call : server.log())
        if (call.name != "trpc_ping") names.push_back(call.name);
    server.forget();
    return names;
}

class DevicesTest : public ServerTest {
protected:
    explicit DevicesTest(const ConnectionOptions &options = {}) : ServerTest(options) { devices.add_samples(); }

    printserver::Devices &devices = server.devices;
};
