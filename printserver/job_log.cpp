#include "job_log.h"

namespace printserver {

JobLog::JobLog(PrintServer &server) : Service(server)
{
    teach("ACCT_getJobLog", [this](const Request &) { return reply(column(log_, &Entry::attributes)); });
    teach("ACCT_getJobLogLength", [this](const Request &) { return reply(log_.size()); });
    teach("ACCT_getFirstIndex", [this](const Request &) { return reply(first_index()); });
    teach("ACCT_getJobLogPortion", [this](const Request &call) { return read(call.number("offset"), call.number("max_jobs")); });
    teach("ACCT_getJobLogPortionEx",
          [this](const Request &call) { return read(offset_of(call.number("index")), call.number("max_jobs")); });
    teach("ACCT_getJobLogWithSelectedAttributes", [this](const Request &call) {
        return read(call.number("skip"), call.number("max"), call.attributes("selected_attributes"));
    });
    teach("ACCT_getJobLogWithSelectedAttributesEx", [this](const Request &call) {
        return read(offset_of(call.number("offset")), call.number("max"), call.attributes("selected_attributes"));
    });
    teach("ACCT_getGlobalPageCounters", &JobLog::page_counters);

    teach("ACCT_getLimit", [this](const Request &) { return reply(limit_); });
    teach("ACCT_setLimit", &JobLog::set_limit);
    teach("ACCT_applyLimit", &JobLog::apply_limit);
    teach("ACCT_deleteLastJobs", &JobLog::delete_last);
    teach("ACCT_clearJobLog", &JobLog::clear);
}

void JobLog::add_samples()
{
    add({{"ID", "1"}, {"title", "Menu"}, {"username", "guest"}, {"pages", "4"}});
    add({{"ID", "2"}, {"title", "Price list"}, {"username", "guest"}, {"pages", "12"}});
    set_page_counters(0, {{"total", "16"}, {"color", "4"}});
}

std::uint64_t JobLog::add(Attributes entry)
{
    const auto held = lock();
    const std::uint64_t index = next_index_++;
    log_.push_back({index, std::move(entry)});
    announce(entry_added, static_cast<std::int32_t>(log_.size() - 1), index);
    return index;
}

std::vector<Attributes> JobLog::entries() const
{
    const auto held = lock();
    const auto all = log_ | std::views::transform(&Entry::attributes);
    return {all.begin(), all.end()};
}

void JobLog::send_indexes(bool send)
{
    const auto held = lock();
    sends_indexes_ = send;
}

void JobLog::set_page_counters(std::int32_t device, Attributes counters)
{
    const auto held = lock();
    page_counters_[device] = std::move(counters);
}

Reply JobLog::read(std::int64_t offset, std::int64_t most, const std::optional<Attributes> &selected) const
{
    if (offset < 0 || offset >= std::ssize(log_)) throw Refused{TESSARY_RESULT_OFFSET_OUT_OF_RANGE};
    const auto first = log_.begin() + offset;
    const std::ranges::subrange portion(first, first + std::clamp<std::int64_t>(most, 0, log_.end() - first));
    return reply(column(portion, [&](const Entry &entry) { return entry.attributes.masked(selected); }));
}

std::int64_t JobLog::offset_of(std::int64_t index) const
{
    const auto found = std::ranges::equal_range(log_, static_cast<std::uint64_t>(index), {}, &Entry::index);
    return found.empty() ? -1 : found.begin() - log_.begin();
}

std::uint64_t JobLog::first_index() const { return log_.empty() ? next_index_ : log_.front().index; }

Reply JobLog::page_counters(const Request &call) const
{
    return reply(find_or_refuse(page_counters_, call.number("device_index"), TESSARY_RESULT_ITEM_NOT_FOUND));
}

void JobLog::set_limit(const Request &call)
{
    if (call.number("limit") < 0) throw Refused{TESSARY_RESULT_BAD_LIMIT};
    limit_ = call.number("limit");
}

void JobLog::apply_limit(const Request &)
{
    if (std::ssize(log_) <= limit_) return;
    log_.erase(log_.begin(), log_.end() - limit_);
    announce(log_rolled, 0, first_index());
}

void JobLog::delete_last(const Request &call)
{
    log_.erase(log_.end() - std::clamp<std::int64_t>(call.number("num_jobs"), 0, std::ssize(log_)), log_.end());
}

void JobLog::clear(const Request &)
{
    log_.clear();
    push_event(log_cleared, 0, 0, 0);
}

void JobLog::announce(std::int32_t code, std::int32_t offset, std::uint64_t index)
{
    push_event(code, 0, offset, 0, sends_indexes_ ? std::optional(std::to_string(index)) : std::nullopt);
}

} // namespace printserver
