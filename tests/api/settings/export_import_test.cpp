/*
 * Exports the values of a settings key as JSON and imports such texts again, checking what a
 * server then holds. Most tests put a key "Size" on device 1 with give(), run exported() or
 * import() on it, and compare texts of the form name/flags, where 16 is custom and 8 unpublished.
 * An import adds a value under its own name, finds it already there with the same attributes, or
 * picks a numbered name such as X_1. The sweep at the end repeats an import under each kind of
 * fault.
 */
#include "settings_stage.h"

namespace {

class Sizes : public SettingsTest {
protected:
    void give(std::vector<Settings::Choice> values) { settings.add(1, {"Size", {}, std::move(values)}); }
    TessaryResult import(const char *json) { return ATTR_importValues(session, 1, "Size", json, nullptr); }
    Texts values() { return values_on(settings, 1, "Size"); }

    // Without its layout.
    std::string exported(TextArray selection = {}, boolean only_custom = 0)
    {
        char *json = nullptr;
        EXPECT_EQ(ATTR_exportValues(session, 1, "Size", selection, selection.count(), only_custom, &json, nullptr), 0);
        std::string text = taken(json);
        // A line break or tab inside a value is escaped in JSON, so this removes nothing but
        // layout.
        std::erase_if(text, [](char letter) { return letter == '\n' || letter == '\t'; });
        return text;
    }

    const Attributes wide{{"w", "9"}, {"h", "1"}};
    const Attributes narrow{{"w", "1"}, {"h", "1"}};
};

TEST_F(Sizes, CustomValuesGoToADeviceOfAnotherServer)
{
    // The attribute "unpublish" shares its name with the member that carries the flag. They are
    // told apart by type: true is the flag, a text is an attribute, and "Proof" needs both to
    // survive along with quotes, a backslash, a line break and a letter outside ASCII.
    const Attributes awkward{{"unpublish", "never"}, {"note", "\"12\\\"\n\xC3\xA4"}};
    give({{"A4", factory, narrow}, {"Banner", custom | current, wide}, {"Proof", custom | unpublished, awkward}});
    char *json = nullptr;
    // Null with a count of -1 selects everything, and the 1 after it leaves out A4, which isn't
    // custom.
    ASSERT_EQ(ATTR_exportValues(session, 1, "Size", nullptr, -1, 1, &json, nullptr), 0);
    EXPECT_THAT(json, testing::StartsWith("{\n\t\"Banner\":\t{\n\t\t\"w\":\t\"9\",\n"));

    Stage other({.encrypted = true, .copied_inputs = true});
    for (const int32 device : {0, 1}) other.server.settings.add(device, {"Format"});
    SettingsSession there(other.handle);
    // The second import finds both values with equal attributes and adds nothing. The key may have
    // another name than the one exported, since the JSON doesn't hold it.
    for (int time = 0; time < 2; ++time) EXPECT_EQ(ATTR_importValues(there, 1, "Format", json, nullptr), 0);
    tessary_free(json);
    // The flag for the current value doesn't travel: "Banner" was 16 with that flag added and
    // arrives as 16. "Proof" is 16 + 8 = 24.
    ASSERT_THAT(values_on(other.server.settings, 1, "Format"), ElementsAre("Banner/16", "Proof/24"));
    EXPECT_EQ(other.server.settings.key(1, "Format")->values[1].attributes, awkward);
    EXPECT_THAT(values_on(other.server.settings, 0, "Format"), IsEmpty());
}

TEST_F(Sizes, BothFiltersApply)
{
    give({{"A"}, {"B", custom | unpublished}, {"C", custom, Attributes{{"no text"}, {"w", "1"}}}});
    EXPECT_EQ(exported(), R"({"A":{},"B":{"unpublish":true},"C":{"w":"1"}})");
    // The result follows the order of the key, not of the selection. A null entry is skipped, and
    // "b" doesn't select "B".
    EXPECT_EQ(exported({"C", nullptr, "A", "b"}), R"({"A":{},"C":{"w":"1"}})");
    EXPECT_EQ(exported({"A", "C"}, 1), R"({"C":{"w":"1"}})");
    // A selection that names nothing still selects, so the result is empty and not the whole key.
    EXPECT_EQ(exported({nullptr}), "{}");
}

TEST_F(Sizes, WhatATreeLacksIsLeftOut)
{
    const Value keyless = printserver::record(array_of(none), array_of("text"), none, none, 1);
    const Value odd = array_of(none, printserver::record(none, none, none, 0), printserver::record("A", keyless, none, 0));
    give({});
    // This key comes without flags, and of its three values one is missing and one nameless. "A"
    // stays, but loses its attribute that has no key. With no flags none of them counts as custom,
    // hence the empty export below.
    answer("ATTR_getAttributeKey", 0, odd_key(none, none, odd, 3), none);
    EXPECT_EQ(exported(), R"({"A":{}})");
    EXPECT_EQ(exported({}, 1), "{}");
    EXPECT_EQ(import(R"({"A": {"": "text"}, "": {}})"), 0);
    EXPECT_THAT(values(), ElementsAre("A_1/16", "/16"));
    // A count without an array of values, or a negative one, must not lead to reading any value.
    for (const int32 count : {3, -1}) {
        answer("ATTR_getAttributeKey", 0, odd_key(none, none, none, count), none);
        EXPECT_EQ(exported(), "{}");
    }
}

TEST_F(Sizes, AKeyThatCannotBeReadEndsBoth)
{
    give({});
    for (const auto &[result, key, expected] : {std::tuple(0, none, -10), std::tuple(-18, odd_key(none, none, none, 0), -18)}) {
        answer("ATTR_getAttributeKey", result, key, "print");
        char stale = 0, *json = &stale;
        EXPECT_EQ(ATTR_exportValues(session, 1, "Size", nullptr, 0, 0, &json, nullptr), expected);
        EXPECT_EQ(json, nullptr);
        // "B" is faulty as well, but the unreadable key decides the result, and "A" must not be
        // added before it.
        EXPECT_EQ(import(R"({"A": {}, "B": 1})"), expected);
    }
    EXPECT_THAT(values(), IsEmpty());
}

TEST_F(Sizes, ATakenNameGetsTheFirstFreeNumber)
{
    const char *const json = R"({"X": {"h": "1", "w": "9"}})";
    // Attributes are equal when the same keys have the same texts, in any order; a doubled or
    // textless one breaks this. The search goes X, X_1, X_2 and stops at an equal value or a free
    // name, so an equal X_2 behind a free X_1 is never reached. No list differs from an empty one,
    // and the unpublished flag isn't compared. Values added by the same text count too.
    const struct {
        const char *what;
        std::vector<Settings::Choice> there;
        const char *json;
        Texts added;
    } cases[] = {
        {"the same in another order", {{"X", 0, wide}}, json, {}},
        {"another text", {{"X", 0, narrow}}, json, {"X_1/16"}},
        {"one more", {{"X", 0, Attributes{{"w", "9"}, {"h", "1"}, {"d", "1"}}}}, json, {"X_1/16"}},
        {"one twice", {{"X", 0, Attributes{{"w", "9"}, {"w", "9"}}}}, json, {"X_1/16"}},
        {"no text", {{"X", 0, Attributes{{"w", "9"}, {"h"}}}}, json, {"X_1/16"}},
        {"met on the way", {{"X", 0, narrow}, {"X_1", 0, wide}}, json, {}},
        {"behind a gap", {{"X", 0, narrow}, {"X_2", 0, wide}}, json, {"X_1/16"}},
        {"no list", {{"X"}}, R"({"X": {}})", {"X_1/16"}},
        {"an empty list", {{"X", 0, Attributes()}}, R"({"X": {"unpublish": true}})", {}},
        {"within one text", {}, R"({"X": {}, "X": {}, "X": {"w": "1"}, "x": {}})", {"X/16", "X_1/16", "x/16"}},
    };
    for (const auto &one : cases) {
        give(one.there);
        EXPECT_EQ(import(one.json), 0) << one.what;
        const Texts all = values();
        // Imported values are appended, so those behind the given ones are the new ones.
        EXPECT_EQ(Texts(all.begin() + std::ssize(one.there), all.end()), one.added) << one.what;
    }
}

TEST_F(Sizes, TheNumbersEndAt999)
{
    std::vector<Settings::Choice> taken{{"X"}};
    // X and X_1 to X_998 make 999 values and leave one number free. The first X takes X_999; the
    // second finds none and is skipped without an error, and Y is still added.
    for (int number = 1; number < 999; ++number) taken.push_back({"X_" + std::to_string(number)});
    give(taken);
    EXPECT_EQ(import(R"({"X": {"w": "1"}, "X": {"w": "2"}, "Y": {}})"), 0);
    const Texts all = values();
    EXPECT_THAT(Texts(all.begin() + 999, all.end()), ElementsAre("X_999/16", "Y/16"));
}

TEST_F(Sizes, ARepeatedAttributeKeepsItsPlaceAndTakesTheLastText)
{
    give({});
    EXPECT_EQ(import(R"({"X": {"w": "1", "h": "1", "w": "9"}} and what follows)"), 0);
    EXPECT_EQ(settings.key(1, "Size")->values.at(0).attributes, wide);
}

TEST_F(Sizes, TheImportEndsAtTheFirstFault)
{
    // A value must be an object, its attributes must be texts, and "unpublish" may also be true,
    // but not false or null. With a capital letter it is an ordinary attribute and needs a text.
    // What precedes the fault stays added.
    for (const std::string fault : {"[]", "\"text\"", R"({"w": 1})", R"({"w": {}})", R"({"unpublish": false})",
                                    R"({"unpublish": null})", R"({"Unpublish": true})"}) {
        give({});
        EXPECT_EQ(import((R"({"A": {}, "B": )" + fault + R"(, "C": {}})").c_str()), TESSARY_RESULT_VALUE_NOT_FOUND) << fault;
        EXPECT_THAT(values(), ElementsAre("A/16")) << fault;
    }
    give({});
    // The first add goes through and the second is refused, so the server's result is returned and
    // C is never tried.
    server.bend("ATTR_addTessaryValue", {.answer = Answer::result(-20), .after = 1, .times = 1});
    EXPECT_EQ(import(R"({"A": {}, "B": {}, "C": {}})"), -20);
    EXPECT_THAT(values(), ElementsAre("A/16"));
}

TEST_F(Sizes, WhatHoldsNoValueMakesNoCall)
{
    server.forget();
    EXPECT_EQ(import("{}"), 0);
    // The last text is nested 100,000 deep and has to be refused like the others, without
    // exhausting the stack.
    for (const std::string &json :
         {std::string(), std::string("[{}]"), std::string("7"), std::string(R"({"A": {}, )"), std::string(100'000, '[')})
        EXPECT_EQ(import(json.c_str()), TESSARY_RESULT_VALUE_NOT_FOUND) << json.substr(0, 20);
    char *json = nullptr;
    EXPECT_THAT((std::vector{import(nullptr), ATTR_importValues(session, 1, nullptr, "{}", nullptr),
                             ATTR_exportValues(session, 1, nullptr, nullptr, 0, 0, &json, nullptr),
                             ATTR_exportValues(session, 1, "Size", nullptr, 1, 0, &json, nullptr),
                             ATTR_exportValues(session, 1, "Size", nullptr, 0, 0, nullptr, nullptr)}),
                testing::Each(TESSARY_RESULT_BAD_PARAM));
    EXPECT_THAT(server.log(), IsEmpty());
}

TEST(ImportSweep, EachValueIsThereOnceWhateverFails)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        round.server.settings.add(1, {"Size", {}, {{"A"}}});
        SettingsSession session(round.handle);
        const char *const json = R"({"A": {"w": "1"}, "B": {"unpublish": true}})";
        const TessaryResult result = round.run([&](auto ticket) { return ATTR_importValues(session, 1, "Size", json, ticket); });
        EXPECT_TRUE(result == 0 || !round.is_among(cuts + Faults{Fault::none})) << result;
        const Texts all{"A/0", "A_1/16", "B/24"}, values = values_on(round.server.settings, 1, "Size");
        // Each expected entry can be matched once, so a value added twice after a lost reply would
        // fail here, even where the import itself reports an error.
        EXPECT_THAT(values, testing::IsSubsetOf(all));
        EXPECT_TRUE(result != 0 || values == all);
    });
}

} // namespace
