// The composed operations, with the library's heap running out at each allocation in turn.
#include "starve.h"
#include "settings_stage.h"

namespace {

using SettingsMemory = SettingsTest;

// An import that runs out of memory may fail, but must not send a value with some of its
// attributes missing. The server's settings are therefore looked at after all the attempts.
TEST_F(SettingsMemory, NothingIncompleteIsSent)
{
    settings.add(0, {"Size"});
    starve([&] { return ATTR_importValues(session, 0, "Size", R"({"A": {"w": "9", "h": "1"}})", nullptr); });
    // Asserted, because the next line reads the first value and there must be one.
    ASSERT_THAT(values_on(settings, 0, "Size"), ElementsAre("A/16"));
    EXPECT_EQ(settings.key(0, "Size")->values[0].attributes, (Attributes{{"w", "9"}, {"h", "1"}}));
}

TEST_F(SettingsMemory, NothingIncompleteIsHandedOut)
{
    settings.add_samples();
    starve([&] {
        // Starts as null in each attempt, so a text from an earlier attempt can't pass for this
        // one's.
        char *json = nullptr;
        const TessaryResult result = ATTR_exportValues(session, 0, "Duplex", nullptr, 0, 0, &json, nullptr);
        EXPECT_THAT(taken(json), testing::HasSubstr(result == 0 ? "Yes" : "NULL"));
        return result;
    });
    starve([&] {
        char **keys = nullptr, **texts = nullptr;
        int32 count = 0;
        const TessaryResult result = ATTR_getFactoryDefaults(session, 0, "print", &keys, &texts, &count, nullptr);
        // Both arrays share one count, so a failure must leave the two of them empty together.
        EXPECT_EQ(taken(keys, count), (result == 0 ? Texts{"Duplex", "MediaType"} : Texts{}));
        EXPECT_EQ(taken(texts, count), (result == 0 ? Texts{"No", "Plain"} : Texts{}));
        return result;
    });
}

} // namespace
