#include "api/discovery_ini.h"

#include <algorithm>
#include <cstdio>

namespace zorp10 {
namespace {

constexpr std::size_t most_bytes = 1 << 20; // room for thousands of servers; whatever else lies there isn't read to its end

struct CloseFile {
    void operator()(std::FILE *file) const { std::fclose(file); }
};

// What follows the key, without blanks before it and the line's end.
std::string_view value_behind(std::string_view key, std::string_view line)
{
    line.remove_prefix(key.size());
    line = line.substr(0, line.find_first_of("\r\n"));
    return line.substr(std::min(line.find_first_not_of(" \t\v\f"), line.size()));
}

} // namespace

std::vector<Server> read_ini_file(const char *path)
{
    std::vector<Server> servers;
    const std::unique_ptr<std::FILE, CloseFile> file(std::fopen(path, "rbe"));
    char piece[512];                                                           // a longer line goes on in the next piece
    if (!file || !std::fgets(piece, sizeof piece, file.get())) return servers; // the first line says nothing

    Server section;
    for (std::size_t read = 0; read < most_bytes && std::fgets(piece, sizeof piece, file.get());) {
        const std::string_view line = piece;
        read += line.size() + 1; // a piece may begin with a NUL
        if (line.starts_with('['))
            section = new_server(line.substr(1, line.find_first_of("]\r\n") - 1));
        else if (!section)
            continue;
        else if (line.starts_with("ServerName="))
            set_address(*section, value_behind("ServerName=", line));
        else if (line.starts_with("Device1="))
            add_device(*section, value_behind("Device1=", line));
        else if (line.starts_with("IPXAddr=")) {
            if (section->ip_address && *section->ip_address) servers.push_back(std::move(section));
            section.reset();
        }
    }
    return servers;
}

} // namespace zorp10
