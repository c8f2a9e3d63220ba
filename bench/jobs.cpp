// Whether long job lists and many events cost in proportion. What kept events cost is in copies.cpp.
#include <atomic>

#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "api/jobs/packed_attributes.h"
#include "bare_socket.h"
#include "measure.h"
#include "stage.h"

using namespace bench;
using printserver::Attributes;

namespace {

const Attributes a_job{{"title", "Spring catalogue"}, {"status", "done spooling"}, {"size", "18350080"}};

// Counts its events, and watches the heap from the first one on.
struct Tally {
    static void take(TessaryJobEvent *, void *state)
    {
        auto &tally = *static_cast<Tally *>(state);
        // The baseline is taken during the first event, so what was allocated before it isn't
        // counted as growth.
        if (tally.events == 0) tally.first_kib = heap_kib();
        // Reading the heap at each event would distort the timing, so it is read at events 0,
        // 4,096, 8,192 and so on.
        if (tally.events % 4096 == 0) tally.growth_kib = std::max(tally.growth_kib, heap_kib() - tally.first_kib);
        // Counted last, so that a thread that sees the new count in wait_for() also finds the heap
        // figures written.
        ++tally.events;
        tally.events.notify_all();
    }
    void wait_for(int count) const
    {
        // wait() returns once the value differs from now, which may be long before the goal, so
        // the loop checks again.
        for (int now = events; now < count; now = events) events.wait(now);
    }

    std::atomic<int> events = 0;
    double first_kib = 0;
    double growth_kib = 0;
};

// The order of the members matters: they are destroyed from the last to the first, so the ticket
// goes before the tally that its events are written to, and the server goes last.
struct Bench {
    printserver::WholeServer server{{.tls_port = -1, .log = false}};
    Connection connection{server};
    OpenSession jobs{connection, JOBM_openSession, JOBM_closeSession};
    Tally tally;
    Ticket subscription;

    explicit Bench(int count)
    {
        for (int i = 0; i < count; ++i) server.jobs.add(a_job);
    }
    // The call goes on in the background on its ticket, so callers have to wait on the tally
    // before they look at it.
    void subscribe() { JOBM_getEventsEx(jobs, true, Tally::take, &tally, subscription); }
};

double list_seconds(int count)
{
    Bench bench(count);
    const auto get_all = [&] {
        char **ids = nullptr;
        int32 listed = 0;
        expect(JOBM_getAllJobs(bench.jobs, &ids, &listed, nullptr) == TESSARY_RESULT_OK && listed == count, "all jobs");
        freeStringList(ids, listed);
    };
    return seconds(5, get_all) / 5;
}

void measure_initial_list()
{
    // Each run has a Bench of its own that ends with it, so the figure is carried out here. The
    // report shows that of the last run.
    double growth_kib = 0;
    report_growth_in_time("a job of a subscription's initial list", 50'000, [&](int count) {
        Bench bench(count);
        // One event for each job, and one more that comes even without jobs: measure_events()
        // waits for just that one.
        const double time = seconds(1, [&] { bench.subscribe(), bench.tally.wait_for(count + 1); });
        growth_kib = bench.tally.growth_kib;
        return time;
    });
    report("growth of the heap meanwhile, in KiB", growth_kib, no_growth_in_kib);
}

void measure_events()
{
    constexpr int burst = 500; // the server shares this heap, and mustn't pile them up
    Bench bench(0);
    bench.subscribe();
    bench.tally.wait_for(1);
    const printserver::JobMessage message{printserver::JobMessage::list_changed, job_data("job.1", a_job)};
    int pushed = 0;
    const auto push_some = [&] {
        // What push() returns is added up, not the rounds. If each returns 1, the first burst
        // waits for 501 events in all and the second for 1,001.
        for (int i = 0; i < burst; ++i) pushed += bench.server.jobs.push(message);
        bench.tally.wait_for(1 + pushed);
    };
    // The count is turned into whole bursts: 100,000 events are 200 rounds of 500.
    report_growth_in_time("a pushed event", 100'000, [&](int count) { return seconds(count / burst, push_some); });
    report("growth of the heap meanwhile, in KiB", bench.tally.growth_kib, no_growth_in_kib);
}

double unpacking_seconds(int count)
{
    Attributes list;
    list.entries.resize(static_cast<std::size_t>(count), a_job.entries.front());
    const std::string text = packed(list);
    // The list is packed beforehand, so only the unpacking and the release are measured, as the
    // mean of five rounds.
    return seconds(5, [&] { freeTessaryAttributes(tessary_unpack_attributes(text.data(), nullptr)); }) / 5;
}

} // namespace

int main()
{
    report_growth_in_time("a job of JOBM_getAllJobs", 50'000, list_seconds);
    measure_initial_list();
    measure_events();
    report_growth_in_time("an entry of a packed list", 100'000, unpacking_seconds);
    return exit_status;
}
