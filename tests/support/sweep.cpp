#include "sweep.h"

#include <atomic>
#include <future>

#include <gtest/gtest.h>

#include <zorp10/init.h>

using printserver::Answer;
using printserver::Bend;
using printserver::Received;

namespace {

// Most of a round is the pause before a repetition. Each takes a dozen descriptors.
constexpr std::size_t rounds_at_once = 48;

const char *name_of(Fault fault)
{
    return fault == Fault::refusal ? "refused" : fault == Fault::cut_before_work ? "cut before its work" : "cut after its work";
}

} // namespace

Round::Round(const ConnectionOptions &options, Fault fault, std::size_t request)
    : Stage(options), fault(fault), automatic_(options.automatic), request_(request)
{
}

void Round::begin()
{
    server.bend_chosen([this](const Received &call) { return choose(call); });
}

std::optional<Bend> Round::choose(const Received &call)
{
    const bool is_the_workflows = call.name != "trpc_ping" && call.name != "are_all_services_ready";
    if (!failed.empty() || !is_the_workflows) return std::nullopt;
    requests.push_back({.name = call.name,
                        .fingerprint = call.fingerprint,
                        .one_way = call.one_way,
                        .arguments = {},
                        .connection = call.connection});
    if (fault == Fault::none || requests.size() != request_ + 1) return std::nullopt;
    failed = call.name;
    if (fault == Fault::cut_after_work) return Bend{.cut = Bend::Cut::before_reply};
    if (fault == Fault::cut_before_work) return Bend{.answer = Answer::only(0), .cut = Bend::Cut::before_reply};
    const bool service_call = call.fingerprint.empty();
    return Bend{.answer = service_call ? Answer::only(refusal) : Answer::result(refusal)};
}

void Round::end()
{
    INIT_serverIsReady(handle, nullptr); // the last pushes may still be on their way
    server.bend_chosen({});
    if (!automatic_ || failed.empty() || fault == Fault::refusal) return;
    constexpr int own_connection = 1; // the server's first; the workflow may have made others
    if (requests.back().connection != own_connection) return;
    EXPECT_TRUE(connection.comes_back());
}

void sweep(const std::vector<Fault> &faults, const ConnectionOptions &options, const std::function<void(Round &)> &test)
{
    const auto play = [&](Fault fault, std::size_t request, const std::string &told) {
        SCOPED_TRACE(told);
        Round round(options, fault, request);
        test(round);
        return round.requests;
    };
    const std::vector<Received> requests = play(Fault::none, 0, "without a fault");
    ASSERT_FALSE(requests.empty()) << "the workflow makes no request inside Round::disturb";

    const std::size_t rounds = requests.size() * faults.size();
    std::atomic<std::size_t> next = 0;
    const auto play_on = [&] {
        for (std::size_t round; (round = next++) < rounds;) {
            const Fault fault = faults[round % faults.size()];
            const std::size_t n = round / faults.size();
            if (fault == Fault::refusal && requests[n].one_way) continue;
            play(fault, n, "request " + std::to_string(n + 1) + ", " + requests[n].name + ", " + name_of(fault));
        }
    };
    std::vector<std::future<void>> players(std::min(rounds, rounds_at_once));
    for (auto &player : players) player = std::async(std::launch::async, play_on);
    for (auto &player : players) player.get();
}
