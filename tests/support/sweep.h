// Runs a workflow again and again, each time with another of its requests failing.
//
//     sweep(all_faults, {.automatic = true}, [](Round &round) {
//         ... set up round.server, open sessions on round.handle ...
//         const TessaryResult result = round.run([&](TessaryNBTicket *ticket) { return the operation, started on it; });
//         round.expect_whole_work(result, ... what is on the server now ...);
//         ... EXPECT what must hold whatever happened ...
//     });
//
// A first round without a fault counts the requests. In a second one the server acknowledges every write without a reply, which
// is no fault either. The others run side by side, each on a stage of its own, so they share nothing that the test doesn't share
// itself. Only one request of a round fails: a reconnection and a repetition go through.
// Under a sanitizer a sweep with more than three faults plays only a share of its rounds.
#pragma once

#include <atomic>

#include <gtest/gtest.h>

#include "stage.h"

// A request gets only those that can befall it: a push has no answer, and only a read has outputs.
enum class Fault {
    none,
    cut_before_work,     // the request is lost
    cut_after_work,      // its reply is lost
    refusal,             // no work, and the result Round::refusal
    restart_before_work, // as the cuts, and the server comes back without its sessions
    restart_after_work,
    late_reply, // the work is done, but the reply doesn't come in time
    no_reply,   // a read ends with 0 and no reply at all
    no_outputs, // a read's reply says 0 and lacks its outputs; not for a job's attribute, where that says "none"
    gone        // the server goes for good, then the ticket is cancelled; on a handle without a timeout, and only with run()
};
using Faults = std::vector<Fault>;
Faults operator+(Faults some, const Faults &more);

inline const Faults cuts{Fault::cut_before_work, Fault::cut_after_work};
inline const Faults refusals{Fault::refusal};
inline const Faults restarts{Fault::restart_before_work, Fault::restart_after_work};
inline const Faults lost_answers{Fault::late_reply, Fault::no_reply, Fault::no_outputs};
inline const Faults all_faults = cuts + refusals + restarts + lost_answers + Faults{Fault::gone};

class Round : public Stage {
public:
    enum class Writes { answered, only_acknowledged };

    // undisturbed: the end state, as the first round finds it and leaves it for the others.
    Round(const ConnectionOptions &options, Fault fault, std::size_t request, std::optional<std::string> &undisturbed,
          Writes writes);
    ~Round() { server.bend_chosen({}); }

    // Beforehand, for a workflow that connects to a second server: that one's requests count and fail instead, those whose names
    // begin in one of these ways. A connection's set-up has many more.
    void aim_at(printserver::PrintServer &other, std::vector<std::string> beginnings);

    // Once a round, this or run(). Only the requests made in here count. Afterwards an automatic connection is up again, unless
    // the server has gone.
    template <class Workflow>
    auto disturb(Workflow workflow)
    {
        if (fault == Fault::gone) throw std::logic_error("there is no ticket to cancel");
        begin();
        const auto finish = [](Round *round) { round->end(); };
        const std::unique_ptr<Round, decltype(finish)> at_last(this);
        return workflow();
    }

    // For one operation, which start() starts on a ticket. Gives its result, and expects that it ends when the server has gone.
    // It is also cancelled as soon as has_enough() holds, which a subscription needs.
    TessaryResult run(const std::function<TessaryResult(TessaryNBTicket *)> &start,
                      const std::function<bool(TessaryNBTicket *)> &has_enough = {});
    static bool listens(TessaryNBTicket *ticket); // for has_enough: the ticket has counted

    // A result of 0 means the same end state as in the first round. The state is anything that a test can print.
    template <class State>
    void expect_whole_work(TessaryResult result, const State &state)
    {
        expect_same_end(result, testing::PrintToString(state));
    }

    bool is_among(const Faults &faults) const { return std::ranges::count(faults, fault) > 0; }

    const Fault fault;
    TessaryResult refusal = TESSARY_RESULT_GENERAL_FAILURE;

    // Afterwards:
    std::string failed;                          // the name of the request that failed; empty: none did
    std::vector<printserver::Received> requests; // up to that one, without their arguments

private:
    void begin();
    void end();
    std::optional<printserver::Bend> choose(const printserver::Received &call);
    void expect_same_end(TessaryResult result, const std::string &state);

    printserver::PrintServer *target_ = &server;
    std::vector<std::string> beginnings_{""};
    const bool automatic_;
    const std::size_t request_;
    const Writes writes_;
    std::optional<std::string> &undisturbed_;
    std::atomic<bool> has_struck_ = false;
};

void sweep(const Faults &faults, const ConnectionOptions &options, const std::function<void(Round &)> &test);
