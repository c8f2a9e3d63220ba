// The sizes of a server's jobs, added up by what the jobs are doing.
#pragma once

#include <array>
#include <string>
#include <unordered_map>

#include "api/shared/attributes.h"

namespace zorp10 {

class StorageTotals {
public:
    // The attributes that count, as a filter for job events.
    static AttributeList filter();

    // True: the job has another category or size now, even if no total shows it.
    bool update(const char *job_id, const TessaryAttributes *attributes);
    // False: it wasn't known.
    bool remove(const char *job_id);

    // The name of each category with its total.
    AttributeList list() const;

private:
    enum Category { completed, active, held, archived, scanned, unknown, category_count };

    struct Entry {
        Category category = unknown;
        int64 size = 0;

        bool operator==(const Entry &) const = default;
    };

    static Category find_category_for_status(const char *status);
    bool rebook(Entry &entry, Entry now);

    std::unordered_map<std::string, Entry> entries_; // by job ID
    // Unsigned, since a server's sizes may add up to anything. A total that has wrapped is right again as soon as it fits.
    std::array<uint64, category_count> totals_{};
};

} // namespace zorp10
