#include "api/discovery/ini.h"

#include <algorithm>
#include <string>

#include "api/shared/local_files.h"
#include "api/shared/texts.h"

namespace zorp10 {
namespace {

constexpr std::size_t most_bytes = 1 << 20; // room for thousands of servers; whatever else lies there isn't read to its end
constexpr std::size_t longest_line = 511;   // what a line has beyond that counts as the next one

std::string_view take_line(std::string_view &text)
{
    const std::string_view line = text.substr(0, std::min(text.find('\n'), longest_line - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

// What follows the key, without blanks before it and the line's end.
std::string_view value_behind(std::string_view key, std::string_view line)
{
    line.remove_prefix(key.size());
    return without_leading_space(line.substr(0, line.find_first_of("\r\n")));
}

} // namespace

std::vector<Server> read_ini_file(const char *path)
{
    const std::string text = read_file(path, most_bytes).value_or("");
    std::string_view rest = text;
    take_line(rest); // says nothing

    std::vector<Server> servers;
    Server section;
    while (!rest.empty()) {
        const std::string_view line = take_line(rest);
        if (line.starts_with('['))
            section = new_server(line.substr(1, line.find_first_of("]\r\n") - 1));
        else if (!section)
            continue;
        else if (line.starts_with("ServerName="))
            set_address(*section, value_behind("ServerName=", line));
        else if (line.starts_with("Device1="))
            add_device(*section, value_behind("Device1=", line));
        else if (line.starts_with("IPXAddr=")) {
            if (!is_blank(section->ip_address)) servers.push_back(std::move(section));
            section.reset();
        }
    }
    return servers;
}

} // namespace zorp10
