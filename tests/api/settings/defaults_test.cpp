// The defaults that the library works out: of ranges, of the factory, and as booleans.
#include "settings_stage.h"

namespace {

using Defaults = SettingsTest;

// Put into an output before a call. Comparing the address afterwards tells whether the call wrote
// there, which the text alone could not.
char untouched[] = "*";

TEST_F(Defaults, OnlyThePlaceholderOfARangeIsResolved)
{
    // The first "default" that has a text counts: the one without is passed over, and 60 comes too
    // late after 50.
    const Attributes range{{"min", "1"}, {"default"}, {"default", "50"}, {"default", "60"}};
    // Resolving takes a current value named "*", a scope that begins with "ovurange" and a
    // "default" in that value's own attributes; the "1" of the neighbouring value is not used. The
    // key is read whenever the current value is "*", even if the scope then rules it out. With 75
    // or no current value, that read is spared.
    const struct {
        Settings::Key key;
        const char *expected;
        std::size_t key_reads;
    } cases[] = {
        {{"Scale", {"print", "ovurange2"}, {{"1", 0, Attributes{{"default", "1"}}}, {"*", current, range}}}, "50", 1},
        {{"Scale", {"print"}, {{"*", current, range}}}, "*", 1},
        {{"Scale", {"ovurange"}, {{"*", current}}}, "*", 1},
        {{"Scale", {"ovurange"}, {{"*", 0, range}, {"75", current}}}, "75", 0},
        {{"Scale", {"ovurange"}, {{"*", 0, range}}}, "NULL", 0},
    };
    for (const auto &[key, expected, key_reads] : cases) {
        settings.add(1, key);
        // Clears the log, so that the key reads counted below belong to this call alone.
        server.forget();
        char *value = untouched;
        ASSERT_EQ(ATTR_getKeyDefault(session, 1, "Scale", &value, nullptr), 0);
        EXPECT_EQ(taken(value), expected);
        EXPECT_EQ(server.log("ATTR_getAttributeKey").size(), key_reads) << expected;
    }
}

TEST_F(Defaults, TheKeyDefaultReportsOnlyItsFirstRead)
{
    const Settings::Key scale{"Scale", {"ovurange"}, {{"*", current, Attributes{{"default", "50"}}}}};
    settings.add(0, scale);
    char *value = nullptr;
    // The second read is just for resolving the placeholder. If it fails, even with a usable key
    // attached, or succeeds without a key, the caller still gets 0 and the plain "*".
    for (const auto &[result, key] : {std::pair(-18, scale.to_value()), std::pair(0, none)}) {
        answer("ATTR_getAttributeKey", result, key, "ovurange");
        ASSERT_EQ(ATTR_getKeyDefault(session, 0, "Scale", &value, nullptr), 0);
        EXPECT_EQ(taken(value), "*");
    }

    value = untouched;
    // The first read decides the result. On its failure the text that came along is dropped and
    // the caller's pointer stays as it was, while a success without a text sets the pointer to
    // null.
    answer("ATTR_getDefault", -18, "sent all the same");
    EXPECT_EQ(ATTR_getKeyDefault(session, 0, "Scale", &value, nullptr), -18);
    EXPECT_EQ(value, untouched);
    server.bend("ATTR_getDefault", {.answer = Answer::only(0)});
    EXPECT_EQ(ATTR_getKeyDefault(session, 0, "Scale", &value, nullptr), 0);
    EXPECT_EQ(value, nullptr);
}

TEST_F(Defaults, TheFactoryListTakesEachKeysFirstFactoryValue)
{
    using Key = Settings::Key;
    const Attributes fifty{{"default", "50"}};
    const Value nameless = printserver::record(none, none, none, 0);
    const Settings::Choice plain{"a"};
    // Four of these twelve entries make it into the list. "first" takes b and not the later c;
    // "range" is resolved to 50 because its "*" is also the current value, while "moved" keeps "*"
    // because it isn't. "no text" drops out: here a "default" without a text isn't passed over in
    // favour of the next. "NULL value" drops out too, although a usable value with the factory
    // flag follows.
    const Value keys =
        array_of(Key{"first", {}, {{"a", current}, {"b", factory}, {"c", factory}}}, Key{"without", {}, {{"a", current}}},
                 Key{"range", {}, {{"*", factory | current, fifty}}}, Key{"moved", {}, {{"*", factory, fifty}}},
                 Key{"other metadata", {}, {{"a", factory | current, Attributes{{"min", "1"}}}}},
                 Key{"no text", {}, {{"*", factory | current, Attributes{{"default"}, {"default", "50"}}}}}, none,
                 odd_key(none, array_of(factory), array_of(plain), 1), odd_key(Value::of("no flags"), none, array_of(plain), 1),
                 odd_key(Value::of("no values"), array_of(factory), none, 1),
                 odd_key(Value::of("NULL value"), array_of(factory, factory), array_of(none, plain), 2),
                 odd_key(Value::of("nameless value"), array_of(factory), array_of(nameless), 1));
    // Scopes are a list parallel to the keys, so there must be as many texts as entries, counting
    // the missing key.
    answer("ATTR_getAttributeKeysEx", 0, keys, Texts(keys.items.size(), "print"), static_cast<int32>(keys.items.size()));

    char **names = nullptr, **texts = nullptr;
    int32 count = 0;
    ASSERT_EQ(ATTR_getFactoryDefaults(session, 0, "print", &names, &texts, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("first", "range", "moved", "other metadata"));
    EXPECT_THAT(taken(texts, count), ElementsAre("b", "50", "*", "a"));
}

TEST_F(Defaults, AScopeWithoutFactoryDefaultsIsStillReset)
{
    settings.add_scope(0, "empty");
    settings.add(0, {"Tray", {"unset"}, {{"Upper", current}}});
    // A scope without keys gives null arrays, whereas one whose key has no factory value gives
    // arrays with a count of 0. Both are successes; an unknown scope is not.
    const struct {
        const char *scope;
        int32 result;
        bool arrays;
    } cases[] = {{"empty", 0, false}, {"unset", 0, true}, {"unknown", TESSARY_RESULT_NO_SUCH_SCOPE, false}};
    for (const auto &[scope, result, arrays] : cases) {
        SCOPED_TRACE(scope);
        // Stale pointers and a count of 7 show that the outputs are overwritten in each case, the
        // failure included. The arrays are then freed with that count, null ones as well.
        char *stale = untouched, **names = &stale, **texts = &stale;
        int32 count = 7;
        EXPECT_EQ(ATTR_getFactoryDefaults(session, 0, scope, &names, &texts, &count, nullptr), result);
        EXPECT_EQ(count, 0);
        for (char **const array : {names, texts}) {
            ASSERT_EQ(array != nullptr, arrays);
            freeStringList(array, count);
        }
        server.forget();
        EXPECT_EQ(ATTR_resetFactoryDefaults(session, 0, scope, nullptr), result);
        // The reset sends its one write even when it has no default to put in it, but sends none
        // after a failed read of the scope.
        EXPECT_EQ(server.log("ATTR_setMultipleDefaults").size(), result == 0 ? 1U : 0U);
    }
}

TEST_F(Defaults, BooleansKeepTheirWords)
{
    // The two lists are paired by position: the opposite of "YES" is "NO", that of "True" is
    // "False".
    const Texts yes{"1", "yes", "YES", "Yes", "true", "TRUE", "True"}, no{"0", "no", "NO", "No", "false", "FALSE", "False"};
    EXPECT_EQ(Texts(tvals, tvals + nvals), yes);
    EXPECT_EQ(Texts(fvals, fvals + nvals), no);
    for (std::size_t row = 0; row < yes.size(); ++row) {
        settings.add_text(1, "on", yes[row], {"switches"});
        settings.add_text(1, "off", no[row], {"switches"});
        boolean *values = nullptr;
        int32 count = 0;
        ASSERT_EQ(ATTR_getBinaryDefaults(session, 1, TextArray{"on", "off"}, &values, 2, &count, nullptr), 0);
        EXPECT_THAT(std::vector<int>(values, values + count), ElementsAre(1, 0));
        tessary_free(values);

        // Any number but 0 counts as true, here 4. Each key gets the counterpart of the word it
        // has now, so in the row of "YES" the key "on" turns to "NO" and "off" to "YES".
        boolean turned[] = {0, 4};
        ASSERT_EQ(ATTR_setBinaryDefaults(session, 1, TextArray{"on", "off"}, turned, 2, nullptr), 0);
        EXPECT_EQ(settings.defaults(1, "switches"), (Attributes{{"on", no[row]}, {"off", yes[row]}}));
    }
}

TEST_F(Defaults, OneKeyThatIsNoBooleanStopsAll)
{
    // Words are matched by exact spelling, so "yEs" is none. A missing text, or fewer texts than
    // the two keys asked for, gives the same -19, while a failure of the read is passed on as it
    // came, even with good words attached.
    const struct {
        int32 result;
        Value texts;
        int32 count;
        int32 expected;
    } cases[] = {{0, array_of("yes", "yEs"), 2, -19},
                 {0, array_of(none, "no"), 2, -19},
                 {0, array_of("yes"), 1, -19},
                 {0, none, 0, -19},
                 {0, none, -1, -19},
                 {-18, array_of("yes", "no"), 2, -18}};
    boolean wanted[] = {1, 1}, *values = wanted;
    int32 count = 7;
    for (const auto &one : cases) {
        answer("ATTR_getMultipleDefaults", one.result, one.texts, one.count);
        EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, TextArray{"a", "b"}, &values, 2, &count, nullptr), one.expected);
        EXPECT_EQ(values, wanted);
        // Checks that the count was set to 0 and puts the 7 back for the next case.
        EXPECT_EQ(std::exchange(count, 7), 0);
        // The write first reads the present defaults to learn which words to use. If one of them
        // is no boolean, nothing may be written for the other key either, as the empty log below
        // confirms.
        EXPECT_EQ(ATTR_setBinaryDefaults(session, 0, TextArray{"a", "b"}, wanted, 2, nullptr), one.expected);
    }
    EXPECT_THAT(server.log("ATTR_setMultipleDefaults"), IsEmpty());

    // Surplus texts are ignored: three come for two keys, and two booleans are returned.
    answer("ATTR_getMultipleDefaults", 0, array_of("no", "yes", "one too many"), 3);
    ASSERT_EQ(ATTR_getBinaryDefaults(session, 0, TextArray{"a", "b"}, &values, 2, &count, nullptr), 0);
    EXPECT_THAT(std::vector<int>(values, values + count), ElementsAre(0, 1));
    tessary_free(values);
}

TEST_F(Defaults, MissingArgumentsAreRefusedWithoutACall)
{
    server.forget();
    TextArray keys{"a"};
    boolean one = 1, *values = nullptr;
    char **texts = keys;
    int32 count = 7;
    // A refusal here leaves names and count as they were, whereas the boolean read below sets its
    // count to 0 even when it refuses.
    EXPECT_EQ(ATTR_getFactoryDefaults(session, 0, "print", &texts, nullptr, &count, nullptr), -1);
    EXPECT_TRUE(texts && count == 7);
    EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, keys, nullptr, 1, &count, nullptr), -1);
    EXPECT_EQ(count, 0);
    EXPECT_THAT((std::vector{ATTR_getKeyDefault(session, 0, "a", nullptr, nullptr),
                             ATTR_getFactoryDefaults(session, 0, "print", nullptr, &texts, &count, nullptr),
                             ATTR_getFactoryDefaults(session, 0, "print", &texts, &texts, nullptr, nullptr),
                             ATTR_getBinaryDefaults(session, 0, nullptr, &values, 1, &count, nullptr),
                             ATTR_getBinaryDefaults(session, 0, keys, &values, 0, &count, nullptr),
                             ATTR_getBinaryDefaults(session, 0, keys, &values, 1, nullptr, nullptr),
                             ATTR_setBinaryDefaults(session, 0, nullptr, &one, 1, nullptr),
                             ATTR_setBinaryDefaults(session, 0, keys, nullptr, 1, nullptr),
                             ATTR_setBinaryDefaults(session, 0, keys, &one, -1, nullptr)}),
                testing::Each(TESSARY_RESULT_BAD_PARAM));
    EXPECT_THAT(server.log(), IsEmpty());
}

TEST(DefaultsSweep, WritesOutliveALostConnectionAndNeverClaimWhatTheyHaveNotDone)
{
    // Static, because the functions in the table capture nothing and could not reach a local
    // variable otherwise.
    static boolean on = 1;
    const struct {
        TessaryResult (*write)(TessarySessionHandle *, TessaryNBTicket *);
        Attributes written;
    } writes[] = {
        {[](auto session, auto ticket) { return ATTR_resetFactoryDefaults(session, 1, "print", ticket); },
         {{"Duplex", "No"}, {"MediaType", "Plain"}}},
        {[](auto session, auto ticket) { return ATTR_setBinaryDefaults(session, 1, TextArray{"Duplex"}, &on, 1, ticket); },
         {{"Duplex", "Yes"}, {"MediaType", "Coated"}}},
    };
    for (const auto &one : writes) {
        sweep(all_faults, {.automatic = true, .encrypted = true, .copied_inputs = true}, [&](Round &round) {
            round.server.settings.add_samples();
            // Moves MediaType away from its factory value, so that the reset has something to undo
            // and the boolean write something to leave alone.
            round.server.settings.set_defaults(1, {{"MediaType", "Coated"}});
            SettingsSession session(round.handle);
            const TessaryResult result = round.run([&](auto ticket) { return one.write(session, ticket); });
            // A lost connection, like no fault at all, must end in success. A protocol error is
            // allowed for a missing reply or missing outputs and for nothing else, and a success
            // must show in the server's defaults.
            EXPECT_TRUE(result == 0 || !round.is_among(cuts + Faults{Fault::none})) << result;
            EXPECT_EQ(result == TESSARY_RESULT_PROTOCOL_ERROR, round.is_among({Fault::no_reply, Fault::no_outputs}));
            EXPECT_TRUE(result != 0 || round.server.settings.defaults(1, "print") == one.written);
        });
    }
}

} // namespace
