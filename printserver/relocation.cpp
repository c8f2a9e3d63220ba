#include "relocation.h"

namespace printserver {

Relocation::Relocation(PrintServer &server, Jobs &jobs, Printing &printing, Settings &settings)
    : Service(server), jobs_(jobs), printing_(printing), settings_(settings)
{
    // Slow, so that no server holds its own lock while it waits for another's.
    teach({"JOBM_relocateJobs", "JOBM_relocateJobs2"}, &Relocation::relocate, Pace::slow);
}

void Relocation::introduce(Relocation &other)
{
    other.settings_.add_text(0, "eth0_enabled", "yes");
    other.settings_.add_text(0, "eth0_ip_address", other.server.address());
    other.settings_.add_text(0, "tr0_enabled", "no");
    other.settings_.add_text(0, "tr0_ip_address", " ");
    const auto held = lock();
    others_[other.server.address()] = &other;
}

Reply Relocation::relocate(const Request &call)
{
    Relocation &destination = destination_of(call);
    const bool moves = call["new_job_ids"].kind == Value::Kind::absent;
    std::vector<std::optional<std::string>> new_ids;
    std::vector<std::int32_t> results;
    for (const std::string &id : call.texts("joblist")) {
        auto &new_id = new_ids.emplace_back();
        try {
            new_id = destination.printing_.add_job(jobs_.attributes(id), printing_.data(id));
            if (moves) jobs_.remove(id);
            results.push_back(TESSARY_RESULT_OK);
        } catch (const Refused &refused) {
            results.push_back(refused.result);
        }
    }
    return reply(moves ? Value::none() : to_value(new_ids), results);
}

Relocation &Relocation::destination_of(const Request &call) const
{
    const auto held = lock();
    Relocation &other = *find_or_refuse(others_, call.text("destination"), TESSARY_RESULT_BAD_PARAM);
    if (call.takes("dest_port") && call.number("dest_port") != other.server.port()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    return other;
}

} // namespace printserver
