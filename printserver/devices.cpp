#include "devices.h"

namespace printserver {

Devices::Devices(PrintServer &server) : Service(server)
{
    teach("DEV_getNumDevices", [this](const Request &) { return Reply{count()}; }); // in place of a result
}

} // namespace printserver
