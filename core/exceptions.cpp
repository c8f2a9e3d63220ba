// Exceptions as a readable report: a line for each message, in the server's localised words.
#include <array>
#include <cstdlib>
#include <string>
#include <string_view>

#include "layers.h"
#include "services/call.h"

namespace {

using Values = std::array<std::string, 4>;

struct Message {
    std::string text; // keys of localised texts
    std::string source;
    Values parameters;
    long count;
    long first_location;
};

// "text key,source key {parameter}{parameter}": after the first brace only what stands in braces counts.
bool read_key(std::string_view key, Message &message)
{
    auto open = key.find('{');
    std::string_view keys = key.substr(0, open);
    keys = keys.substr(0, keys.find_last_not_of(' ') + 1);
    const auto comma = keys.find(',');
    if (key.starts_with('.') || comma == keys.npos) return false;
    message.text = keys.substr(0, comma);
    message.source = keys.substr(comma + 1);

    for (std::string &parameter : message.parameters) {
        const auto close = open == key.npos ? open : key.find('}', open);
        if (close == key.npos) break;
        parameter = key.substr(open + 1, close - open - 1);
        open = key.find('{', close);
    }
    return true;
}

// "count,first location"
bool read_value(const char *value, Message &message)
{
    char *end = nullptr;
    message.count = std::strtol(value, &end, 10);
    if (end == value || *end != ',') return false;
    value = end + 1;
    message.first_location = std::strtol(value, &end, 10);
    return end != value;
}

std::string localised(TessarySessionHandle *session, const char *context, const std::string &key, std::string_view otherwise)
{
    char *text = nullptr;
    trpc_blocking_LOCL_getStringWithContext(session, context, key.c_str(), &text, nullptr);
    const zorp10::CoreBlock owned(text);
    return std::string(text ? text : otherwise);
}

// Puts the values in the place of the placeholders, in their order. The pattern comes from a server, so printf never sees
// it: whatever else it holds is copied as it stands.
std::string fill(std::string_view pattern, std::string_view placeholders, const Values &values)
{
    constexpr std::size_t longest = 255;
    std::string line;
    auto next = values.begin();
    for (std::size_t i = 0; i < pattern.size() && line.size() < longest; ++i) {
        const bool placeholder = pattern[i] == '%' && i + 1 < pattern.size() && next != values.end() &&
                                 placeholders.find(pattern[i + 1]) != placeholders.npos;
        if (placeholder) {
            line += *next++;
            ++i;
        } else {
            line += pattern[i];
        }
    }
    return line.substr(0, longest);
}

} // namespace

void trpc_blocking_process_exception_subattributes(TessaryAttributes *attrs, const char *topkey, TessarySessionHandle *locl,
                                                   char **output_buf)
{
    if (!output_buf) return;
    *output_buf = nullptr;
    const std::string layout = localised(locl, topkey, "format", "msg(%s) src(%s) count(%d) first_loc(%d)");
    std::string report;
    for (int32 i = 0; attrs && attrs->keys && attrs->values && i < attrs->num_attributes; ++i) {
        Message message;
        if (!attrs->keys[i] || !attrs->values[i] || !read_value(attrs->values[i], message) || !read_key(attrs->keys[i], message))
            continue;
        const std::string text = localised(locl, topkey, message.text, message.text);
        const std::string source = localised(locl, topkey, message.source, message.source);
        report += fill(
            layout, "sd",
            {fill(text, "s", message.parameters), source, std::to_string(message.count), std::to_string(message.first_location)});
        report += '\n';
    }
    *output_buf = tessary_core_strdup(report.c_str());
}
