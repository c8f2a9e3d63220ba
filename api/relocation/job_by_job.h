// Lists with containers or children in them. Servers relocate single jobs only, so the client has each one copied, ties the
// copies together, and deletes the originals last.
#pragma once

#include "api/archive/container.h"
#include "api/relocation/relocation.h"

namespace zorp10::relocation {

struct ListedJob {
    std::string id;
    archive::ContainerContents contents{};

    bool is_container() const { return !contents.children.empty(); }
};

// The listed jobs are those of the batch, and the session is the destination's.
TessaryResult relocate_job_by_job(const Route &route, TessarySessionHandle *destination, const std::vector<ListedJob> &listed,
                                  const Batch &batch, TessaryNBTicket *ticket);

} // namespace zorp10::relocation
