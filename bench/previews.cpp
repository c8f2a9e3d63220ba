// How the time and the memory for a set of previews grow with its pages. The server has a process of its own, so that only the
// library's share is counted, and the time is that of the processor, which a busy machine disturbs less.
#include <ctime>

#include <sys/socket.h>
#include <unistd.h>

#include <zorp10/init.h>
#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "bare_socket.h"
#include "measure.h"
#include "stage.h"

using namespace bench;

namespace {

constexpr int32 few_pages = 2'000, many_pages = 20'000;
constexpr int rounds = 3; // each with one large set and as many pages in small ones
constexpr int small_sets = many_pages / few_pages;

std::string id_of(int32 pages, int round) { return std::to_string(pages) + "." + std::to_string(round); }

// Gives its port. It serves until this process ends.
int start_server()
{
    int ends[2], port = 0;
    expect(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0, "socketpair");
    if (fork() != 0) {
        close(ends[1]);
        expect(read(ends[0], &port, sizeof port) == sizeof port, "the server's start");
        return port;
    }
    close(ends[0]);
    {
        printserver::WholeServer server({.tls_port = -1, .log = false});
        server.previews.add_samples();
        for (const int32 pages : {1, few_pages, many_pages})
            for (int round = 0; round < rounds * small_sets; ++round)
                server.jobs.add({{"num pages", std::to_string(pages)}}, id_of(pages, round));
        port = server.port();
        expect(write(ends[1], &port, sizeof port) == sizeof port && read(ends[1], &port, 1) == 0, "the client's end");
    }
    _exit(0);
}

double processor_seconds(const std::function<void()> &what)
{
    const std::clock_t start = std::clock();
    what();
    return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

struct Cost {
    double making;
    double retrieving;
    double most_kib; // that the process has ever had, so only the first round tells

    void operator+=(const Cost &round)
    {
        making += round.making;
        retrieving += round.retrieving;
        if (most_kib == 0) most_kib = round.most_kib;
    }
};

Cost cost_of(TessarySessionHandle *session, int32 pages, int round)
{
    const std::string id = id_of(pages, round);
    char *tag = nullptr;
    const double making = processor_seconds([&] {
        expect(JOBM_generatePagePreviews(session, id.c_str(), 400, TESSARY_IMAGE_FORMAT_JPG, nullptr, &tag, nullptr) == 0,
               "making");
    });
    const double retrieving = processor_seconds([&] {
        for (int times = 0; times < 20; ++times) {
            char **paths = nullptr;
            int32 count = 0;
            JOBM_retrievePagePreviews(session, id.c_str(), tag, &paths, &count, nullptr, nullptr);
            expect(count == pages, "retrieving");
            freeStringList(paths, count);
        }
    });
    tessary_free(tag);
    return {making, retrieving, static_cast<double>(mallinfo2().arena) / 1024};
}

} // namespace

int main()
{
    // The heap grows by no more than is needed and never shrinks, so its size is the most that was ever in use.
    mallopt(M_TOP_PAD, 0);
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_TRIM_THRESHOLD, -1);
    TessaryServerHandle server{};
    expect(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc", start_server(), -1, 30, &server, nullptr) == 0,
           "connect");
    OpenSession session(&server, JOBM_openSession, JOBM_closeSession);
    cost_of(session, 1, 0); // what is only set up once
    const double at_rest = heap_kib();
    Cost few{}, many{};
    for (int round = 0; round < rounds; ++round) {
        for (int set = 0; set < small_sets; ++set) few += cost_of(session, few_pages, round * small_sets + set);
        many += cost_of(session, many_pages, round);
    }
    session.close();
    INIT_disconnectFromServer(&server, nullptr);

    report("making a set of 20,000 pages, against 2,000", small_sets * many.making / few.making, at_most(15));
    report("retrieving it, likewise", small_sets * many.retrieving / few.retrieving, at_most(15));
    report("the most memory in use, likewise", (many.most_kib - at_rest) / (few.most_kib - at_rest), at_most(15));
    return exit_status;
}
