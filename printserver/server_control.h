// What the server is and how much room it has, and the calls that control it. Those that would take it down only check the
// login: tests cut the connection or stop the server themselves.
#pragma once

#include "configuration.h"
#include "settings.h"

namespace printserver {

class ServerControl : public Service {
public:
    struct Information {
        std::string name = "Print server"; // unless the settings have one
        std::string version = "1.0";
        std::string serial_number = "1";
        std::string locale = "en";
        std::string timezone = "UTC";
        // In bytes. The older record has them in whole KiB.
        std::int64_t disk_available = 300LL << 30;
        std::int64_t disk_total = 500LL << 30;
        std::int64_t memory_available = 6LL << 30;
        std::int64_t memory_total = 16LL << 30;
        std::int64_t epoch_time = 86400;
        std::int64_t uptime = 3600;
    };

    static constexpr char product[] = "Stand-in";
    static constexpr char serial_string[] = "SN-0001";
    static constexpr char support_level[] = "full";
    static constexpr char configuration_page[] = "/not-scsi0/configuration.ps";

    ServerControl(PrintServer &server, Settings &settings, Configuration &configuration);
    void add_samples() override; // the settings that a rename writes

    Information information() const;
    void set(Information information); // of which no client hears

private:
    void teach_information();
    void teach_control();
    template <class Size>
    Reply describe(std::int64_t unit) const;

    Settings &settings_;
    Information information_;
};

} // namespace printserver
