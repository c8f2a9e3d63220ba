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

void report_each(const std::string &what, int count, double all_seconds)
{
    report((what + " of " + std::to_string(count) + ", in microseconds").c_str(), all_seconds / count * 1e6,
           "about the same for all");
}

// Counts its events, and watches the heap from the first one on.
struct Tally {
    static void take(TessaryJobEvent *, void *state)
    {
        auto &tally = *static_cast<Tally *>(state);
        if (tally.events == 0) tally.first_kib = heap_kib();
        if (tally.events % 4096 == 0) tally.growth_kib = std::max(tally.growth_kib, heap_kib() - tally.first_kib);
        ++tally.events;
        tally.events.notify_all();
    }
    void wait_for(int count) const
    {
        for (int now = events; now < count; now = events) events.wait(now);
    }

    std::atomic<int> events = 0;
    double first_kib = 0;
    double growth_kib = 0;
};

struct Bench {
    printserver::WholeServer server{{.tls_port = -1, .log = false}};
    Connection connection{server};
    OpenSession jobs{connection, JOBM_openSession, JOBM_closeSession};
    Tally tally;
    Ticket subscription;

    void subscribe() { JOBM_getEventsEx(jobs, true, Tally::take, &tally, subscription); }
};

void measure_list(int count)
{
    Bench bench;
    for (int i = 0; i < count; ++i) bench.server.jobs.add(a_job);
    const auto get_all = [&] {
        char **ids = nullptr;
        int32 listed = 0;
        expect(JOBM_getAllJobs(bench.jobs, &ids, &listed, nullptr) == TESSARY_RESULT_OK && listed == count, "all jobs");
        freeStringList(ids, listed);
    };
    report_each("JOBM_getAllJobs: a job", count, seconds(5, get_all) / 5);
    report_each("initial list: a job", count, seconds(1, [&] { bench.subscribe(), bench.tally.wait_for(count + 1); }));
    report("  growth of the heap meanwhile, in KiB", bench.tally.growth_kib, "no more than a page");
}

void measure_events(int count)
{
    constexpr int burst = 500; // the server shares this heap, and mustn't pile them up
    Bench bench;
    bench.subscribe();
    bench.tally.wait_for(1);
    const printserver::JobMessage message{printserver::JobMessage::list_changed, job_data("job.1", a_job)};
    int pushed = 0;
    const auto push_some = [&] {
        for (int i = 0; i < burst; ++i) pushed += bench.server.jobs.push(message);
        bench.tally.wait_for(1 + pushed);
    };
    report_each("pushed events: one", count, seconds(count / burst, push_some));
    report("  growth of the heap meanwhile, in KiB", bench.tally.growth_kib, "about the same for all");
}

void measure_packed_list(int count)
{
    Attributes list;
    list.entries.resize(static_cast<std::size_t>(count), a_job.entries.front());
    const std::string text = packed(list);
    report_each("packed list: an entry", count,
                seconds(5, [&] { freeTessaryAttributes(tessary_unpack_attributes(text.data(), nullptr)); }) / 5);
}

} // namespace

int main()
{
    for (const int count : {12'500, 25'000, 50'000}) measure_list(count);
    for (const int count : {25'000, 50'000, 100'000}) measure_events(count);
    for (const int count : {25'000, 50'000, 100'000}) measure_packed_list(count);
}
