// Hot folders, virtual printers and presets, each a name with a record. Every change is pushed to those who listen.
#pragma once

#include <map>
#include <set>

#include <zorp10/lp.h>

#include "devices.h"

namespace printserver {

class LogicalPrinters : public Service {
public:
    static constexpr std::int32_t event_class = 68915;

    struct Printer {
        Attributes record{};
        bool hidden = false; // from the lists; its name still reaches it
    };

    LogicalPrinters(PrintServer &server, const Devices &devices);
    void add_samples() override;

    void put(const std::string &name, Printer printer); // pushes nothing
    std::optional<Attributes> record(const std::string &name) const;

private:
    void teach_lists();
    void teach_records();

    Printer &printer(const std::string &name);
    std::vector<std::string> listed(const Request &request) const;
    void create(const Request &request);
    void announce(TessaryLpEventType change, const std::string &name);

    const Devices &devices_;
    std::map<std::string, Printer> printers_;
    std::set<std::int32_t> seeing_hidden_; // sessions, whose numbers never come again
};

} // namespace printserver
