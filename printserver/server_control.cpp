#include "server_control.h"

#include "sessions.h"

namespace printserver {

namespace {
constexpr char name_key[] = "XJ7_SERVER";
}

ServerControl::ServerControl(PrintServer &server, Settings &settings, Configuration &configuration)
    : Service(server), settings_(settings)
{
    teach_information();
    teach_control();
    teach("SERVER_saveConfiguration", [&](const Request &call) {
        server.sessions().log_in(call);
        configuration.save_to(call.text("filename"));
    });
    teach("SERVER_restoreConfiguration", [&](const Request &call) {
        server.sessions().log_in(call);
        configuration.restore_from(call.text("filename"));
    });
}

void ServerControl::add_samples()
{
    const std::string name = information().name;
    for (const char *key : {name_key, "smb_server_name", "dnsresolver_dns_hostname"}) settings_.add_text(0, key, name);
}

ServerControl::Information ServerControl::information() const
{
    const auto held = lock();
    Information now = information_;
    now.name = settings_.default_of(0, name_key).value_or(now.name);
    return now;
}

void ServerControl::set(Information information)
{
    const auto held = lock();
    information_ = std::move(information);
}

template <class Size>
Reply ServerControl::describe(std::int64_t unit) const
{
    const Information now = information();
    const auto size = [unit](std::int64_t bytes) { return static_cast<Size>(bytes / unit); };
    return reply(record(now.name, now.version, now.serial_number, now.locale, now.timezone, size(now.disk_available),
                        size(now.disk_total), size(now.memory_available), size(now.memory_total), now.epoch_time, now.uptime));
}

void ServerControl::teach_information()
{
    teach("SERVER_getInfo", [this](const Request &) { return describe<std::int32_t>(1024); });
    teach("SERVER_getInfo64", [this](const Request &) { return describe<std::int64_t>(1); });
    teach("SERVER_getDiskInfo", [this](const Request &) { return reply(information_.disk_available, information_.disk_total); });
    teach("SERVER_getDiskInfoEx", [this](const Request &) {
        const Information now = information();
        return reply(std::vector{now.name}, std::vector{now.disk_available}, std::vector{now.disk_total});
    });
    answer("SERVER_getProductID", reply(product));
    answer("SERVER_getSerialString", reply(serial_string));
    answer("SERVER_getTessarySupportLevel", reply(support_level));
    answer("SERVER_getConfigPageFilename", reply(configuration_page));
}

void ServerControl::teach_control()
{
    teach({"SERVER_restart", "SERVER_reboot", "SERVER_waitAndRestart", "SERVER_shutdown", "SERVER_clear",
           "SERVER_restoreDefaults", "SERVER_restoreNetworkFactoryDefaults", "SERVER_clearVideoMailboxJobs"},
          [this](const Request &call) { server.sessions().log_in(call); });
    teach("SERVER_sleep", [this](const Request &) { server.sleep(true); });
    answer({"SERVER_setShieldMode", "SERVER_reportDiskAvailableInfo", "SERVER_reportMemoryAvailableInfo"});
}

} // namespace printserver
