// A server with its sample devices, and the bends and outputs that tests of devices have in common.
#pragma once

#include <zorp10/dev.h>

#include "server_test.h"

inline const Bend without_reply{.answer = Answer::only(0)};
inline const Bend not_offered{.not_offered = true};

// For an output that has to be overwritten, or left alone.
template <class T>
T *stale()
{
    static T thing;
    return &thing;
}

class DevicesTest : public ServerTest {
protected:
    explicit DevicesTest(const ConnectionOptions &options = {}) : ServerTest(options) { devices.add_samples(); }

    printserver::Devices &devices = server.devices;
};
