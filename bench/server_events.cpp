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

void report_each(const char *what, int count, Cost cost)
{
    const std::string each = what + (" among " + std::to_string(count));
    report((each + ", in microseconds").c_str(), cost.seconds / count * 1e6, "about the same for all");
    report((each + ", in bytes").c_str(), cost.kib / count * 1024, "about the same for all");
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
    for (const int wanted : {12'500, 25'000, 50'000}) {
        for (; jobs < wanted; ++jobs) server.jobs.add({{"status", "done spooling"}, {"size", "18350080"}});
        report_each("the storage of a job", jobs, first_report(connection));
    }
    int messages = 0;
    for (const int wanted : {2'500, 5'000, 10'000}) {
        for (; messages < wanted; ++messages) server.status.post({"Tray 2 is empty", messages});
        report_each("a status message", messages, status_list(connection));
    }
}
