#include "devices.h"

#include <ctime>

namespace printserver {

namespace {

constexpr std::int32_t device_event = 68504;

const std::map<TessaryPage, std::string> page_keys{{TESSARY_CONFIG_PAGE, "CONFIGTITLE"},
                                                   {TESSARY_PS_TEST_PAGE, "PSTESTPAGE"},
                                                   {TESSARY_JOB_LOG, "JOBLOGTITLE"},
                                                   {TESSARY_SYSTEM_SPECIFIC_PAGE_0, "TONERREPORT"}};

// Step is the type of the record's six alignment values.
template <class Step>
Value tray_record(const Devices::Tray &tray)
{
    using Medium = Devices::Medium;
    const auto step = [](const Devices::Alignment &side, std::size_t i) { return static_cast<Step>(side.values[i]); };
    return record(tray.name, tray.alias, tray.number, tray.duplex, column(tray.media, &Medium::name),
                  column(tray.media, &Medium::alias), column(tray.media, &Medium::duplex), count_of(tray.media),
                  step(tray.front, 0), step(tray.front, 1), step(tray.front, 2), step(tray.back, 0), step(tray.back, 1),
                  step(tray.back, 2), tray.front.time, tray.back.time);
}

// From the parameters whose names are the prefix with A, B and C, whole or fine.
Devices::Alignment alignment_of(const Request &call, const std::string &prefix)
{
    const auto value = [&](char letter) {
        const Value &sent = call[prefix + letter];
        const float steps = sent.kind == Value::Kind::float32 ? sent.real : static_cast<float>(sent.number);
        return steps > -1e6F && steps < 1e6F ? steps : throw Refused{TESSARY_RESULT_BAD_PARAM};
    };
    return {{value('A'), value('B'), value('C')}, static_cast<std::uint64_t>(std::time(nullptr))};
}

} // namespace

Devices::Devices(PrintServer &server, Settings &settings) : Service(server), settings_(settings)
{
    teach_status();
    teach_control();
    teach_pages();
    teach_trays();
}

void Devices::add_samples()
{
    const auto held = lock();
    for (const std::int32_t index : {0, 1}) {
        Device &device = device_at(index);
        device.events = {{TESSARY_EVENT_DEVICE_IDLE, "Ready"}};
        device.status_message = "Ready";
        device.attributes = {{"pages per minute", "60"}};
        device.engine_tables[0] = "\x01\x02\x04\x08";
        device.trays = {{"Tray1", "Upper tray", 1, 1, {{"A4", "Plain A4", 1}}},
                        {"Tray2", "Bypass", 2, 0, {{"Card", "Postcard"}}}};
        add_sample_media(index);
    }
}

// Clients learn the sizes of the trays' media from the device's settings.
void Devices::add_sample_media(std::int32_t device)
{
    settings_.add(device, {.name = "PageSize",
                           .values = {{"A4", Settings::factory_default, Attributes{{"PaperDimension", "595 842"}}},
                                      {"Letter", 0, Attributes{{"command", "<< /PageSize [612 792] >> setpagedevice"}}},
                                      {"Card", TESSARY_ATTR_FLAG_VALUE_CUSTOM, Attributes{{"PaperDimension", "288 432"}}}}});
    const auto load = [&](const std::string &tray, const char *medium, const char *across, const char *along, const char *unit) {
        const std::string prefix = "vidInput" + tray;
        settings_.add_text(device, prefix + "Name", "Tray" + tray);
        settings_.add_text(device, prefix + "MediaName", medium);
        settings_.add_text(device, prefix + "MediaDimXFeedDirDeclared", across);
        settings_.add_text(device, prefix + "MediaDimFeedDirDeclared", along);
        settings_.add_text(device, prefix + "DimUnit", unit);
    };
    settings_.add_text(device, "vidInputNumOfTrays", "2");
    load("1", "A4", "297000", "210000", "ATTR_VDVDU4");
    load("2", "Card", "40000", "60000", "ATTR_VDVDU3");
}

std::int32_t Devices::count() const
{
    const auto held = lock();
    return count_of(devices_);
}

void Devices::set(std::int32_t index, Device device)
{
    const auto held = lock();
    if (index == count()) devices_.emplace_back();
    device_at(index) = std::move(device);
}

void Devices::raise(std::int32_t device, Event event)
{
    const auto held = lock();
    std::vector<Event> &events = device_at(device).events;
    std::erase_if(events, [&](const Event &one) { return one.id == event.id; });
    announce(device, TESSARY_DEVICE_EVENT_OP_EVENT_OCCURRED, events.emplace_back(std::move(event)));
}

void Devices::withdraw(std::int32_t device, TessaryDeviceEventID id)
{
    const auto held = lock();
    if (std::erase_if(device_at(device).events, [id](const Event &one) { return one.id == id; }))
        announce(device, TESSARY_DEVICE_EVENT_OP_EVENT_CANCELED, {id});
}

void Devices::teach_status()
{
    teach("DEV_getNumDevices", [this](const Request &) { return Reply{count()}; }); // in place of a result
    teach("DEV_getDeviceNameList", [this](const Request &) { return reply(column(devices_, &Device::name)); });
    teach("DEV_getPrettyDeviceNameList", [this](const Request &) { return reply(column(devices_, &Device::pretty_name)); });
    teach("DEV_getInfo", [this](const Request &call) {
        const Device &device = device_of(call);
        const std::int64_t calibration_time = 0;
        const std::int32_t load = 0;
        return reply(record(static_cast<std::int32_t>(call.number("device_index")), device.state,
                            column(device.events, &Event::id), count_of(device.events), device.name, device.pretty_name,
                            calibration_time, load));
    });
    teach("DEV_getCurrentEvents", [this](const Request &call) {
        return reply(column(device_of(call).events, &Event::id), column(device_of(call).events, &Event::message));
    });
    teach("DEV_getMessages",
          [this](const Request &call) { return reply(device_of(call).status_message, device_of(call).error_message); });
    teach("DEV_getDeviceAttributes", [this](const Request &call) { return reply(device_of(call).attributes); });
}

void Devices::teach_control()
{
    teach("DEV_pause", [this](const Request &call) { device_of(call).state = TESSARY_DEVICE_STATE_OFFLINE; });
    teach("DEV_resume", [this](const Request &call) { device_of(call).state = TESSARY_DEVICE_STATE_ONLINE; });
    teach("DEV_getCalibrationMode", [this](const Request &call) { return reply(device_of(call).calibration_mode); });
    teach("DEV_setCalibrationMode",
          [this](const Request &call) { device_of(call).calibration_mode = static_cast<std::int32_t>(call.number("state")); });
    teach("DEV_setCalibrationMode2", [this](const Request &call) {
        device_of(call).calibration_mode = static_cast<std::int32_t>(call.number("mode"));
        return reply(0);
    });
    teach("DEV_videoActions", [this](const Request &call) { return reply(R"({"device": ")" + device_of(call).name + R"("})"); });
    teach("DEV_setEngineTable",
          [this](const Request &call) { device_of(call).engine_tables[call.number("table_num")] = call.text("table_data"); });
    teach("DEV_readEngineTable", [this](const Request &call) {
        return reply(find_or_refuse(device_of(call).engine_tables, call.number("table_num"), TESSARY_RESULT_BAD_PARAM));
    });
}

void Devices::teach_pages()
{
    answer("DEV_getAvailablePages", reply(column(page_keys, [](const auto &page) { return page.first; })));
    teach("DEV_getPageName", [](const Request &call) {
        return reply(find_or_refuse(page_keys, static_cast<TessaryPage>(call.number("page")), TESSARY_RESULT_BAD_PARAM));
    });
    // Nothing comes of these on a device that is there.
    teach({"DEV_printPage", "DEV_printPage2", "DEV_printOEMPage", "DEV_printAlignmentPage", "DEV_printAlignmentPage2",
           "DEV_printAlignmentConfirmationPage", "DEV_printAlignmentConfirmationPage2", "DEV_setSamplePrint", "DEV_diagnostic"},
          [this](const Request &call) { device_of(call); });
}

void Devices::teach_trays()
{
    teach("DEV_getTrayInfo",
          [this](const Request &call) { return reply(column(device_of(call).trays, tray_record<std::int32_t>)); });
    teach("DEV_getFineAlignTrayInfo",
          [this](const Request &call) { return reply(column(device_of(call).trays, tray_record<float>)); });
    teach({"DEV_setAlignmentValues", "DEV_setAlignmentValuesWithPageSize", "DEV_setDuplexAlignmentValuesWithPageSize",
           "DEV_setFineAlignment", "DEV_setDuplexFineAlignment"},
          &Devices::align);
}

void Devices::align(const Request &call)
{
    std::vector<Tray> &trays = device_of(call).trays;
    const auto tray = std::ranges::find(trays, call.number("tray_num"), &Tray::number);
    if (tray == trays.end()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    const Alignment front = alignment_of(call, "val");
    if (call.takes("duplex_valA")) tray->back = alignment_of(call, "duplex_val");
    tray->front = front;
}

Devices::Device &Devices::device_at(std::int64_t index)
{
    return index >= 0 && index < count() ? devices_[static_cast<std::size_t>(index)]
                                         : throw Refused{TESSARY_RESULT_BAD_DEVICE_INDEX};
}

void Devices::announce(std::int32_t device, TessaryDeviceEventOperation operation, const Event &event)
{
    push_event(device_event, operation, event.id, device, event.message ? std::optional(ended(*event.message)) : std::nullopt);
}

} // namespace printserver
