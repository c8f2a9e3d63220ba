// What it costs to keep events: each copy of a job event owns a copy of the server handle.
#include <vector>

#include "bare_socket.h"
#include "connected.h"
#include "layers.h"
#include "measure.h"

using namespace bench;

int main()
{
    printserver::PrintServer server({.log = false});
    Connected connection(server);
    char job[] = "00000001.3F2A9C10.1";
    TessaryJobEvent event{};
    event.JobID = job;
    event.server_handle = connection;

    const auto keep_and_release = [&](std::size_t count) {
        std::vector<TessaryJobEvent *> kept(count);
        for (TessaryJobEvent *&copy : kept)
            expect(JOBM_duplicateTessaryJobEvent(connection, &copy, &event) == TESSARY_RESULT_OK, "copy");
        for (TessaryJobEvent *const copy : kept) JOBM_freeTessaryJobEvent(connection, copy);
    };
    report_growth_in_time("a copy and its release", 200'000,
                          [&](int count) { return seconds(5, [&] { keep_and_release(static_cast<std::size_t>(count)); }) / 5; });
    return exit_status;
}
