// Accounting: the log of the jobs that the server has handled, and the page counters of its devices.
#pragma once

#include <deque>
#include <map>

#include "service.h"

namespace printserver {

class JobLog : public Service {
public:
    static constexpr std::int32_t entry_added = 68793;
    static constexpr std::int32_t log_cleared = 68794;
    static constexpr std::int32_t log_rolled = 68795;

    explicit JobLog(PrintServer &server);
    void add_samples() override;

    // At the log's end, whatever its limit, and tells the subscribers. Its "ID" names the job. Gives its index: they count from
    // 1, and none is given twice.
    std::uint64_t add(Attributes entry);
    std::vector<Attributes> entries() const;

    void send_indexes(bool send); // with the events; at first it does
    void set_page_counters(std::int32_t device, Attributes counters);

private:
    struct Entry {
        std::uint64_t index;
        Attributes attributes;
    };

    Reply read(std::int64_t offset, std::int64_t most, const std::optional<Attributes> &selected = {}) const;
    std::int64_t offset_of(std::int64_t index) const; // -1: no entry has it
    std::uint64_t first_index() const;
    Reply page_counters(const Request &call) const;

    void set_limit(const Request &call);
    void apply_limit(const Request &call);
    void delete_last(const Request &call);
    void clear(const Request &call);
    void announce(std::int32_t code, std::int32_t offset, std::uint64_t index);

    std::deque<Entry> log_;
    std::uint64_t next_index_ = 1;
    std::int64_t limit_ = 10000; // in entries
    bool sends_indexes_ = true;
    std::map<std::int64_t, Attributes> page_counters_;
};

} // namespace printserver
