// The server's RIPs and status messages, and the events in which it tells of them and of its information.
#pragma once

#include <map>

#include <zorp10/server.h>

#include "server_control.h"

namespace printserver {

class ServerStatus : public Service {
public:
    enum Event : std::int32_t {
        information_changed = 68508,
        rip_changed = 68760,
        resynchronise = 68897,
        safe_erase = 68914,
        sleep_phase = 76000,
        status_message = 77000
    };

    struct Rip {
        std::string name;
        std::int32_t device = 0;
        std::string device_name{};
    };

    struct Message {
        std::string text;
        std::int32_t id = 0;
        TessaryServerEventPriority priority = TESSARY_SERVER_EVENT_STATUS;
    };

    ServerStatus(PrintServer &server, ServerControl &control);
    void add_samples() override;

    // Each of these pushes its event.
    void change_information(ServerControl::Information information);
    void connect_rip(std::int32_t index, Rip rip);
    void disconnect_rip(std::int32_t index); // one that is connected; the server forgets it
    void post(Message message);              // at the end of the list

private:
    struct Posted {
        Message message;
        std::int64_t time;
    };

    Reply describe_rip(const Request &call) const;
    Reply summary(const Request &call) const;

    ServerControl &control_;
    std::map<std::int32_t, Rip> rips_;
    std::vector<Posted> messages_;
};

} // namespace printserver
