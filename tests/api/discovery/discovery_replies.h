// What print servers and their SNMP agents answer to a search, and what it makes of them.
#pragma once

#include <string>
#include <vector>

#include <zorp10/discov.h>

inline const std::vector<std::string> server_versions = {"20", "SN1", "5.1", "Linux", "release", "2.0"};

inline std::string big_endian(unsigned number)
{
    return {static_cast<char>(number >> 24), static_cast<char>(number >> 16), static_cast<char>(number >> 8),
            static_cast<char>(number)};
}

// devices: the pretty names, then the ugly names.
inline std::string probe_reply(const std::string &name, const std::vector<std::string> &devices)
{
    std::string contents = "****" + name + '\0' + big_endian(static_cast<unsigned>(devices.size() / 2));
    for (const auto *const texts : {&devices, &server_versions})
        for (const std::string &text : *texts) contents += text + '\0';
    return big_endian(static_cast<unsigned>(contents.size() + 4)) + contents;
}

// The query's own end, an empty value, says that there is no such object.
inline std::string snmp_reply(std::string query, const std::string &text)
{
    if (text.empty()) return query;
    query.resize(query.size() - 2);
    return query + '\x04' + static_cast<char>(text.size()) + text;
}

// "name at address: devices", the pretty names before the ugly ones
inline std::string summary(const TessaryDiscoveredQuarnEx &server)
{
    std::string text = std::string(server.server_name) + " at " + server.ip_address + ":";
    for (char *const *const names : {server.device_pretty_names, server.device_ugly_names})
        for (int32 i = 0; names && i < server.num_devices; ++i) text += std::string(" ") + names[i];
    return text;
}
inline std::string summary(const TessaryDiscoveredQuarn &server)
{
    return std::string(server.server_name) + " at " + server.ip_address + ": " +
           (server.device_name ? server.device_name : "NULL");
}
