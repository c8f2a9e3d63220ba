// The print devices that the server drives: what they are doing, their trays, and the pages that they can print.
#pragma once

#include <array>
#include <map>

#include <zorp10/dev.h>

#include "settings.h"

namespace printserver {

class Devices : public Service {
public:
    struct Medium {
        std::string name;
        std::string alias{};
        std::int32_t duplex = 0;
    };

    // One for all page sizes. The whole-step calls read it without its fractions.
    struct Alignment {
        std::array<float, 3> values{};
        std::uint64_t time = 0;
    };

    struct Tray {
        std::string name;
        std::string alias{};
        std::int32_t number = 0;
        std::int32_t duplex = 0;
        std::vector<Medium> media{};
        Alignment front{};
        Alignment back{};
    };

    struct Event {
        TessaryDeviceEventID id;
        std::optional<std::string> message{};
    };

    struct Device {
        std::string name;
        std::string pretty_name{};
        TessaryDeviceState state = TESSARY_DEVICE_STATE_ONLINE;
        std::vector<Event> events{};
        std::optional<std::string> status_message{};
        std::optional<std::string> error_message{};
        std::int32_t calibration_mode = 0;
        Attributes attributes{};
        std::map<std::int64_t, std::string> engine_tables{};
        std::vector<Tray> trays{};
    };

    Devices(PrintServer &server, Settings &settings);
    void add_samples() override;

    // Devices 0 and 1 are there from the start, without trays or events.
    std::int32_t count() const;
    // Setting up, of which no client hears. The index after the last makes another device.
    void set(std::int32_t index, Device device);

    // These change the device's current events, and push the change.
    void raise(std::int32_t device, Event event);
    void withdraw(std::int32_t device, TessaryDeviceEventID id);

private:
    void teach_status();
    void teach_control();
    void teach_pages();
    void teach_trays();
    void align(const Request &call);
    void add_sample_media(std::int32_t device);

    Device &device_at(std::int64_t index);
    Device &device_of(const Request &call) { return device_at(call.number("device_index")); }
    void announce(std::int32_t device, TessaryDeviceEventOperation operation, const Event &event);

    Settings &settings_;
    std::vector<Device> devices_{{"engine0", "Colour press"}, {"engine1", "Mono press"}};
};

} // namespace printserver
