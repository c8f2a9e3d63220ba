#include "api/server_events/storage_totals.h"

#include "api/shared/numbers.h"

namespace zorp10 {
namespace {

constexpr char size_key[] = "size";
constexpr char status_key[] = "status";

} // namespace

AttributeList StorageTotals::filter() { return ListBuilder().add(size_key, nullptr).add(status_key, nullptr).finish(); }

StorageTotals::Category StorageTotals::find_category_for_status(const char *status)
{
    static constexpr std::pair<Category, std::string_view> categories[] = {
        {completed, "done printing"}, {active, "spooling"},      {active, "waiting to rip"}, {active, "ripping"},
        {active, "waiting to print"}, {active, "printing"},      {held, "done spooling"},    {held, "done ripping"},
        {held, "printing suspended"}, {held, "freeform master"}, {archived, "archived"},     {scanned, "scanning"},
        {scanned, "done scanning"}};
    for (const auto &[category, text] : categories)
        if (status && text == status) return category;
    return unknown;
}

bool StorageTotals::rebook(Entry &entry, Entry now)
{
    totals_[entry.category] -= static_cast<uint64>(entry.size);
    totals_[now.category] += static_cast<uint64>(now.size);
    return std::exchange(entry, now) != now;
}

bool StorageTotals::update(const char *job_id, const TessaryAttributes *attributes)
{
    if (!attributes) return false;
    Entry &entry = entries_[job_id];
    bool changed = false;
    // A job's whole size moves with its category, so it doesn't matter which of the two comes first.
    for (const Attribute attribute : Entries(attributes)) {
        Entry now = entry;
        if (attribute.has_key(status_key)) now.category = find_category_for_status(attribute.value);
        if (attribute.has_key(size_key)) now.size = leading_number<int64>(attribute.value).value_or(now.size);
        changed |= rebook(entry, now);
    }
    return changed;
}

bool StorageTotals::remove(const char *job_id)
{
    const auto gone = entries_.extract(job_id);
    if (gone) rebook(gone.mapped(), {});
    return !gone.empty();
}

AttributeList StorageTotals::list() const
{
    static constexpr const char *storage_category_names[category_count] = {"completed", "active",  "held",
                                                                           "archived",  "scanned", "unknown"};
    ListBuilder list;
    for (std::size_t i = 0; i < category_count; ++i)
        list.add(storage_category_names[i], std::to_string(static_cast<int64>(totals_[i])).c_str());
    return list.finish();
}

} // namespace zorp10
