// Whether the storage totals of many jobs, and a long list of status messages, cost in proportion.
#include <future>

#include <zorp10/server.h>

#include "bare_socket.h"
#include "measure.h"
#include "stage.h"

using namespace bench;

namespace {

struct Cost {
    double seconds;
    double kib; // that are held at the end
};

void report_both(const char *one, int many, const std::function<Cost(int count)> &cost_of)
{
    const int few = many / 4;
    const Cost small = cost_of(few);
    const Cost large = cost_of(many);
    report_growth(one, {few, small.seconds * 1e6}, {many, large.seconds * 1e6}, "us");
    report_growth(one, {few, small.kib * 1024}, {many, large.kib * 1024}, "bytes");
}

Cost first_report(TessaryServerHandle *server)
{
    std::promise<void> came;
    const auto take = [](TessaryStorageInfoEvent *, void *promise) { static_cast<std::promise<void> *>(promise)->set_value(); };
    const double before = heap_kib();
    Ticket ticket;
    const double time = seconds(1, [&] {
        expect(SERVER_getStorageInfoEventsEx(server, take, &came, ticket) == TESSARY_RESULT_OK, "subscription");
        came.get_future().wait();
    });
    return {time, heap_kib() - before};
}

Cost status_list(TessaryServerHandle *server)
{
    TessaryServerStatusEvent *status = nullptr;
    const double time =
        seconds(1, [&] { expect(SERVER_getCurrentStatusEvents(server, &status, nullptr) == TESSARY_RESULT_OK, "status"); });
    const double with_it = heap_kib();
    SERVER_freeTessaryServerStatusEvent(server, status);
    return {time, with_it - heap_kib()};
}

} // namespace

int main()
{
    printserver::WholeServer server({.tls_port = -1, .log = false});
    Connection connection(server);

    int jobs = 0;
    report_both("the storage of a job", 50'000, [&](int wanted) {
        for (; jobs < wanted; ++jobs) server.jobs.add({{"status", "done spooling"}, {"size", "18350080"}});
        return first_report(connection);
    });
    int messages = 0;
    report_both("a status message", 10'000, [&](int wanted) {
        for (; messages < wanted; ++messages) server.status.post({"Tray 2 is empty", messages});
        return status_list(connection);
    });
    return exit_status;
}
