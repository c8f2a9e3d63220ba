// What a search through a long job log costs, when no entry matches and when all do.
#include <zorp10/acct.h>
#include <zorp10/misc.h>

#include "bare_socket.h"
#include "measure.h"
#include "stage.h"

using namespace bench;

namespace {

void release(TessaryAttributes **entries, int32 count)
{
    std::for_each_n(entries, count, freeTessaryAttributes);
    tessary_free(entries);
}

void search(TessarySessionHandle *session, const char *job, int32 matches)
{
    TessaryAttributes **entries = nullptr;
    int32 count = 0;
    const TessaryResult result = ACCT_searchLogByJobID(session, job, &entries, &count, nullptr);
    expect(result == (matches ? TESSARY_RESULT_OK : TESSARY_RESULT_ITEM_NOT_FOUND) && count == matches, "search");
    release(entries, count);
}

double portion_kib(TessarySessionHandle *session)
{
    TessaryAttributes **entries = nullptr;
    int32 count = 0;
    expect(ACCT_getJobLogPortion(session, &entries, &count, 0, 1000, nullptr) == TESSARY_RESULT_OK, "portion");
    const double with_it = heap_kib();
    release(entries, count);
    return with_it - heap_kib();
}

} // namespace

int main()
{
    printserver::WholeServer server({.tls_port = -1, .log = false});
    Connection connection(server);
    OpenSession session(connection, ACCT_openSession, ACCT_closeSession);

    for (const bool all : {false, true}) {
        expect(ACCT_clearJobLog(session, nullptr) == TESSARY_RESULT_OK, "clear");
        int32 length = 0;
        report_growth_in_time(all ? "an entry, when all match" : "an entry, when none matches", 1'000'000, [&](int wanted) {
            for (; length < wanted; ++length) server.job_log.add({{"ID", "7"}});
            return seconds(3, [&] { search(session, all ? "7" : "8", all ? length : 0); }) / 3;
        });
    }

    // Whenever the next portion is asked for, the last one must have gone.
    const double portion = portion_kib(session);
    const double before = heap_kib();
    double most = before;
    server.bend_chosen([&](const printserver::Received &) {
        most = std::max(most, heap_kib());
        return std::nullopt;
    });
    search(session, "8", 0);
    server.bend_chosen({});
    report("the most that is held between two reads, in portions", (most - before) / portion, at_most(1));
    return exit_status;
}
