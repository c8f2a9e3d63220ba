// The server's time zone, by its own names and by Java ids.
#include <zorp10/server.h>

#include "server_test.h"

using printserver::Answer;
using printserver::Value;
using testing::ElementsAre;

namespace {

using Zones = std::vector<printserver::Clock::Zone>;

// Both directions have the same signature, so the helper and the table below can take either as a
// value.
const auto into_system = SERVER_translateJavaToSystemTimezone;
const auto into_java = SERVER_translateSystemToJavaTimezone;

class TimeZones : public ServerTest {
protected:
    // The name with both keys, or the result of a failure.
    std::string translated(decltype(into_java) translate, const char *name, bool exact = false)
    {
        // The keys are an offset and a daylight saving flag for the name given, then the same pair
        // for the name found.
        char *to = nullptr;
        std::array<int32, 4> keys{};
        const TessaryResult result = translate(handle, name, &to, exact, &keys[0], &keys[1], &keys[2], &keys[3], nullptr);
        // A failure must leave the name null and the keys zero. If not, "written" is told, which
        // matches no expected result.
        if (result != TESSARY_RESULT_OK) return to || keys != std::array<int32, 4>{} ? "written" : std::to_string(result);
        std::string told = to;
        tessary_free(to);
        for (const int32 number : keys) told += " " + std::to_string(number);
        return told;
    }

    // With its option, or the result of a failure.
    std::string current()
    {
        // Null and -1 mark what a failed call left alone.
        char *name = nullptr;
        int32 uses_dst = -1;
        const TessaryResult result = SERVER_getSystemTimezoneEx(handle, &name, &uses_dst, nullptr);
        if (result != TESSARY_RESULT_OK) return name || uses_dst != -1 ? "written" : std::to_string(result);
        const std::string told = name + (" " + std::to_string(uses_dst));
        tessary_free(name);
        return told;
    }

    std::vector<std::int64_t> settings_sent()
    {
        std::vector<std::int64_t> settings;
        // Only the first argument is kept, the daylight saving setting that was sent.
        for (const auto &call : server.log("SERVER_setSystemTimezone")) settings.push_back(call.arguments.at(0).number);
        // Forgetting the log makes each list cover just the calls since the last one.
        server.forget();
        return settings;
    }
};

TEST_F(TimeZones, AZoneIsSetWithoutDaylightSavingFirstAndReportsItsListedOption)
{
    // The nameless entry must be passed over. "Eastern" is listed twice, and the option of its
    // first entry is the one reported. "India" lies 45 minutes from the -345 of Asia/Katmandu, so
    // the Java id reaches it only as a near key.
    server.clock.set_zones({{std::nullopt, 300, true}, {"Eastern", 300, true}, {"India", -300}, {"Eastern", 300, false}});
    for (const auto &[set, eastern, india] : {std::tuple{&SERVER_setTimezoneBySystemName, "Eastern", "India"},
                                              std::tuple{&SERVER_setTimezoneByJavaName, "America/New_York", "Asia/Katmandu"}}) {
        boolean uses_dst = 9;
        EXPECT_EQ(set(handle, eastern, &uses_dst, nullptr), TESSARY_RESULT_OK);
        // The server took the first try, so no second was sent. The 1 told below is the option in
        // the list, not the setting sent.
        EXPECT_THAT(settings_sent(), ElementsAre(0));
        EXPECT_EQ(uses_dst, 1);
        EXPECT_EQ(current(), "Eastern 1");

        // Three refusals use up both tries of the first call, 0 and 1, and the 0 of the second
        // call. Its 1 then gets through, which gives 0, 1, 0, 1 in all.
        server.bend("SERVER_setSystemTimezone", {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 3});
        EXPECT_EQ(set(handle, india, &uses_dst, nullptr), TESSARY_RESULT_BUSY);
        // The failed call leaves the 1 from "Eastern" in place.
        EXPECT_EQ(uses_dst, 1);
        EXPECT_EQ(set(handle, india, &uses_dst, nullptr), TESSARY_RESULT_OK);
        EXPECT_THAT(settings_sent(), ElementsAre(0, 1, 0, 1));
        // The setting that got through was 1, but the list gives "India" no daylight saving, and
        // the list decides.
        EXPECT_EQ(uses_dst, 0);
        EXPECT_EQ(current(), "India 0");

        // Another case makes another name, and the zone isn't sent for it.
        EXPECT_EQ(set(handle, "india", nullptr, nullptr), TESSARY_RESULT_KEY_NOT_FOUND);
        EXPECT_THAT(settings_sent(), ElementsAre());
    }
}

TEST(TimeZoneSweep, OnlyARefusalTurnsDaylightSavingOn)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        round.server.clock.set_zones({{"UTC"}, {"Eastern", 300, true}});
        const TessaryResult result =
            round.run([&](auto *ticket) { return SERVER_setTimezoneByJavaName(round.handle, "EST", nullptr, ticket); });
        // Lost connections and restarts have to be overcome; the remaining faults may end in an
        // error, after which there is nothing to read back.
        if (round.is_among(cuts + restarts + Faults{Fault::none})) {
            EXPECT_EQ(result, TESSARY_RESULT_OK);
        }
        if (result != TESSARY_RESULT_OK) return;

        char *name = nullptr;
        int32 setting = -1;
        EXPECT_EQ(SERVER_getSystemTimezone(round.handle, &name, &setting, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(taken(name), "Eastern");
        // The setting is 1 after a refusal and 0 after any other fault that was overcome. A lost
        // answer must lead to the same setting again, not to the next one.
        EXPECT_EQ(setting, round.fault == Fault::refusal);
    });
}

TEST_F(TimeZones, WithoutAListNothingElseIsAsked)
{
    const auto one = [](Value element) { return Value::array({std::move(element)}); };
    // An answer without a list counts as an item not found. The last answer holds a whole list
    // with "UTC", but its busy result comes first.
    const std::pair<Answer, TessaryResult> cases[] = {
        {Answer::only(0), TESSARY_RESULT_ITEM_NOT_FOUND},
        {Answer::result(0), TESSARY_RESULT_ITEM_NOT_FOUND},
        {Answer::with(
             {Value::of(TESSARY_RESULT_BUSY), Value::of(1), one(Value::of(0)), one(Value::of(false)), one(Value::of("UTC"))}),
         TESSARY_RESULT_BUSY}};
    for (const auto &[answer, result] : cases) {
        server.forget();
        server.bend("SERVER_getSystemTimezoneList", {.answer = answer});
        EXPECT_EQ(current(), std::to_string(result));
        EXPECT_EQ(translated(into_java, "UTC"), std::to_string(result));
        EXPECT_EQ(SERVER_setTimezoneBySystemName(handle, "UTC", nullptr, nullptr), result);
        // The id is unknown too, yet the result of the missing list is the one told.
        EXPECT_EQ(SERVER_setTimezoneByJavaName(handle, "no id", nullptr, nullptr), result);
        // Four calls leave four entries, so each asked for the list and then stopped.
        EXPECT_EQ(server.log().size(), 4U);
    }
}

TEST_F(TimeZones, MissingNamesAreNeverRead)
{
    EXPECT_EQ(SERVER_getSystemTimezoneEx(handle, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(SERVER_setTimezoneBySystemName(handle, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(SERVER_setTimezoneByJavaName(handle, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(into_java(handle, "UTC", nullptr, false, nullptr, nullptr, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    // The helper tells a result as its number, here the one for a bad parameter.
    EXPECT_EQ(translated(into_system, nullptr), "-1");
    // Null names are refused before the server is asked for anything.
    EXPECT_TRUE(server.log().empty());

    // A list with one nameless entry is still a list, so the results differ from those for no
    // list: the current zone isn't found in it, and no zone fits the id.
    server.clock.set_zones({{std::nullopt}});
    EXPECT_EQ(current(), "-18");
    EXPECT_EQ(translated(into_system, "UTC"), "-19");
    server.clock.set_zones({{""}});
    server.bend("SERVER_getSystemTimezone", {.answer = Answer::result(0)});
    EXPECT_EQ(current(), "-18");
    // The busy result counts, though a setting and a name come with it.
    server.bend("SERVER_getSystemTimezone",
                {.answer = Answer::with({Value::of(TESSARY_RESULT_BUSY), Value::of(1), Value::of("")})});
    EXPECT_EQ(current(), std::to_string(TESSARY_RESULT_BUSY));
}

TEST_F(TimeZones, TheNearKeysAreTriedInTheirOrder)
{
    // Asia/Katmandu is at -345 without daylight saving. The list runs from the last choice to the
    // first: the key itself, then its offset with daylight saving, then -300, -240 and -360
    // without it, and the same three with it. The names are all alike, so only the keys can
    // decide.
    Zones zones{{"z", -360, true}, {"z", -240, true}, {"z", -300, true}, {"z", -360},
                {"z", -240},       {"z", -300},       {"z", -345, true}, {"z", -345}};
    // Dropping the last entry takes away the best choice left, so the next one must be found.
    for (; !zones.empty(); zones.pop_back()) {
        server.clock.set_zones(zones);
        const std::string found = "z -345 0 " + std::to_string(zones.back().offset) + (zones.back().has_dst ? " 1" : " 0");
        EXPECT_EQ(translated(into_system, "Asia/Katmandu"), found);
        // An exact search accepts the key itself, which only the full list of eight holds.
        EXPECT_EQ(translated(into_system, "Asia/Katmandu", true), zones.size() == 8 ? found : "-19");
    }
}

TEST_F(TimeZones, TheMostSimilarNameOfTheGroupIsTaken)
{
    // The 57 dots, one more dot and "Tokyo" make 63 bytes, so the whole word counts when
    // underscores are left out. With four dots in place of the three underscores and one dot, only
    // "To" still fits, and "ky" is taken.
    const std::string filler(57, '.');
    const struct {
        // "Asia/Kuala_Lum" beats "KualaLumpur" with 13 matching characters in a row to 11,
        // underscores aside; one letter less, against the full "Asia/KualaLumpur", it loses. The
        // name "123" has nothing in common with its id and still gets one through its key.
        Zones zones;
        decltype(into_java) direction;
        std::string from;
        std::string expected;
        // Offsets of 720 and -720 without daylight saving match even in an exact search. In a
        // loose one, the near -660 is preferred to the opposite sign. The two extreme offsets
        // check that looking an hour to either side doesn't overflow.
        bool exact = false;
    } cases[] = {
        {{{"Dublin", 0, true}, {"(GMT) London", 0, true}}, into_system, "Europe/London", "(GMT) London 0 1 0 1"},
        {{{"Asia/Kuala_Lum", -480}, {"KualaLumpur", -480}}, into_system, "Asia/Kuala_Lumpur", "Asia/Kuala_Lum -480 0 -480 0"},
        {{{"Asia/Kuala_Lu", -480}, {"Asia/KualaLumpur", -480}},
         into_system,
         "Asia/Kuala_Lumpur",
         "Asia/KualaLumpur -480 0 -480 0"},
        {{{"New York", 300, true}}, into_java, "New York", "America/New_York 300 1 300 1"},
        {{{"123", 300, true}}, into_java, "123", "America/Nassau 300 1 300 1"},
        {{{"UTC"}}, into_system, "utc", "-18"},
        // Only 63 bytes count, and underscores aren't among them.
        {{{"ky", -540}, {filler + "___.Tokyo", -540}}, into_system, "Asia/Tokyo", filler + "___.Tokyo -540 0 -540 0"},
        {{{"ky", -540}, {filler + "....Tokyo", -540}}, into_system, "Asia/Tokyo", "ky -540 0 -540 0"},
        // The first group that holds a name isn't that of its first place.
        {{{"other", -345}, {"twice", -270}, {"twice", -345}}, into_java, "twice", "Asia/Katmandu -345 0 -345 0"},
        {{{"west", 720}}, into_system, "Pacific/Tarawa", "west -720 0 720 0", true},
        {{{"west", 720}, {"near", -660, true}}, into_system, "Pacific/Tarawa", "near -720 0 -660 1"},
        {{{"west", 720, true}}, into_system, "Pacific/Tarawa", "-19"},
        {{{"Wake", 720}}, into_java, "Wake", "Pacific/Wake 720 0 -720 0", true},
        {{{"far", INT32_MAX}}, into_java, "far", "-19"},
        {{{"far", INT32_MIN}}, into_java, "far", "-19"}};
    for (const auto &one : cases) {
        // Each case replaces the whole list, so none depends on the one before.
        server.clock.set_zones(one.zones);
        EXPECT_EQ(translated(one.direction, one.from.c_str(), one.exact), one.expected) << one.from;
    }
}

} // namespace
