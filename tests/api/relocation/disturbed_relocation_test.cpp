// A move with each of its requests failing in turn. The rounds run side by side, so they also share the working directory.
#include <future>

#include <zorp10/init.h>

#include "layers.h"
#include "relocator.h"

// How long a destination may keep silent.
static std::atomic<int32> idle_timeout = 8;

TessaryResult INIT_connectToServer(const char *host, const char *user, const char *password, TessaryServerHandle *handle,
                                   TessaryNBTicket *ticket)
{
    const TessaryResult result = trpc_blocking_INIT_connectToServer(host, user, password, handle, ticket);
    if (result == TESSARY_RESULT_OK) INIT_setIdleTimeout(handle, idle_timeout, nullptr);
    return result;
}

namespace {

struct Move {
    const char *name;
    Road road;
    Texts listed;
    Faults faults = all_faults;
};
void PrintTo(const Move &move, std::ostream *out) { *out << move.name; }

class RelocationDisturbed : public testing::TestWithParam<Move> {
protected:
    ~RelocationDisturbed() override { EXPECT_FALSE(std::filesystem::exists(working_directory)); }

    static void move(Round &round, Relocator &relocator)
    {
        const Texts &listed = GetParam().listed;
        add_job(round.server, "single");
        add_container(round.server, "box", {"a"});
        add_container(round.server, "staying", {"leaving"});

        const auto run = [&](const auto &start) { return round.run(start); };
        const TessaryResult result = relocator.relocate_by(listed, neither, run).result;

        Texts arrived = describe(relocator.there);
        // A refusal to set a job free is ignored.
        if (round.fault == Fault::refusal && round.failed == "JOBM_setJobAttribute")
            std::ranges::replace(arrived, std::string("leaving(stray)"), std::string("leaving"));
        // The client steps in for a server that tells no new ID, although that may have sent the job.
        if (round.is_among({Fault::no_reply, Fault::no_outputs}) && round.failed == "JOBM_relocateJobs")
            for (const char *const extra : {"box[lost]", "a(stray)", "leaving(stray)"}) std::erase(arrived, extra);
        round.expect_whole_work(result, arrived);

        // An original stays when its deletion fails, as that does without a connection or a session.
        const bool may_stay = round.failed == "JOBM_performAction" || round.is_among(cuts + restarts);
        for (const std::string &job : listed) {
            const std::string whole = job == "box" ? "box[a]" : job;
            const bool has_stayed = describe(round.server, job) == whole;
            EXPECT_TRUE(has_stayed || std::ranges::count(arrived, whole)) << job << ", " << testing::PrintToString(arrived);
            EXPECT_FALSE(result == TESSARY_RESULT_OK && has_stayed && !may_stay) << job;
        }
        EXPECT_LE(std::ranges::count(arrived, "box[a]"), 1);
    }
};
INSTANTIATE_TEST_SUITE_P(
    , RelocationDisturbed,
    testing::Values(Move{"AListByTheServer", Road::server, {"single"}}, Move{"AListByTheClient", Road::client, {"single"}},
                    Move{"JobByJobByTheServer", Road::server, {"box", "leaving"}},
                    // The steps of the last two together, and twice as many.
                    Move{"JobByJobByTheClient", Road::client, {"box"}, refusals + Faults{Fault::cut_after_work}}),
    testing::PrintToStringParamName());

TEST_P(RelocationDisturbed, WhateverFailsAtTheSourceEachJobIsWholeSomewhere)
{
    sweep(GetParam().faults, {.automatic = true, .encrypted = true, .copied_inputs = true}, [](Round &round) {
        Relocator relocator(round, GetParam().road);
        move(round, relocator);
    });
}

TEST_P(RelocationDisturbed, WhateverFailsAtTheDestinationEachJobIsWholeSomewhere)
{
    sweep(GetParam().faults, {}, [](Round &round) {
        Relocator relocator(round, GetParam().road);
        round.aim_at(relocator.there, {"JOBM_", "FT_", "ATTR_"});
        move(round, relocator);
    });
}

// Side by side, since each of them waits.
TEST(FrozenServers, AreWaitedForOnlyOnce)
{
    struct Freeze {
        bool at_source;
        const char *call;
        int after;
        bool has_containers = true;
    };
    const auto move = [](const Freeze &freeze) {
        Stage stage;
        Relocator relocator(stage, freeze.has_containers ? Road::server : Road::client);
        INIT_setIdleTimeout(stage.handle, 3, nullptr);
        const Texts listed{freeze.has_containers ? add_container(stage.server, "first", {"a", "b"})
                                                 : add_job(stage.server, "first"),
                           add_job(stage.server, "second")};
        WholeServer &frozen = freeze.at_source ? stage.server : relocator.there;
        frozen.bend(freeze.call, {.silent = true, .after = freeze.after});
        relocator.relocate(listed, neither);
        EXPECT_EQ(awaited_calls(frozen, freeze.call), freeze.after + 1) << freeze.call;
    };
    idle_timeout = 3;
    std::vector<std::future<void>> moves;
    for (const Freeze &freeze : {Freeze{true, "JOBM_prepareArchiveEx", 0, false}, // each job is fetched
                                 Freeze{true, "JOBM_performAction", 0},           // the originals are deleted
                                 Freeze{false, "JOBM_setJobAttribute", 0},        // a copy is hidden
                                 Freeze{false, "JOBM_setJobAttribute", 3}})       // the copies are tied together
        moves.push_back(std::async(std::launch::async, move, freeze));
    for (auto &one : moves) one.get();
    idle_timeout = 8;
}

} // namespace
