#include "api/discovery/messages.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <span>
#include <vector>

#include "api/shared/attributes.h"
#include "api/shared/local_files.h"
#include "api/shared/texts.h"

namespace zorp10 {
namespace {

// --- SNMP messages are nested elements: a tag, the length of the contents, the contents.
enum Tag : uint8 {
    integer = 0x02,
    octet_string = 0x04,
    null = 0x05,
    object_identifier = 0x06,
    sequence = 0x30,
    get_request = 0xa0
};

std::string element(Tag tag, const std::string &contents)
{
    std::string length;
    for (std::size_t rest = contents.size(); rest > 0; rest >>= 8) length.insert(0, 1, static_cast<char>(rest));
    if (contents.size() < 128)
        length.assign(1, static_cast<char>(contents.size()));
    else
        length.insert(0, 1, static_cast<char>(0x80 | length.size()));
    return static_cast<char>(tag) + length + contents;
}

// Seven bits a byte; all but the last have the top bit set.
std::string arc(uint32 number)
{
    std::string groups(1, static_cast<char>(number & 0x7f));
    while (number >>= 7) groups.insert(0, 1, static_cast<char>(0x80 | (number & 0x7f)));
    return groups;
}

std::string query(const SnmpSettings &settings, const char (&request_id)[5], std::initializer_list<uint32> object)
{
    std::string name = "\x2b\x06\x01\x04\x01" + arc(settings.enterprise); // 1.3.6.1.4.1, the private enterprises
    for (const uint32 number : object) name += arc(number);
    const std::string zero = element(integer, std::string(1, '\0'));
    const std::string binding = element(sequence, element(object_identifier, name) + element(null, ""));
    const std::string request = element(integer, request_id) + zero + zero + element(sequence, binding);
    return element(sequence, zero + element(octet_string, settings.community) + element(get_request, request));
}

// The text that ends the reply. Agents differ in what they put before it, so that isn't looked at.
std::string_view last_text(std::string_view reply)
{
    if (reply.ends_with(std::string_view("\x05\x00", 2))) return {}; // no such object
    for (std::size_t length = 0; length < 128 && length + 3 <= reply.size(); ++length) {
        const std::size_t at = reply.size() - length - 1;
        if (static_cast<uint8>(reply[at]) == length && reply[at - 1] == octet_string) return reply.substr(at + 1);
    }
    return {};
}

// --- Probe replies hold big-endian numbers and texts with their NUL. After the first read beyond the end nothing more is
// delivered and ok stays false.
struct Reader {
    std::string_view rest;
    bool ok = true;

    uint32 number()
    {
        uint32 value = 0;
        for (const char byte : take(sizeof value)) value = value << 8 | static_cast<uint8>(byte);
        return value;
    }
    std::string_view text()
    {
        const std::string_view found = take(rest.find('\0')); // without a NUL that is beyond the end
        take(1);
        return found;
    }

private:
    std::string_view take(std::size_t size)
    {
        ok = ok && size <= rest.size();
        const std::string_view taken = rest.substr(0, ok ? size : 0);
        rest.remove_prefix(taken.size());
        return taken;
    }
};

// NULL without any.
char **array_of(std::span<const std::string_view> texts)
{
    return texts.empty() ? nullptr : OwnedArray<char *>::of(texts, new_text).release();
}

constexpr std::string_view info_keys[] = {"trpc version",     "serial number", "server version",
                                          "operating system", "build type",    "VKT version"};

} // namespace

SnmpSettings snmp_settings()
{
    SnmpSettings settings;
    if (const char *const community = std::getenv("ZORP_SNMP_COMMUNITY"); !is_blank(community)) settings.community = community;
    const char *const given = std::getenv("ZORP_SNMP_ENTERPRISE_ARC");
    if (is_blank(given)) return settings;

    constexpr std::string_view enterprises = "1.3.6.1.4.1.";
    const std::string_view text = given;
    const std::string_view number = text.substr(std::min(enterprises.size(), text.size()));
    const auto [end, error] = std::from_chars(number.begin(), number.end(), settings.enterprise);
    if (!text.starts_with(enterprises) || error != std::errc() || end != number.end()) {
        settings.enterprise = SnmpSettings().enterprise;
        tessary_trace1(__FILE__, __LINE__, "ZORP_SNMP_ENTERPRISE_ARC isn't 1.3.6.1.4.1 and one number: %s\n", given);
    }
    return settings;
}

std::string server_name_query(const SnmpSettings &settings) { return query(settings, "\x5d\xda\xd6\x9b", {1, 1, 1, 3, 1, 0}); }

std::string device_name_query(const SnmpSettings &settings, uint32 device)
{
    return query(settings, "\x1a\x60\x3a\x5f", {1, 3, 2, 1, 1, 4, device});
}

Server read_probe_reply(std::string_view reply)
{
    Reader in{reply};
    const uint32 announced = in.number();
    if (!in.ok) return nullptr;
    if (announced != reply.size()) {
        to_standard_error("ERROR: packet sizes do not match: %d != %d\n", static_cast<int32>(announced),
                          static_cast<int32>(reply.size()));
        return nullptr;
    }

    in.number(); // means nothing to us
    const std::string_view name = in.text();
    const uint32 devices = in.number();
    if (!in.ok || devices > in.rest.size()) return nullptr;
    std::vector<std::string_view> texts(2 * devices + std::size(info_keys));
    for (std::string_view &text : texts) text = in.text();
    if (!in.ok) return nullptr;

    Server server = new_server(name);
    server->num_devices = static_cast<int32>(devices);
    const std::span all(texts);
    server->device_pretty_names = array_of(all.first(devices));
    server->device_ugly_names = array_of(all.subspan(devices, devices));
    ListBuilder info;
    for (std::size_t i = 0; i < std::size(info_keys); ++i)
        info.add(new_text(info_keys[i]), new_text(all.last(std::size(info_keys))[i]));
    server->quarn_info = info.finish({.locked = false, .nested = false}).release();
    return server;
}

std::string_view read_server_name(std::string_view reply) { return last_text(reply); }

std::string_view read_device_name(std::string_view reply)
{
    // An agent may count the NUL, and a name of one byte is then an empty one.
    const std::string_view name = last_text(reply);
    return name.size() < 2 || name.front() == '\0' ? std::string_view() : name;
}

} // namespace zorp10
