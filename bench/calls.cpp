// How fast calls go through the library, as ratios against a bare socket that exchanges as many bytes.
#include "bare_socket.h"
#include "connected.h"
#include "layers.h"
#include "measure.h"

using namespace bench;
using printserver::Answer;
using printserver::PrintServer;
using printserver::Received;
using printserver::Value;

namespace {

constexpr int threads = 32;
constexpr std::size_t small_request = 93, small_reply = 23; // the frames of a session call
constexpr std::size_t buffer_size = 128 * 1024;

} // namespace

int main()
{
    PrintServer server({.log = false});
    // Both calls are answered with a fixed 0, to keep the server's own share of the time small.
    server.teach("ACCT_closeSession", [](const Received &) { return Answer::result(0); });
    server.teach("DL_writeBuffer", [](const Received &) { return Answer::result(0); });
    Connected connection(server);
    // No call has opened this session. The answers above ignore what they receive, so it can be
    // closed over and over.
    TessarySessionHandle session{1, connection};
    const auto call = [&] { expect(ACCT_closeSession(&session, nullptr) == TESSARY_RESULT_OK, "call"); };

    BareExchange small(small_request, small_reply);
    const auto bare = [&] { seconds(10000, [&] { small.exchange(); }); };
    const auto synchronous = [&] { seconds(10000, call); };
    report("a synchronous call, in bare round trips", ratio(synchronous, bare), at_most(1.25));

    const auto together = [&] {
        std::vector<std::thread> callers;
        for (int i = 0; i < threads; ++i) callers.emplace_back(synchronous);
        for (std::thread &caller : callers) caller.join();
    };
    // Together the threads make 32 times as many calls as bare makes exchanges, hence the factor.
    // If they take 4 times as long, the rate is 32 / 4 = 8 times the bare one.
    report("32 threads on one connection, in times of the bare rate", threads * ratio(bare, together), at_least(5));

    std::vector<char> buffer(buffer_size);
    // The bare request has the buffer's 131,072 bytes and the 93 of a small call, 131,165 in all.
    BareExchange large(buffer_size + small_request, small_reply);
    const auto bare_large = [&] { seconds(1000, [&] { large.exchange(); }); };
    const auto written = [&] {
        seconds(1000, [&] {
            expect(trpc_physical_DL_writeBuffer(&session, buffer.data(), buffer_size, nullptr) == TESSARY_RESULT_OK, "write");
        });
    };
    // Here the bare time is divided by the library's, so more is better: 1 second against 1.25
    // gives 0.8.
    report("128 KiB requests, as a share of the bare throughput", ratio(bare_large, written), at_least(0.70));

    // Taken after the runs above, so that what the library allocates once and keeps isn't counted
    // as growth.
    const long before = resident_kib();
    seconds(1000000, call);
    report("growth of memory over a million calls, in KiB", static_cast<double>(resident_kib() - before), no_growth_in_kib);
    return exit_status;
}
