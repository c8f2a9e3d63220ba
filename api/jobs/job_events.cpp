// The subscription to a server's jobs: first the present ones, if they are asked for, then every change.
#include "api/jobs/job_events.h"

#include <array>

#include "api/jobs/job_messages.h"
#include "api/jobs/packed_attributes.h"
#include "api/jobs/server_mask.h"
#include "api/jobs/single_job.h"
#include "api/shared/features.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "services/call.h"

using namespace zorp10;

namespace {

constexpr int32 page_size = 16;

struct Wishes {
    bool initialize;
    bool coalesce = false;
    bool page_events = true;
    TessaryAttributes *filter = nullptr;
    bool every_deletion = false;
    bool needs_events = false;
};

bool can_coalesce(TessaryServerHandle *server) { return version_of(JOBM_query_api_version, server) >= Version{3, 17}; }

Interests interests_of(bool coalesces, bool page_events)
{
    using namespace job_message;
    std::vector<int32> classes{new_job, coalesces ? coalesced : changed, deleted};
    if (page_events) classes.insert(classes.end(), {page_printed, rip_progress});
    classes.insert(classes.end(), {raster_progress, redirect_start, redirect_end, page_committed, document_page_printed,
                                   list_changed, sheet_fed});
    return {std::move(classes), Interests::Withdrawal::as_given};
}

void deliver_initial(const JobSubscription &subscription, char *job_id, TessaryAttributes *attributes)
{
    TessaryJobEvent event{};
    event.event_type = TESSARY_JOBEVENTTYPE_INITIAL;
    event.JobID = job_id;
    event.attributes = attributes;
    event.server_handle = subscription.server;
    take_device_index(attributes, event.device_index);
    subscription.subscriber.deliver(event);
}

struct Page {
    std::array<std::array<char, job_id_size>, page_size> buffers;
    std::array<char *, page_size> ids;
    int32 count = 0;
    OwnedArray<TessaryAttributes *> lists{&count};
    std::string first_id{};

    // False after a failure, without a job, and when it begins with the same job as the page before. A server that repeats itself
    // would keep the list going for as many jobs as it has claimed, and no cancel stops that.
    bool read(TessarySessionHandle *jobs, int32 skip)
    {
        buffers.fill({"XXX"}); // the call trace shows them after a failure too
        std::ranges::transform(buffers, ids.begin(), [](auto &buffer) { return buffer.data(); });
        TessaryAttributes ***const attributes = lists.out();
        count = page_size;
        if (failed(JOBM_getJobListWithAttributes(jobs, skip, page_size, ids.data(), attributes, &count, nullptr))) return false;
        return count > 0 && (std::exchange(first_id, ids[0]) != ids[0] || skip == 0);
    }
};

void deliver_page(JobSubscription &subscription, const Page &page)
{
    const auto listed = elements(page.ids.data(), std::min(page.count, page_size));
    if (const int32 connection = read(subscription.server->uid); connection != subscription.list.locked_over)
        for (const char *const id : listed) subscription.list.resumed_over[id] = connection;
    for (std::size_t i = 0; i < listed.size(); ++i)
        deliver_initial(subscription, listed[i], i < page.lists.size() ? page.lists[i] : nullptr);
}

// A failure only ends the list early. An outage between two calls is waited out like one during a call: the session outlives it,
// and would keep the list locked.
void deliver_present_jobs(JobSubscription &subscription)
{
    const CallTerms terms(subscription.server, {.insists = true});
    for (int attempts_left = 4;; --attempts_left) {
        Session jobs(subscription.server, JOBM_openSession, JOBM_closeSession);
        if (failed(jobs.result())) return;
        subscription.list.locked_over = read(subscription.server->uid);
        JOBM_lockJobList(jobs, nullptr);
        int32 count = 0;
        Page page;
        bool has_more = !failed(JOBM_getNumJobs(jobs, &count, nullptr)) && count > 0 && page.read(jobs, 0);
        // A list from before a reconnection has jobs that may be gone, and the server may have lost its session. While no job is
        // shown, another list can take its place.
        if (read(subscription.server->uid) != subscription.list.locked_over && attempts_left > 0) continue;

        for (int64 delivered = 0; has_more;) {
            deliver_page(subscription, page);
            delivered += page.count;
            has_more = delivered < count && page.read(jobs, static_cast<int32>(delivered));
        }
        const CallTerms at_the_end(subscription.server, {.unless_silent = true});
        JOBM_unlockJobList(jobs, nullptr);
        return;
    }
}

// On every way out, before the mask and the interests go. Detaching waits for a callback, so none may be held back then.
// One that still is, is dropped: the subscription has failed.
struct Detachment {
    HoldBack &hold_back;
    EventInterest &interest;

    ~Detachment()
    {
        hold_back.give_up();
        interest.detach();
    }
};

TessaryResult follow_jobs(TessarySessionHandle *session, const Wishes &wishes, const Subscriber<TessaryJobEvent> &subscriber,
                          TessaryNBTicket *ticket)
{
    if (!session || !session->server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    TessaryServerHandle *const server = session->server_handle;
    JobSubscription subscription{.server = server,
                                 .session_id = session->session_id,
                                 .subscriber = subscriber,
                                 .coalesces = can_coalesce(server) && wishes.coalesce,
                                 .filter = wishes.filter,
                                 .every_deletion = wishes.every_deletion};
    subscription.subscriber.count().expect_listening();

    EventInterest interest(server, trpc_callback_JOBM_getEvents, &subscription, ticket);
    ServerMask mask(session);
    const Detachment at_the_end{subscription.hold_back, interest}; // before the callback is attached
    if (!wishes.initialize) interest.attach();                     // so that no event is missed
    interest.widen({{job_message::deleted}});
    mask.join(wishes.filter);
    interest.widen(interests_of(subscription.coalesces, wishes.page_events));
    if (wishes.needs_events && failed(interest.result())) return interest.result();

    if (wishes.initialize) {
        // The list makes up for all earlier events. They may have been sent for another subscription that has ended meanwhile,
        // and with it what followed them: behind the list they would be old news that nothing corrects.
        interest.attach();
        deliver_present_jobs(subscription);
        deliver_initial(subscription, nullptr, nullptr);
    }
    subscription.hold_back.give();
    if (!wait_for_cancel(ticket, {.reported_on = &subscription.subscriber.count()}))
        tessary_trace1(__FILE__, __LINE__, "trpc_blocking_JOBM_getEvents: nb_block_until_canceled failed\n");
    return TESSARY_RESULT_OK;
}

} // namespace

void JobListener::callback(TessaryJobEvent *event, void *listener) { static_cast<JobListener *>(listener)->take(*event); }

TessaryResult trpc_blocking_JOBM_getEvents(TessarySessionHandle *session, boolean initialize, void (*callback)(TessaryJobEvent *),
                                           TessaryNBTicket *nbticket)
{
    return follow_jobs(session, {.initialize = initialize != 0}, {callback, nbticket}, nbticket);
}

TessaryResult trpc_blocking_JOBM_getEventsEx(TessarySessionHandle *session, boolean initialize,
                                             void (*callback)(TessaryJobEvent *, void *), void *local_state,
                                             TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_getFilteredEvents(session, initialize, false, nullptr, callback, local_state, nbticket);
}

TessaryResult trpc_blocking_JOBM_getFilteredEvents(TessarySessionHandle *session, boolean initialize, boolean coalesce_changes,
                                                   TessaryAttributes *selected_attributes,
                                                   void (*callback)(TessaryJobEvent *, void *), void *local_state,
                                                   TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_getFilteredEvents2(session, initialize, coalesce_changes, true, selected_attributes, callback,
                                                 local_state, nbticket);
}

TessaryResult trpc_blocking_JOBM_getFilteredEvents2(TessarySessionHandle *session, boolean initialize, boolean coalesce_changes,
                                                    boolean page_events, TessaryAttributes *selected_attributes,
                                                    void (*callback)(TessaryJobEvent *, void *), void *local_state,
                                                    TessaryNBTicket *nbticket)
{
    const auto *const own = callback == JobListener::callback ? static_cast<JobListener *>(local_state) : nullptr;
    const Wishes wishes{.initialize = initialize != 0,
                        .coalesce = coalesce_changes != 0,
                        .page_events = page_events != 0,
                        .filter = selected_attributes,
                        .every_deletion = own && own->every_deletion,
                        .needs_events = own && own->needs_events};
    return follow_jobs(session, wishes, {callback, local_state, nbticket}, nbticket);
}
