#include "server_status.h"

namespace printserver {

ServerStatus::ServerStatus(PrintServer &server, ServerControl &control) : Service(server), control_(control)
{
    teach("SERVER_getNumRips", [this](const Request &) { return reply(rips_.size()); });
    teach("SERVER_getRipInfo", &ServerStatus::describe_rip);
    teach("SERVER_getCurrentStatusEvents", &ServerStatus::summary);
}

void ServerStatus::add_samples()
{
    connect_rip(0, {"RIP 1", 0, "Colour press"});
    connect_rip(1, {"RIP 2", 0, "Colour press"});
    post({"Ready", 1});
}

void ServerStatus::change_information(ServerControl::Information information)
{
    control_.set(std::move(information));
    push_event(information_changed, 0, 0, 0);
}

void ServerStatus::connect_rip(std::int32_t index, Rip rip)
{
    const auto held = lock();
    rips_[index] = std::move(rip);
    push_event(rip_changed, 0, 1, index);
}

void ServerStatus::disconnect_rip(std::int32_t index)
{
    const auto held = lock();
    const std::string name = rips_.at(index).name;
    rips_.erase(index);
    push_event(rip_changed, 0, -1, index, ended(name));
}

void ServerStatus::post(Message message)
{
    const auto held = lock();
    push_event(status_message, 0, message.id, message.priority, ended(message.text));
    messages_.push_back({std::move(message), control_.information().epoch_time});
}

Reply ServerStatus::describe_rip(const Request &call) const
{
    const auto index = static_cast<std::int32_t>(call.number("rip_index"));
    const Rip &rip = find_or_refuse(rips_, index, TESSARY_RESULT_ITEM_NOT_FOUND);
    return reply(record(index, TESSARY_RIP_STATE_ONLINE, rip.name, rip.device, rip.device_name));
}

Reply ServerStatus::summary(const Request &) const
{
    const auto node = [](const Posted &posted) {
        return record(posted.time, posted.message.priority, posted.message.id, true, posted.message.text);
    };
    const auto most_urgent =
        std::ranges::min_element(messages_, {}, [](const Posted &posted) { return posted.message.priority; });
    const bool any = !messages_.empty();
    return reply(record(any ? most_urgent->message.id : 0, any ? messages_.back().message.id : 0,
                        TESSARY_SERVER_EVENT_DISPLAY_HIGHEST_PRIORITY, linked_list(messages_, node)));
}

} // namespace printserver
