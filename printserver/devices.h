// The print devices that the server drives.
#pragma once

#include "service.h"

namespace printserver {

class Devices : public Service {
public:
    explicit Devices(PrintServer &server);

    // Devices 0 and 1 are there from the start.
    std::int32_t count() const { return 2; }
};

} // namespace printserver
