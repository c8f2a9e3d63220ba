#include "api/jobs/packed_attributes.h"

#include <cstring>
#include <memory>
#include <stdexcept>

#include "api/shared/numbers.h"
#include "api/shared/payload.h"

namespace zorp10 {
namespace {

constexpr std::size_t most_levels = 64;
constexpr char separator_with_level_values = 5;

void check_level(std::size_t level)
{
    if (level > most_levels) throw std::length_error("its attributes are nested too deeply");
}

// Unlike a Payload it can do without a length.
class ListReader {
public:
    explicit ListReader(const char *start, std::size_t length = std::numeric_limits<int32>::max()) : at_(start), left_(length) {}

    const char *position() const { return at_; }

    // Nothing: it is cut, and so is all that would follow.
    std::optional<std::string_view> text() { return take(visible() + 1); }

    // One of the two letters, or after a complaint any other. Nothing: it is cut.
    std::optional<char> marker(std::string_view letters, const char *name)
    {
        const auto marker = take(2);
        if (!marker) return std::nullopt;
        const char *const text = marker->data();
        if (letters.find(*text) == letters.npos)
            tessary_trace1(__FILE__, __LINE__, "ERROR: parse error for job event (attributes, %s) [%.*s]\n", name,
                           static_cast<int>(strnlen(text, std::min(left_ + 2, longest_complaint))), text);
        return *text;
    }

private:
    static constexpr std::size_t longest_complaint = 256; // else many bad markers in one long text would take quadratic time

    std::size_t visible() const { return left_ > 0 ? strnlen(at_, left_) : 0; }

    // Gives the bytes without their last.
    std::optional<std::string_view> take(std::size_t bytes)
    {
        if (bytes > left_) {
            left_ = 0;
            return std::nullopt;
        }
        left_ -= bytes;
        return std::string_view(std::exchange(at_, at_ + bytes), bytes - 1);
    }

    const char *at_;
    std::size_t left_;
};

struct FreeNodes {
    void operator()(PackedAttribute *first) const { vkt_free_attributes(first, 1); }
};
using Nodes = std::unique_ptr<PackedAttribute, FreeNodes>;

Nodes read_nodes(ListReader &from, std::size_t level = 1)
{
    Nodes first;
    for (PackedAttribute *last = nullptr;;) {
        const auto key = from.text();
        if (!key || key->empty()) break;
        const auto value = from.text();
        const auto locked = from.marker("LU", "locked");
        if (!value || !locked) break;
        check_level(level);

        PackedAttribute *const node = allocate<PackedAttribute>();
        if (last)
            last->next = node;
        else
            first.reset(node);
        last = node;
        node->key = new_text(*key).release();
        node->locked = locked != 'U';
        const bool has_list = from.marker("ST", "subattr") == 'S';
        if (has_list) node->nested = read_nodes(from, level + 1).release();
        if (!has_list || node->nested || !value->empty()) node->value = new_text(*value).release();
        if (from.marker("PN", "previous") != 'P') break;
    }
    return first;
}

AttributeList list_of(const PackedAttribute *node)
{
    ListBuilder list;
    for (; node; node = node->next) list.add(node->key, node->value, node->locked != 0, list_of(node->nested));
    return list.finish_unless_empty();
}

AttributeList read_list(ListReader from) { return list_of(read_nodes(from).get()); }

struct Level {
    std::string_view key;
    std::optional<std::string_view> value;
};

// Each with an empty value.
std::vector<Level> levels_of(std::string_view path, char separator)
{
    std::vector<Level> levels;
    do {
        check_level(levels.size() + 1);
        if (path.starts_with(separator)) path.remove_prefix(1);
        const std::size_t cut = path.find(separator); // a path holds no NUL, so 0 cuts nowhere
        levels.push_back({path.substr(0, cut), ""});
        path = cut == path.npos ? "" : path.substr(cut + 1);
    } while (!path.empty());
    return levels;
}

struct Change {
    std::vector<Level> levels;
    std::optional<int32> device_index{};
    std::optional<std::string_view> level_values{}; // all behind the value's flag
};

std::optional<Change> read_change(Payload from, char separator)
{
    const auto path = from.whole_text();
    const auto value = from.whole_text();
    if (!path || !value) return std::nullopt;
    Change change{levels_of(*path, separator)};
    change.levels.back().value = value;

    auto device = from.whole_text();
    if (device) change.device_index = take_number<int32>(*device);
    if (!device || from.at_end()) return change;
    if (from.rest().front() == '0') change.levels.back().value.reset();
    change.level_values = from.rest().substr(1);
    return change;
}

void take_level_values(Change &change, char separator)
{
    if (separator != separator_with_level_values || change.levels.size() < 2 || !change.level_values) return;
    Payload from(*change.level_values);
    for (Level &level : change.levels) {
        const auto value = from.whole_text() ? from.whole_text() : std::nullopt; // behind a key, which says nothing new
        if (value && level.value) level.value = value;
    }
}

AttributeList chain_of(const std::vector<Level> &levels, int32 locked)
{
    AttributeList chain;
    for (auto level = levels.rbegin(); level != levels.rend(); ++level) {
        Text value = level->value ? new_text(*level->value) : Text();
        chain = ListBuilder().add(new_text(level->key), std::move(value), false, std::move(chain)).finish();
        if (level == levels.rbegin()) chain->locked[0] = static_cast<boolean>(locked);
    }
    return chain;
}

} // namespace

void take_device_index(const TessaryAttributes *list, int32 &device_index)
{
    for (const Attribute entry : Entries(list))
        if (entry.has_key(device_index_key)) device_index = leading_number<int32>(entry.value).value_or(device_index);
}

AttributeList unpack_list(std::string_view bytes) { return read_list(ListReader(bytes.data(), bytes.size())); }

AttributeList unpack_change(std::string_view bytes, char separator, int32 locked, int32 &device_index)
{
    auto change = read_change(Payload(bytes), separator);
    if (!change) return nullptr;
    take_level_values(*change, separator);
    device_index = change->device_index.value_or(device_index);
    return chain_of(change->levels, locked);
}

} // namespace zorp10

using namespace zorp10;

TessaryAttributes *tessary_unpack_attributes(const char *packed, int32 *device_index)
try {
    AttributeList list = packed ? read_list(ListReader(packed)) : nullptr;
    if (device_index) take_device_index(list.get(), *device_index);
    return list.release();
} catch (const std::exception &) {
    return nullptr;
}

int32 tessary_tally_and_unpack_vkt_attributes(const char *packed, PackedAttribute **first)
try {
    clear(first);
    if (!packed) return 0;
    ListReader from(packed);
    Nodes nodes = read_nodes(from);
    if (first) *first = nodes.release();
    return static_cast<int32>(from.position() - packed);
} catch (const std::exception &) {
    return 0;
}

TessaryAttributes *tessary_vkt_createAttributes(const PackedAttribute *first)
try {
    return list_of(first).release();
} catch (const std::bad_alloc &) {
    return nullptr;
}

void vkt_free_attributes(PackedAttribute *first, int32 with_following)
{
    for (PackedAttribute *node = first; node;) {
        tessary_core_free(node->key);
        tessary_core_free(node->value);
        vkt_free_attributes(node->nested, 1);
        tessary_core_free(std::exchange(node, with_following ? node->next : nullptr));
    }
}

TessaryAttributes *tessary_unpack_attribute(const char *change, int32 length, signed char separator, int32 locked,
                                            int32 *device_index, int32 depth, const char **level_values)
try {
    const auto bytes = elements(change, length);
    auto read = read_change(Payload(std::string_view(bytes.data(), bytes.size())), static_cast<char>(separator));
    if (!read) return nullptr;
    if (depth == 0) take_level_values(*read, static_cast<char>(separator));
    if (read->device_index) put(device_index, *read->device_index);
    if (read->level_values) put(level_values, read->level_values->data());
    return chain_of(read->levels, locked).release();
} catch (const std::exception &) {
    return nullptr;
}
