// The messages in which a server tells of its jobs. The job store sends its own; services and tests make the others here.
#pragma once

#include <vector>

#include "attributes.h"

namespace printserver {

struct JobMessage {
    enum Class : std::int32_t {
        new_job = 68501,
        initial = 68502,
        changed = 68503,
        deleted = 68505,
        page_printed = 68506,
        rip_progress = 68507,
        coalesced = 68511,
        raster_progress = 68512,
        redirect_start = 68513,
        redirect_end = 68514,
        page_committed = 68515,
        document_page_printed = 68516,
        list_changed = 68517,
        sheet_fed = 68518
    };

    std::int32_t code;
    std::string data;
    std::int32_t value = 0; // what these two mean depends on the class
    std::int32_t index = 0;
};

// A list as a message has it. That has no room for an empty key, nor for an empty nested list; and an entry with nested entries
// has at least an empty value.
std::string packed(const Attributes &list);

// The data of every class but that of a single change.
std::string job_data(const std::string &id, const Attributes &list = {});

// A message for each entry that has no entries below it.
std::vector<JobMessage> single_changes(const std::string &id, const Attributes &changes, std::int32_t device);

} // namespace printserver
