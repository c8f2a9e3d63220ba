// Exceptions as a readable report: a line for each message, in the server's localised words.
#include <array>
#include <string>

#include "api/shared/attributes.h"
#include "api/shared/numbers.h"
#include "api/shared/two_waits.h"

using namespace zorp10;

namespace {

using Values = std::array<std::string, 4>;

struct Message {
    std::string text; // keys of localised texts
    std::string source;
    Values parameters;
    int64 count;
    int64 first_location;
};

// Gives what stands before the first brace. After that only what stands in braces counts.
std::string_view parse_value_and_variable_params(std::string_view text, Values &parameters)
{
    auto open = text.find('{');
    const std::string_view before = text.substr(0, open);
    for (std::string &parameter : parameters) {
        const auto close = text.find('}', open);
        if (close == text.npos) break;
        parameter = text.substr(open + 1, close - open - 1);
        open = text.find('{', close);
    }
    return before;
}

std::string_view trim_trailing_blanks(std::string_view text) { return text.substr(0, text.find_last_not_of(' ') + 1); }

// "text key,source key {parameter}{parameter}"
bool read_key(std::string_view key, Message &message)
{
    const std::string_view keys = trim_trailing_blanks(parse_value_and_variable_params(key, message.parameters));
    const auto comma = keys.find(',');
    if (key.starts_with('.') || comma == keys.npos) return false;
    message.text = keys.substr(0, comma);
    message.source = keys.substr(comma + 1);
    return true;
}

// "count,first location"
bool read_value(std::string_view value, Message &message)
{
    const auto count = take_number<int64>(value);
    if (!count || !value.starts_with(',')) return false;
    value.remove_prefix(1);
    const auto first_location = take_number<int64>(value);
    if (!first_location) return false;
    message.count = *count;
    message.first_location = *first_location;
    return true;
}

class LocalisedTexts {
public:
    LocalisedTexts(TessarySessionHandle *session, const char *context)
        : session_(session), context_(context), waits_(session ? session->server_handle : nullptr)
    {
    }

    std::string find(const std::string &key, std::string_view otherwise)
    {
        Text text;
        waits_.note(trpc_blocking_LOCL_getStringWithContext(session_, context_, key.c_str(), text.out(), nullptr));
        return std::string(text ? text.get() : otherwise);
    }

private:
    TessarySessionHandle *const session_;
    const char *const context_;
    TwoWaits waits_;
};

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
    clear(output_buf);
    LocalisedTexts texts(locl, topkey);
    const std::string layout = texts.find("format", "msg(%s) src(%s) count(%d) first_loc(%d)");
    std::string report;
    for (const Attribute entry : Entries(attrs)) {
        Message message;
        if (!entry.key || !entry.value || !read_value(entry.value, message) || !read_key(entry.key, message)) continue;
        const std::string text = fill(texts.find(message.text, message.text), "s", message.parameters);
        const std::string source = texts.find(message.source, message.source);
        report += fill(layout, "sd", {text, source, std::to_string(message.count), std::to_string(message.first_location)});
        report += '\n';
    }
    new_text(report).hand_to(output_buf);
}
