#include "job_messages.h"

#include <utility>

#include "reply.h"

namespace printserver {
namespace {

constexpr char level_separator = 5; // keys may hold slashes, and with this one each level's value goes along

bool has_entries_below(const Attribute &entry) { return entry.nested && !entry.nested->entries.empty(); }

// The entries above those of a list.
struct Above {
    std::string path;
    std::string values;
};

void add_changes(std::vector<JobMessage> &messages, const std::string &id, const Attributes &changes, std::int32_t device,
                 const Above &above)
{
    for (const Attribute &entry : changes.entries) {
        const std::string path = above.path + entry.key;
        const std::string value = ended(entry.value.value_or(""));
        const std::string values = above.values + ended(entry.key) + value;
        if (has_entries_below(entry)) {
            add_changes(messages, id, *entry.nested, device, {path + level_separator, values});
            continue;
        }
        const bool is_nested = !above.path.empty();
        std::string data = ended(id, path) + value + ended(std::to_string(device)) + (entry.value ? '1' : '0');
        if (is_nested) data += values;
        messages.push_back({JobMessage::changed, std::move(data), is_nested ? level_separator : 0, entry.locked});
    }
}

} // namespace

std::string packed(const Attributes &list)
{
    std::string text;
    for (const Attribute &entry : list.entries) {
        if (entry.key.empty()) continue;
        if (!text.empty()) text += ended("P");
        text += ended(entry.key, entry.value.value_or(""), entry.locked ? "L" : "U");
        if (has_entries_below(entry))
            text += ended("S") + packed(*entry.nested);
        else
            text += entry.value ? ended("T") : ended("S") + packed({});
    }
    return text + ended(text.empty() ? "" : "N");
}

std::string job_data(const std::string &id, const Attributes &list) { return ended(id) + packed(list); }

std::vector<JobMessage> single_changes(const std::string &id, const Attributes &changes, std::int32_t device)
{
    std::vector<JobMessage> messages;
    add_changes(messages, id, changes, device, {});
    return messages;
}

} // namespace printserver
