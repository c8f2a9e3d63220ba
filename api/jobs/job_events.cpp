// The subscription to a server's jobs: first the present ones, if they are asked for, then every change.
#include "api/jobs/job_events.h"

#include <array>

#include "api/jobs/job_messages.h"
#include "api/jobs/packed_attributes.h"
#include "api/jobs/server_mask.h"
#include "api/jobs/single_job.h"
#include "api/shared/features.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "services/call.h"
#include "services/waiting.h"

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

// It stays where it is, since the attributes are counted by its own count.
class Page {
public:
    Page() = default;
    Page(const Page &) = delete;

    // A failure leaves it without a job. So does a page that begins with the same job as the one before: a server that repeats
    // itself would keep the list going for as many jobs as it has claimed, and no cancel stops that.
    TessaryResult read(TessarySessionHandle *jobs, int64 skip)
    {
        buffers_.fill({"XXX"}); // the call trace shows them after a failure too
        std::ranges::transform(buffers_, ids_.begin(), [](auto &buffer) { return buffer.data(); });
        TessaryAttributes ***const attributes = lists_.out(); // releases as many as the count still says
        count_ = page_size;
        const TessaryResult result =
            JOBM_getJobListWithAttributes(jobs, static_cast<int32>(skip), page_size, ids_.data(), attributes, &count_, nullptr);
        has_jobs_ = !failed(result) && count_ > 0 && (std::exchange(first_id_, ids_[0]) != ids_[0] || skip == 0);
        return result;
    }

    int32 count() const { return has_jobs_ ? count_ : 0; } // as the server says
    std::span<char *const> ids() const { return elements(ids_.data(), std::min(count(), page_size)); }
    TessaryAttributes *attributes_of(std::size_t job) const { return job < lists_.size() ? lists_[job] : nullptr; }

private:
    std::array<std::array<char, job_id_size>, page_size> buffers_;
    std::array<char *, page_size> ids_;
    int32 count_ = 0;
    OwnedArray<TessaryAttributes *> lists_{&count_};
    std::string first_id_;
    bool has_jobs_ = false;
};

// How far the server's list has been shown. Only the last page is kept, so that long lists take no more memory.
struct Shown {
    int64 jobs = 0;
    std::vector<std::string> last_page{};
};

auto is_among(const std::vector<std::string> &ids)
{
    return [&ids](const char *id) { return std::ranges::find(ids, id) != ids.end(); };
}

// Leaves out the jobs of the last page. Some come again after an interruption, or when a list that isn't locked has moved on.
void deliver_page(JobSubscription &subscription, const Page &page, const std::vector<std::string> &last_page)
{
    InitialList &list = subscription.list;
    const int32 connection = read(subscription.server->uid);
    const auto was_shown = is_among(last_page);
    for (std::size_t job = 0; job < page.ids().size(); ++job) {
        char *const id = page.ids()[job];
        if (was_shown(id)) continue;
        if (connection != list.locked_over) list.resumed_over[id] = connection;
        deliver_initial(subscription, id, page.attributes_of(job));
    }
}

// Of one subscription at its list. Without them the jobs that a silent server, or one that is going down, has kept back would be
// missing for good.
class Attempts {
public:
    explicit Attempts(TessaryNBTicket *ticket) : ticket_(ticket) {}

    bool remain() const { return left_ > 0 && !nb_is_canceled(ticket_); }
    // Whether there is another one now.
    bool begin_another_after(TessaryResult failure)
    {
        if (!is_unknown(failure) || !remain()) return false;
        --left_;
        if (failure == TESSARY_RESULT_INVALID_HANDLE) pause(1, ticket_); // the server's connections may go next
        return !nb_is_canceled(ticket_);
    }

private:
    TessaryNBTicket *const ticket_;
    int left_ = 4;
};

class ListLock {
public:
    explicit ListLock(TessarySessionHandle *jobs) : jobs_(jobs), result_(JOBM_lockJobList(jobs, nullptr)) {}
    ~ListLock()
    {
        const CallTerms at_the_end(jobs_->server_handle, {.unless_silent = true});
        JOBM_unlockJobList(jobs_, nullptr);
    }
    ListLock(const ListLock &) = delete;

    TessaryResult result() const { return result_; }

private:
    TessarySessionHandle *const jobs_;
    const TessaryResult result_;
};

// Asks again for a page that a silent server has kept back. The first page is left to a new attempt, which may find another list.
TessaryResult read_page(Page &page, TessarySessionHandle *jobs, int64 skip, Attempts &attempts)
{
    TessaryResult result = page.read(jobs, skip);
    while (skip > 0 && is_out_of_reach(result) && attempts.begin_another_after(result)) result = page.read(jobs, skip);
    return result;
}

// Moves skip from the end of what an interrupted attempt has shown back to behind its last jobs, since others may have gone from
// before them. Where none of them is found the list begins anew: better that jobs come twice than that some never come.
TessaryResult look_back(TessarySessionHandle *jobs, const std::vector<std::string> &last_page, int64 &skip, Attempts &attempts)
{
    Page page; // its own, so that the list doesn't end at a page that was read here
    const auto was_shown = is_among(last_page);
    while (skip > 0) {
        skip = std::max<int64>(skip - std::ssize(last_page), 0);
        if (const TessaryResult result = read_page(page, jobs, skip, attempts); failed(result)) return result;
        const std::span<char *const> ids = page.ids();
        const auto first = std::ranges::find_if(ids, was_shown);
        if (first == ids.end()) continue;
        skip += std::find_if_not(first, ids.end(), was_shown) - ids.begin();
        break;
    }
    return TESSARY_RESULT_OK;
}

TessaryResult deliver_list(JobSubscription &subscription, Shown &shown, Attempts &attempts)
{
    Session jobs(subscription.server, JOBM_openSession, JOBM_closeSession);
    if (failed(jobs.result())) return jobs.result();
    InitialList &list = subscription.list;
    if (shown.jobs == 0) list.locked_over = read(subscription.server->uid);
    const ListLock lock(jobs);
    if (is_unknown(lock.result())) return lock.result(); // a server that refuses to lock has the list all the same

    int32 count = 0;
    TessaryResult result = ask(JOBM_getNumJobs, jobs, &count);
    int64 skip = std::min<int64>(shown.jobs, count);
    if (!failed(result)) result = look_back(jobs, shown.last_page, skip, attempts);
    // A list from before a reconnection has jobs that may be gone, and doesn't make up for what came before it, even when it is
    // empty. While no job is shown, another list can take its place.
    const auto is_outdated = [&] {
        return shown.jobs == 0 && read(subscription.server->uid) != list.locked_over && attempts.remain();
    };
    for (Page page; !failed(result) && skip < count; skip = shown.jobs) {
        result = read_page(page, jobs, skip, attempts);
        if (page.count() == 0 || is_outdated()) break;
        deliver_page(subscription, page, shown.last_page);
        shown = {skip + page.count(), {page.ids().begin(), page.ids().end()}};
    }
    return is_outdated() ? TESSARY_RESULT_CONNECTION_FAILED : result;
}

// An outage between two calls is waited out like one during a call: the session outlives it, and would keep the list locked.
void deliver_present_jobs(JobSubscription &subscription, TessaryNBTicket *ticket)
{
    const CallTerms terms(subscription.server, {.insists = true});
    Shown shown;
    Attempts attempts(ticket);
    while (attempts.begin_another_after(deliver_list(subscription, shown, attempts))) continue;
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
                                 .filter = wishes.filter,
                                 .every_deletion = wishes.every_deletion};
    subscription.subscriber.count().expect_listening();

    EventInterest interest(server, trpc_callback_JOBM_getEvents, &subscription, ticket);
    subscription.coalesces = can_coalesce(server) && wishes.coalesce;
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
        deliver_present_jobs(subscription, ticket);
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
