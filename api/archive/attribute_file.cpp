// The first line counts the records. A record has four lines, its lock, key, value and number of sub-records, and these follow
// it.
#include "api/archive/attribute_file.h"

#include <cstdio>
#include <unordered_map>

#include "api/archive/directory.h"
#include "api/shared/local_files.h"
#include "api/shared/numbers.h"
#include "pipe_signal.h"

namespace zorp10::archive {
namespace {

constexpr int most_levels = 32;
constexpr std::size_t longest_first_line = 2047;

// As scanf reads a hexadecimal number: with a blank or a sign before it, and whatever follows it.
std::optional<char> byte_of(std::string_view pair)
{
    const bool is_negative = pair.starts_with('-');
    if (pair.find_first_of("+- \t\v\f\r") == 0) pair.remove_prefix(1);
    unsigned number = 0;
    if (std::from_chars(pair.data(), pair.data() + pair.size(), number, 16).ec != std::errc()) return std::nullopt;
    return static_cast<char>(is_negative ? 0 - number : number);
}

Text from_hex(std::string_view digits)
{
    Text text(allocate<char>(digits.size() / 2 + 2));
    for (std::size_t at = 0; at < digits.size(); at += 2) {
        const std::string_view pair = digits.substr(at, 2);
        const auto byte = byte_of(pair);
        if (!byte) {
            const zorpcore::NoPipeSignal quiet(stdout);
            std::printf("unhexify_string: invalid hex substring [%s]\n", std::string(pair).c_str());
            break;
        }
        text.get()[at / 2] = *byte;
    }
    return text;
}

struct Record {
    Text key;
    Text value;
    bool locked;
    AttributeList nested;
};

// Applications know the entries in the reverse of the file's order. A repeated key has the place of its last record, and the
// contents of its first.
AttributeList list_of(std::vector<Record> &records)
{
    std::unordered_map<std::string_view, Record *> first_with_key;
    for (Record &record : records) first_with_key.try_emplace(record.key.get(), &record);
    ListBuilder list;
    for (auto record = records.rbegin(); record != records.rend(); ++record) {
        if (!record->key) continue; // it has gone to the place of a later one
        if (Record *const first = std::exchange(first_with_key.at(record->key.get()), nullptr))
            list.add(std::move(first->key), std::move(first->value), first->locked, std::move(first->nested));
    }
    return list.finish_unless_empty();
}

class Reader {
public:
    Reader(std::string_view file, bool is_hex) : rest_(file), is_hex_(is_hex) {}

    AttributeList read()
    {
        std::string_view first = line(longest_first_line);
        first = first.substr(0, first.find('\r'));
        return level(take_number<int64>(first).value_or(0), 0);
    }

private:
    // A bad record ends its own level only.
    AttributeList level(int64 count, int depth)
    {
        std::vector<Record> records;
        while (depth < most_levels && std::ssize(records) < count) {
            const auto locked = number();
            if (!locked) break;
            Text key = text();
            Text value = text();
            const auto below = number();
            if (!below) break;
            records.push_back({std::move(key), std::move(value), (*locked & 0xFF) != 0, level(*below, depth + 1)});
        }
        return records.empty() ? nullptr : list_of(records);
    }

    std::string_view line(std::size_t room = std::string_view::npos)
    {
        const std::string_view within = rest_.substr(0, room);
        const std::string_view taken = within.substr(0, within.find('\n'));
        rest_.remove_prefix(std::min(taken.size() + 1, within.size()));
        return taken.substr(0, taken.find('\0'));
    }

    std::optional<int64> number()
    {
        std::string_view digits = line();
        return take_number<int64>(digits);
    }

    Text text() { return is_hex_ ? from_hex(line()) : new_text(line()); }

    std::string_view rest_;
    const bool is_hex_;
};

} // namespace

AttributeList read_attribute_file(const std::string &directory)
{
    if (const auto file = read_file(directory + '/' + hex_attribute_file)) return Reader(*file, true).read();
    if (const auto file = read_file(directory + '/' + plain_attribute_file)) return Reader(*file, false).read();
    return nullptr;
}

} // namespace zorp10::archive
