// The datagrams of a search: what is asked, and how the answers are read. Any machine can send one, so none is trusted.
#pragma once

#include <string>

#include "api/discovery/servers.h"

namespace zorp10 {

inline constexpr std::string_view probe("Knock Knock!", 13); // its NUL included

struct SnmpSettings {
    std::string community = "tandem";
    uint32 enterprise = 32473; // reserved for documentation
};
SnmpSettings snmp_settings(); // as the environment has them

std::string server_name_query(const SnmpSettings &settings);
std::string device_name_query(const SnmpSettings &settings, uint32 device); // counted from 1

Server read_probe_reply(std::string_view reply); // NULL: it isn't one
// Empty: the reply has no name.
std::string_view read_server_name(std::string_view reply);
std::string_view read_device_name(std::string_view reply);

} // namespace zorp10
