// One search for print servers, behind all operations that list them.
#pragma once

#include <functional>
#include <vector>

#include "api/discovery/servers.h"

namespace zorp10 {

struct Search {
    int32 seconds;
    int32 packets_per_second;                               // of each interface; 0: no limit
    const char *ip_lo;                                      // NULL: a broadcast on every interface
    const char *ip_hi;                                      // NULL: ip_lo
    std::function<void(TessaryDiscoveredQuarnEx *)> report; // gets each server once; may be empty
    TessaryNBTicket *ticket; // shows the progress, and ends the search when it is cancelled; may be NULL
};

struct Found {
    TessaryResult result = TESSARY_RESULT_OK;
    std::vector<Server> servers; // the latest first, whatever the result
};

Found search(const Search &wanted); // throws when the machine has no memory, socket or thread left for it

} // namespace zorp10
