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

TessaryResult INIT_connectUTF8_auto(const char *host, const char *user, const char *password, const char *application,
                                    const char *key, const char *protocol, int32 port, int32 version, int32 timeout, int32 tries,
                                    boolean automatic, boolean unused, TessaryServerHandle **handle, TessaryNBTicket *ticket)
{
    const TessaryResult result = trpc_blocking_INIT_connectUTF8_auto(host, user, password, application, key, protocol, port,
                                                                     version, timeout, tries, automatic, unused, handle, ticket);
    if (result == TESSARY_RESULT_OK) INIT_setIdleTimeout(*handle, idle_timeout, nullptr);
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
TEST(SilentServers, CostAMoveOnlyWhatWaitsAndEndItOnlyAtTheSecondWait)
{
    struct Silence {
        bool at_source;
        const char *call;
        int after;
        Texts arrived; // when only one call isn't answered
        int waits;     // when the server answers nothing more
        Road road = Road::server;
        const char *later = ""; // another that isn't answered either, though the server has been heard in between
    };
    const auto move = [](const Silence &silence, bool is_frozen) {
        Stage stage;
        Relocator relocator(stage, silence.road);
        INIT_setIdleTimeout(stage.handle, 3, nullptr);
        const bool has_container = silence.road == Road::server;
        const Texts listed{has_container ? add_container(stage.server, "first", {"a", "b"}) : add_job(stage.server, "first"),
                           add_job(stage.server, "second"), add_job(stage.server, "third"), add_job(stage.server, "fourth")};
        WholeServer &silent = silence.at_source ? stage.server : relocator.there;
        if (!is_frozen) silent.bend(silence.later, {.silent = true, .times = 1});
        std::atomic<int> waits = 0;
        std::atomic<bool> is_given_up = false; // and only told
        silent.bend_chosen([&, calls = 0](const Received &call) mutable {
            if (call.name == silence.call) ++calls;
            const bool is_silent = is_frozen ? calls > silence.after : call.name == silence.call && calls == silence.after + 1;
            if (is_silent && !call.one_way) ++waits;
            if (call.one_way && call.name.starts_with("JOBM_")) is_given_up = true;
            return is_silent ? std::optional(Bend{.silent = true}) : std::nullopt;
        });
        relocator.relocate(listed, neither);
        silent.bend_chosen({});
        EXPECT_EQ(waits, is_frozen ? silence.waits : 1) << silence.call << silence.after;
        if (!is_frozen) {
            EXPECT_FALSE(is_given_up) << silence.call << silence.after;
            EXPECT_EQ(describe(relocator.there), silence.arrived) << silence.call << silence.after;
        }
    };
    idle_timeout = 3;
    const Texts others{"fourth", "second", "third"}, singles{"first", "fourth", "second", "third"},
        all{"a", "b", "first[a b]", "fourth", "second", "third"};
    const Silence silences[] = {{true, "JOBM_prepareArchiveEx", 0, others, 2, Road::client}, // each job is fetched
                                {false, "JOBM_unarchiveFromPath", 0, singles, 3, Road::client},
                                {true, "JOBM_performAction", 0, all, 2},    // the originals are deleted
                                {false, "JOBM_setJobAttribute", 0, all, 2}, // a copy is hidden
                                // The copies are tied together, and then deleted.
                                {false, "JOBM_setJobAttribute", 3, others, 3, Road::server, "JOBM_performAction"}};
    std::vector<std::future<void>> moves;
    for (const Silence &silence : silences)
        for (const bool is_frozen : {false, true}) moves.push_back(std::async(std::launch::async, move, silence, is_frozen));
    for (auto &one : moves) one.get();
    idle_timeout = 8;
}

} // namespace
