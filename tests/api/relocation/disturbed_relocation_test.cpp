// A move with each of its requests failing in turn.
#include <future>

#include "relocator.h"

namespace {

// The rounds run side by side, so they also share the working directory.
void move_a_container(Stage &round, Relocator &relocator, const std::function<TessaryResult(std::function<TessaryResult()>)> &run)
{
    add_container(round.server, "box", {"a"});
    const TessaryResult result = run([&] { return relocator.relocate({"box"}, neither).result; });
    const Texts here = describe(round.server), arrived = describe(relocator.there);
    const bool has_arrived = std::ranges::count(arrived, "box[a]");
    EXPECT_TRUE(std::ranges::count(here, "box[a]") || has_arrived) << testing::PrintToString(arrived);
    EXPECT_TRUE(result != TESSARY_RESULT_OK || has_arrived) << testing::PrintToString(arrived);
    EXPECT_LE(relocator.there.jobs.ids({{"title", "box"}}).size(), 1);
}

TEST(RelocationDisturbed, WhateverFailsAtTheSourceTheContainerIsWholeSomewhere)
{
    for (const Road road : {Road::server, Road::client})
        sweep({Fault::cut_after_work}, {.automatic = true, .encrypted = true, .copied_inputs = true}, [&](Round &round) {
            Relocator relocator(round, road);
            move_a_container(round, relocator, [&](auto move) { return round.disturb(move); });
        });
    EXPECT_FALSE(std::filesystem::exists(working_directory));
}

TEST(RelocationDisturbed, WhateverFailsAtTheDestinationTheContainerIsWholeSomewhere)
{
    // False: there are fewer requests.
    const auto play = [](const Bend &fault, int request) {
        SCOPED_TRACE(request);
        Stage round;
        int seen = 0;
        Relocator relocator(round, Road::client);
        relocator.there.bend_chosen([&](const printserver::Received &call) {
            const bool counts = call.name.starts_with("JOBM_") || call.name.starts_with("FT_");
            return counts && seen++ == request ? std::optional(fault) : std::nullopt;
        });
        move_a_container(round, relocator, [](auto move) { return move(); });
        relocator.there.bend_chosen({});
        return seen > request;
    };
    std::vector<std::future<void>> players;
    for (const Bend &fault : {Bend{.answer = Answer::result(-11)}, Bend{.cut = Bend::Cut::before_reply}})
        players.push_back(std::async(std::launch::async, [=] {
            for (int request = 0; play(fault, request);) ++request;
        }));
}

} // namespace
