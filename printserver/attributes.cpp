/*
 * Keeps attributes as an ordered list of entries, each with a key, an optional value, a lock and
 * an optional nested list, and converts it to and from the Value record used in calls. Lookups go
 * through find, which scans from the front. to_value and from must agree on the order of the
 * record's fields. The stream operators print a list for people and are not read back here.
 */
#include "attributes.h"

#include <iomanip>
#include <ostream>
#include <utility>

#include "reply.h"

namespace printserver {

Attributes::Attributes() = default;
Attributes::Attributes(std::initializer_list<Attribute> given) : entries(given) {}

const Attribute *Attributes::find(std::string_view key) const
{
    const auto found = std::ranges::find(entries, key, &Attribute::key);
    return found == entries.end() ? nullptr : &*found;
}

// as_const picks the const overload, without which this would call itself. The cast is allowed
// because the object is not const here.
Attribute *Attributes::find(std::string_view key) { return const_cast<Attribute *>(std::as_const(*this).find(key)); }

// An absent entry and an entry without a value look the same; use find to tell them apart.
std::optional<std::string> Attributes::value(std::string_view key) const
{
    const Attribute *const entry = find(key);
    return entry ? entry->value : std::nullopt;
}

// Adds an entry without a value if the key is new. The reference holds until the list next changes
// its entries.
Attribute &Attributes::operator[](std::string_view key)
{
    Attribute *const entry = find(key);
    return entry ? *entry : entries.emplace_back(Attribute{std::string(key)});
}

bool Attributes::erase(std::string_view key)
{
    // Removes all entries with the key, though find sees just the first.
    return std::erase_if(entries, [&](const Attribute &entry) { return entry.key == key; }) > 0;
}

Attributes Attributes::masked(const std::optional<Attributes> &mask) const
{
    Attributes kept;
    // No mask keeps everything, while an empty mask keeps nothing. Nested lists are kept whole, as
    // the mask is compared with the outer keys.
    std::ranges::copy_if(entries, std::back_inserter(kept.entries),
                         [&](const Attribute &entry) { return !mask || mask->find(entry.key); });
    return kept;
}

bool Attributes::operator==(const Attributes &other) const { return entries == other.entries; }

Value Attributes::to_value() const
{
    return record(column(entries, &Attribute::key), column(entries, &Attribute::value), column(entries, &Attribute::locked),
                  column(entries, &Attribute::nested), count_of(entries));
}

std::optional<Attributes> Attributes::from(const Value &list)
{
    if (list.kind != Value::Kind::record) return std::nullopt;
    enum Field { keys, values, locked, nested };
    std::size_t count = 0; // that the arrays really have
    // The longest array decides, not the count sent in the record: three keys with one value give
    // three entries, the last two without a value.
    for (const Field array : {keys, values, locked, nested}) count = std::max(count, field(list, array).items.size());

    Attributes read;
    for (std::size_t i = 0; i < count; ++i) {
        const auto element = [&](Field array) -> const Value & {
            // Static, because the lambda returns a reference that must outlive it.
            static const Value absent;
            const std::vector<Value> &elements = field(list, array).items;
            return i < elements.size() ? elements[i] : absent;
        };
        // Here nested comes before locked, as Attribute wants it, unlike the order in the record.
        read.entries.push_back(
            {element(keys).text, text_of(element(values)), from(element(nested)), element(locked).number != 0});
    }
    return read;
}

std::ostream &operator<<(std::ostream &to, const Attribute &entry)
{
    to << std::quoted(entry.key);
    // A missing value prints the key alone, an empty one prints = "".
    if (entry.value) to << " = " << std::quoted(*entry.value);
    if (entry.locked) to << " (locked)";
    if (entry.nested) to << ' ' << *entry.nested;
    return to;
}

std::ostream &operator<<(std::ostream &to, const Attributes &list)
{
    to << '{';
    // exchange gives the empty separator once and ", " from then on.
    for (const char *separator = ""; const Attribute &entry : list.entries) to << std::exchange(separator, ", ") << entry;
    return to << '}';
}

} // namespace printserver
