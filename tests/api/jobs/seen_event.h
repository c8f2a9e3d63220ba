// What tests keep of a job event.
#pragma once

#include <zorp10/jobm.h>

#include "server_test.h"

struct Seen {
    TessaryJobEventType type;
    std::optional<std::string> id;
    std::optional<Attributes> attributes{};
    int32 device = 0;
    int32 page = -1;
    int32 bytes = -1;
    int32 rip = -1;

    static Seen of(const TessaryJobEvent &event)
    {
        const auto id = event.JobID ? std::optional<std::string>(event.JobID) : std::nullopt;
        return {event.event_type, id, attributes_of(event.attributes), event.device_index, event.page_number, event.bytes,
                event.rip_index};
    }
    bool operator==(const Seen &) const = default;

    friend std::ostream &operator<<(std::ostream &to, const Seen &event)
    {
        return to << "type " << event.type << " of " << event.id.value_or("no job") << ' '
                  << event.attributes.value_or(Attributes()) << " device " << event.device << " page " << event.page << " bytes "
                  << event.bytes << " rip " << event.rip;
    }
};

struct JobEvents : Collector<TessaryJobEvent, Seen> {
    JobEvents() : Collector(Seen::of) {}
};
