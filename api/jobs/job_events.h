// For bodies that follow jobs themselves. They subscribe as an application does, on a ticket of their own:
//
//     JobListener listener{[&](TessaryJobEvent &event) { ... }};
//     InnerTicket subscription;
//     JOBM_getFilteredEvents(session, initialize, coalesce, filter, JobListener::callback, &listener, subscription);
//
// The subscription is live once that ticket's count is above 0.
#pragma once

#include <functional>

#include <zorp10/jobm.h>

namespace zorp10 {

struct JobListener {
    std::function<void(TessaryJobEvent &)> take{};
    bool every_deletion = false; // passes the library's filter, whatever attributes it carries
    bool needs_events = false;   // the subscription fails, in place of going on in silence, when the server can't be told of it

    static void callback(TessaryJobEvent *event, void *listener);
};

} // namespace zorp10
