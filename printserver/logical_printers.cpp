#include "logical_printers.h"

namespace printserver {

LogicalPrinters::LogicalPrinters(PrintServer &server, const Devices &devices) : Service(server), devices_(devices)
{
    teach_lists();
    teach_records();
}

void LogicalPrinters::add_samples()
{
    const Attributes switched_on{{"is_type", "yes"}, {"is_active", "yes"}};
    put("Brochures", {{{"setting_hotfolder", std::nullopt, switched_on}, {"description", "Folded, A4"}, {"device index", "0"}}});
    put("Calibration", {.record = {{"setting_preset", std::nullopt, switched_on}, {"device index", "0"}}, .hidden = true});
}

void LogicalPrinters::put(const std::string &name, Printer printer)
{
    const auto held = lock();
    printers_[name] = std::move(printer);
}

std::optional<Attributes> LogicalPrinters::record(const std::string &name) const
{
    const auto held = lock();
    return printers_.contains(name) ? std::optional(printers_.at(name).record) : std::nullopt;
}

void LogicalPrinters::teach_lists()
{
    teach("LP_enableHiddenLogicalPrinters", [this](const Request &call) { seeing_hidden_.insert(call.session()); });
    teach("LP_getNumLogicalPrinters", [this](const Request &call) { return reply(listed(call).size()); });
    teach("LP_getLogicalPrinterNameList", [this](const Request &call) { return reply(listed(call)); });
    teach("LP_getLogicalPrinterAttributesList", [this](const Request &call) {
        const std::vector<std::string> names = listed(call);
        return reply(column(names, [this](const std::string &name) { return printer(name).record; }), names);
    });
}

void LogicalPrinters::teach_records()
{
    teach({"LP_create", "LP_createLogicalPrinter"}, &LogicalPrinters::create);
    teach("LP_getAttributes", [this](const Request &call) { return reply(printer(call.text("lpName")).record); });
    teach("LP_setAttributes", [this](const Request &call) {
        printer(call.text("lpName")).record = call.attributes("attributes").value_or(Attributes());
        announce(TESSARY_LP_EVENT_TYPE_CHANGED, call.text("lpName"));
    });
    teach("LP_delete", [this](const Request &call) {
        if (printers_.erase(call.text("lpName")) == 0) throw Refused{TESSARY_RESULT_LP_NOT_FOUND};
        announce(TESSARY_LP_EVENT_TYPE_DELETED, call.text("lpName"));
    });
}

LogicalPrinters::Printer &LogicalPrinters::printer(const std::string &name)
{
    return find_or_refuse(printers_, name, TESSARY_RESULT_LP_NOT_FOUND);
}

std::vector<std::string> LogicalPrinters::listed(const Request &request) const
{
    std::vector<std::string> names;
    for (const auto &[name, one] : printers_)
        if (!one.hidden || seeing_hidden_.contains(request.session())) names.push_back(name);
    return names;
}

void LogicalPrinters::create(const Request &request)
{
    const std::string &name = request.text("name");
    if (name.empty()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    if (printers_.contains(name)) throw Refused{TESSARY_RESULT_LP_EXISTS};
    Attributes record = request.attributes("LP").value_or(Attributes());
    if (request.takes("device_index")) {
        const std::int64_t device = request.number("device_index");
        if (device < 0 || device >= devices_.count()) throw Refused{TESSARY_RESULT_BAD_DEVICE_INDEX};
        record["device index"].value = std::to_string(device);
    }
    put(name, {std::move(record)});
    announce(TESSARY_LP_EVENT_TYPE_NEW, name);
}

void LogicalPrinters::announce(TessaryLpEventType change, const std::string &name)
{
    push_event(event_class, change, 0, 0, name);
}

} // namespace printserver
