// Archiving one job, whether or not it is a container or belongs to one.
#pragma once

#include "api/archive/preparation.h"

namespace zorp10::archive {

struct Archived {
    TessaryResult result = TESSARY_RESULT_OK;
    Text name{};             // of the directory; without one, whatever the server has said
    std::string directory{}; // with a final "/". Not empty: it is ours and whole, whatever the result.
};

// Whether the order's folder will do; archive_job takes no other.
bool is_sound(const ArchiveOrder &order);

Archived archive_job(TessarySessionHandle *session, const char *job_id, ArchiveOrder order, TessaryNBTicket *ticket);

} // namespace zorp10::archive
