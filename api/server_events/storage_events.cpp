// The subscription to the storage that a server's jobs take. No server tells that: it is worked out from the job events.
#include "api/jobs/job_events.h"
#include "api/server_events/server_events.h"
#include "api/server_events/storage_totals.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/step.h"
#include "api/shared/subscription.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr float32 all_listed = 98; // percent
constexpr float32 listening = 99;

// The job subscription hands it one event at a time, so it needs no lock.
class StorageWatch {
public:
    StorageWatch(TessaryServerHandle *server, const Subscriber<TessaryStorageInfoEvent> &subscriber, int32 expected_jobs)
        : server_(server), subscriber_(subscriber), expected_jobs_(expected_jobs)
    {
    }

    void take(const TessaryJobEvent &event)
    {
        const bool changed = book(event);
        if (event.event_type != TESSARY_JOBEVENTTYPE_INITIAL) {
            if (changed) report();
        } else if (event.JobID) {
            count_listed_job();
        } else { // the end of the list
            subscriber_.ticket().report(0, listening);
            report();
        }
    }

private:
    bool book(const TessaryJobEvent &event)
    {
        if (is_blank(event.JobID)) return false;
        if (event.event_type == TESSARY_JOBEVENTTYPE_DELETED) return totals_.remove(event.JobID);
        return totals_.update(event.JobID, event.attributes);
    }

    void count_listed_job()
    {
        ++listed_jobs_;
        const float32 share = expected_jobs_ > 0 ? static_cast<float32>(listed_jobs_) / static_cast<float32>(expected_jobs_) : 0;
        subscriber_.ticket().report(1, std::min(static_cast<float32>(double{share} * all_listed), all_listed));
    }

    void report() const
    {
        const AttributeList list = totals_.list();
        TessaryStorageInfoEvent event{list.get(), server_};
        subscriber_.deliver(event);
    }

    TessaryServerHandle *const server_;
    const Subscriber<TessaryStorageInfoEvent> subscriber_;
    const int32 expected_jobs_;
    int64 listed_jobs_ = 0;
    StorageTotals totals_;
};

// Only the progress needs it. -1: not known.
int32 count_jobs(TessarySessionHandle *jobs)
{
    int32 count = 0;
    return failed(ask(JOBM_getNumJobs, jobs, &count)) ? -1 : count;
}

// Until the cancel, or until the job subscription ends by itself: no report would come any more.
TessaryResult wait_for_end(InnerTicket &job_events, TessaryNBTicket *ticket)
{
    if (!TicketId(ticket)) {
        tessary_trace1(server_trace_source, __LINE__,
                       "trpc_blocking_SERVER_getStorageInfoEventsEx: nb_block_until_canceled failed\n");
        return TESSARY_RESULT_OK;
    }
    const TessaryResult result = job_events.await(ticket);
    return nb_is_canceled(ticket) ? TESSARY_RESULT_OK : result;
}

} // namespace

TessaryResult trpc_blocking_SERVER_getStorageInfoEventsEx(TessaryServerHandle *server_handle,
                                                          void (*callback)(TessaryStorageInfoEvent *, void *), void *local_state,
                                                          TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const AttributeList filter = StorageTotals::filter();
    Session jobs(server_handle, JOBM_openSession, JOBM_closeSession);
    if (failed(jobs.result())) return jobs.result();

    StorageWatch watch(server_handle, {callback, local_state, nbticket}, count_jobs(jobs));
    JobListener listener{.take = [&](TessaryJobEvent &event) { watch.take(event); }, .every_deletion = true};
    InnerTicket job_events;
    const TessaryResult started =
        JOBM_getFilteredEvents(jobs, true, true, filter.get(), JobListener::callback, &listener, job_events);
    return failed(started) ? started : wait_for_end(job_events, nbticket);
}
