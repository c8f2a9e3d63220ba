// Runs a workflow again and again, each time with another of its requests failing.
//
//     sweep(cuts, {.automatic = true}, [](Round &round) {
//         ... set up round.server, open sessions on round.handle ...
//         const TessaryResult result = round.disturb([&] { return the workflow; });
//         ... EXPECT what must hold whatever happened ...
//     });
//
// A first round without a fault counts the requests. The others run side by side, each on a stage of its own, so they share
// nothing that the test doesn't share itself. Only one request of a round fails: a reconnection and a repetition go through.
#pragma once

#include "stage.h"

enum class Fault {
    none,
    cut_before_work, // the request is lost
    cut_after_work,  // its reply is lost
    refusal          // no work, and the result Round::refusal; not for a push, which has no answer
};
inline const std::vector<Fault> cuts{Fault::cut_before_work, Fault::cut_after_work};
inline const std::vector<Fault> refusals{Fault::refusal};
inline const std::vector<Fault> all_faults{Fault::cut_before_work, Fault::cut_after_work, Fault::refusal};

class Round : public Stage {
public:
    Round(const ConnectionOptions &options, Fault fault, std::size_t request);
    ~Round() { server.bend_chosen({}); }

    // Once a round. Only the requests made in here count. Afterwards an automatic connection is up again.
    template <class Workflow>
    auto disturb(Workflow workflow)
    {
        begin();
        const auto finish = [](Round *round) { round->end(); };
        const std::unique_ptr<Round, decltype(finish)> at_last(this);
        return workflow();
    }

    const Fault fault;
    TessaryResult refusal = TESSARY_RESULT_GENERAL_FAILURE;

    // After disturb():
    std::string failed;                          // the name of the request that failed; empty: none did
    std::vector<printserver::Received> requests; // up to that one, without their arguments

private:
    void begin();
    void end();
    std::optional<printserver::Bend> choose(const printserver::Received &call);

    const bool automatic_;
    const std::size_t request_;
};

void sweep(const std::vector<Fault> &faults, const ConnectionOptions &options, const std::function<void(Round &)> &test);
