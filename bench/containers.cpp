// Whether a long batch list costs in proportion to its children.
#include <thread>

#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "bare_socket.h"
#include "measure.h"
#include "stage.h"

using namespace bench;

namespace {

// The children come by value, because they are reversed here while the caller uses its own list
// again for the next run.
void create_reorder_and_list(TessarySessionHandle *session, std::vector<char *> children)
{
    const auto count = static_cast<int32>(children.size());
    char *id = nullptr;
    expect(JOBM_createBatchListContainerJob(session, children.data(), count, "Batch", "ann", &id, nullptr) == TESSARY_RESULT_OK,
           "creation");
    std::ranges::reverse(children);
    expect(JOBM_updateBatchListContainerJob(session, children.data(), count, id, nullptr) == TESSARY_RESULT_OK, "update");

    char **ids = nullptr;
    char **tags = nullptr;
    int32 listed = 0;
    JOBM_getContainerContents(session, id, &ids, &tags, &listed, nullptr);
    // After the update the first child must be the one that was last at creation, which shows that
    // the new order has arrived.
    expect(listed == count && std::string_view(ids[0]) == children[0], "contents");
    freeStringList(ids, listed);
    freeStringList(tags, listed);
    // Without this, each repetition would leave one more container on the server and weigh on the
    // next.
    JOBM_performActionForSingleJob(session, TESSARY_JOBACTION_DELETE, id, nullptr);
    tessary_free(id);
}

// Of client and server together.
double peak_kib(const std::function<void()> &work)
{
    const double before = heap_kib();
    // The watcher writes this without a lock. It is read only after the inner block, where the
    // jthread's destructor has stopped and joined the watcher.
    double peak = before;
    {
        // It looks about every 50 microseconds, so a shorter peak can be missed.
        const std::jthread watcher([&](std::stop_token stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(50)))
                peak = std::max(peak, heap_kib());
        });
        work();
    }
    return peak - before;
}

} // namespace

int main()
{
    printserver::WholeServer server({.tls_port = -1, .log = false});
    Connection connection(server);
    OpenSession session(connection, JOBM_openSession, JOBM_closeSession);

    std::vector<std::string> jobs(10'000);
    std::vector<char *> all;
    // The vector has its full size from the start and doesn't grow, so these pointers into its
    // strings stay valid.
    for (std::string &job : jobs) all.push_back((job = server.jobs.add()).data());
    const auto many = [&] { create_reorder_and_list(session, all); };
    const auto few = [&] { create_reorder_and_list(session, {all.begin(), all.begin() + 1'000}); };

    // Ten times the children should cost about ten times as much. The limit of 15 leaves room for
    // noise, while quadratic cost would come to about 100.
    report("a batch list of 10,000 children against 1,000, in time", ratio(many, few), at_most(15));
    report("the same in memory", peak_kib(many) / peak_kib(few), at_most(15));
    return exit_status;
}
