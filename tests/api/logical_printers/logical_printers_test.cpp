// Setting up, reading, changing and finding logical printers.
#include "failing_allocation.h"
#include "server_test.h"
#include "traces.h"

#include <zorp10/lp.h>

using namespace printserver;
using testing::ElementsAre, testing::HasSubstr, testing::Not;

namespace {

constexpr auto null = std::nullopt;
constexpr auto no_action = static_cast<TessaryInitialAction>(-1);
using OptionalText = std::optional<std::string>;

char untouched[] = "untouched";

// Releases an output.
OptionalText take(char *text)
{
    const OptionalText copy = text ? OptionalText(text) : null;
    if (text != untouched) tessary_free(text);
    return copy;
}

// From a 'y' or an 'n' for each key.
Attributes action_set(std::string_view answers)
{
    Attributes set{{"rip"}, {"print"}, {"hold raster"}, {"may swap"}, {"hold pdl"}, {"delete when done printing"}};
    for (std::size_t i = 0; i < answers.size(); ++i) set.entries[i].value = answers[i] == 'y' ? "yes" : "no";
    return set;
}

struct AllSettings {
    int32 device = 0;
    std::array<boolean, 6> switches{}; // type and active of each role
    TessaryInitialAction hot_folder = no_action;
    TessaryInitialAction virtual_printer = no_action;
    OptionalText description{};
    std::optional<Attributes> instructions{};

    bool operator==(const AllSettings &) const = default;
};
const AllSettings unread{9, {9, 9, 9, 9, 9, 9}, TESSARY_INITIAL_ACTION_DIRECT, TESSARY_INITIAL_ACTION_DIRECT, untouched};

using Found = std::vector<std::pair<OptionalText, std::optional<Attributes>>>;

TessaryResult find_printers(TessarySessionHandle *session, TessaryAttributes *selection, Found &found)
{
    TessaryAttributes *no_list = nullptr, **lists = &no_list;
    char *no_name = nullptr, **names = &no_name;
    int32 count = 0;
    found.clear();
    const TessaryResult result =
        LP_getLogicalPrinterListWithSelectedAttributes(session, selection, &lists, &names, &count, nullptr);
    if (result != 0) {
        EXPECT_TRUE(lists == &no_list && names == &no_name && count == 0);
        return result;
    }
    for (int32 i = 0; i < count; ++i) {
        found.emplace_back(take(names[i]), attributes_of(lists[i]));
        freeTessaryAttributes(lists[i]);
    }
    tessary_free(lists);
    tessary_free(names);
    return result;
}

class Printers : public ServerTest {
protected:
    explicit Printers(const ConnectionOptions &options = {}) : ServerTest(options) {}

    TessaryResult initialize(const AllSettings &given, const char *name = "p")
    {
        const AttributeList instructions(given.instructions.value_or(Attributes()));
        const auto &on = given.switches;
        return LP_initializeLogicalPrinter(
            session, name, given.device, on[0], on[1], given.hot_folder, on[2], on[3], given.virtual_printer, on[4], on[5],
            given.description ? given.description->c_str() : nullptr, given.instructions ? +instructions : nullptr, nullptr);
    }
    // Leaves what it has read in settings.
    TessaryResult retrieve()
    {
        settings = unread;
        char *description = untouched;
        AttributeList instructions;
        boolean *const on = settings.switches.data();
        const TessaryResult result =
            LP_retrieveLogicalPrinter(session, "p", &settings.device, on, on + 1, &settings.hot_folder, on + 2, on + 3,
                                      &settings.virtual_printer, on + 4, on + 5, &description, instructions.out(), nullptr);
        settings.description = take(description);
        settings.instructions = instructions.read();
        return result;
    }
    std::pair<TessaryResult, OptionalText> get(const char *key)
    {
        char *value = untouched;
        const TessaryResult result = LP_getAttribute(session, "p", key, &value, nullptr);
        return {result, take(value)};
    }
    TessaryResult set(const char *key, const char *value) { return LP_setAttribute(session, "p", key, value, nullptr); }
    TessaryResult find(const Attributes &selection) { return find_printers(session, AttributeList(selection), found); }

    LogicalPrinters &printers = server.logical_printers;
    OpenSession session{handle, LP_openSession, LP_closeSession};
    AllSettings settings;
    Found found;
};

struct SealedPrinters : Printers {
    SealedPrinters() : Printers({.encrypted = true, .copied_inputs = true}) {}
};

TEST(InitialActions, HaveASetAndANameOrNeither)
{
    const std::pair<const char *, const char *> known[] = {{"Spool", "nnnyyn"},
                                                           {"Process And Hold", "ynyyyn"},
                                                           {"Print", "yynynn"},
                                                           {"Print And Hold", "yyyyyn"},
                                                           {"Print And Delete", "yynyny"}};
    for (int32 number = -1; number <= 9; ++number) {
        SCOPED_TRACE(number);
        const auto action = static_cast<TessaryInitialAction>(number);
        const bool is_known = number >= 0 && number < 5;
        char *name = untouched;
        AttributeList set;
        EXPECT_EQ(LP_getActionName(action, &name), is_known ? 0 : TESSARY_RESULT_KEY_NOT_FOUND);
        EXPECT_EQ(LP_getActionAttributes(action, set.out()), is_known ? 0 : TESSARY_RESULT_KEY_NOT_FOUND);
        EXPECT_EQ(take(name), is_known ? known[number].first : untouched);
        EXPECT_EQ(set.read(), is_known ? std::optional(action_set(known[number].second)) : null);
    }
}

TEST(PrintAttributes, ShowsNestedEntriesBelowTheirs)
{
    const AttributeList list({{"role", null, Attributes{{"on", "yes", null, true}}}, {std::string(40, 'k'), "v"}});
    const auto blanks = [](std::size_t count) { return std::string(count, ' '); };
    testing::internal::CaptureStdout();
    printAttributes(nullptr, 0);
    printAttributes(list, 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "      0 [" + blanks(28) + "role : (null)" + blanks(26) + "] ......\n" + "         0 [" + blanks(30) + "on : yes" +
                  blanks(29) + "] LOCKED\n" + "      1 [" + std::string(40, 'k') + " : v" + blanks(31) + "] ......\n");
}

TEST_F(SealedPrinters, AreSetUpAndReadBackInOneCall)
{
    const Attributes kept{{"media", "A4", Attributes{{"tray", "2"}}, true}, {"empty"}};
    AllSettings given{1, {1, 255, 0, 2, 1, 0}, TESSARY_INITIAL_ACTION_PRINT, TESSARY_INITIAL_ACTION_HOLD, "Menus", kept};
    (*given.instructions)["empty"].nested.emplace();
    ASSERT_EQ(initialize(given), 0);
    EXPECT_EQ(server.log("LP_createLogicalPrinter").at(0).arguments.at(1).text, "print");
    const Attributes hot_folder{{"is_type", "yes"}, {"is_active", "yes"}, {"initial_action", "2", action_set("yynynn")}};
    const Attributes virtual_printer{{"is_type", "no"}, {"is_active", "yes"}, {"initial_action", "0", action_set("nnnyyn")}};
    EXPECT_EQ(printers.record("p"), (Attributes{{"setting_hotfolder", null, hot_folder},
                                                {"setting_virtualPrinter", null, virtual_printer},
                                                {"setting_preset", null, Attributes{{"is_type", "yes"}, {"is_active", "no"}}},
                                                {"description", "Menus"},
                                                {"processing instructions", null, kept},
                                                {"device index", "1"}}));

    given.switches = {1, 1, 0, 1, 1, 0};
    given.instructions = kept;
    ASSERT_EQ(retrieve(), 0);
    EXPECT_EQ(settings, given);
    EXPECT_EQ(initialize(given), TESSARY_RESULT_LP_EXISTS);
    EXPECT_EQ(LP_retrieveLogicalPrinter(session, "p", {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, nullptr), 0);
}

TEST_F(Printers, LeaveOutWhatIsNotGivenOrCannotBeTaken)
{
    ASSERT_EQ(initialize({.hot_folder = TESSARY_INITIAL_ACTION_DIRECT, .instructions = Attributes()}), 0);
    const Attributes off{{"is_type", "no"}, {"is_active", "no"}};
    EXPECT_EQ(printers.record("p"), (Attributes{{"setting_hotfolder", null, off},
                                                {"setting_virtualPrinter", null, off},
                                                {"setting_preset", null, off},
                                                {"processing instructions"},
                                                {"device index", "0"}}));
    ASSERT_EQ(retrieve(), 0);
    EXPECT_EQ(settings, AllSettings());
}

TEST_F(Printers, AreOnlyCreatedOnADeviceThatIsThere)
{
    EXPECT_EQ(initialize({.device = -1}), TESSARY_RESULT_BAD_DEVICE_INDEX);
    EXPECT_EQ(initialize({.device = server.devices.count()}), TESSARY_RESULT_BAD_DEVICE_INDEX);
    server.bend("DEV_getNumDevices", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    EXPECT_EQ(initialize({}), TESSARY_RESULT_BAD_DEVICE_INDEX);
    server.bend("DEV_getNumDevices", {.cut = Bend::Cut::before_reply});
    EXPECT_EQ(initialize({}), TESSARY_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(server.log("LP_createLogicalPrinter").empty());
}

TEST_F(Printers, AreReadBackFromWhateverOthersHaveWritten)
{
    const auto hot_folder = [](const Attribute &entry) { return Attributes{{"setting_hotfolder", null, Attributes{entry}}}; };
    const auto action = [&](const Attributes &set) { return hot_folder({"initial_action", "3", set}); };
    const std::pair<Attributes, AllSettings> cases[] = {
        {{}, {}},
        {{{"device index"}, {"description"}, {"setting_preset"}, {"processing instructions", "x", Attributes()}}, {}},
        {{{"device index", " +12th"}, {"description", ""}}, {.device = 12, .description = ""}},
        {{{"device index", "no. 1"}}, {}},
        {hot_folder({"is_type", "YES"}), {}},
        {hot_folder({"is_type"}), {}},
        {hot_folder({"initial_action", "2"}), {}},
        {action({{"may swap", "yes"}, {"print", "yes"}, {"rip", "yes"}, {"hold pdl"}, {"other", "yes"}}),
         {.hot_folder = TESSARY_INITIAL_ACTION_PRINT}},
        {action({{"may swap", "yes"}, {"print", "YES"}, {"rip", "yes"}}), {}},
        {action(action_set("yynyny")), {.hot_folder = TESSARY_INITIAL_ACTION_PRINT_DELETE}},
        {action(action_set("yyyyyy")), {}},
    };
    for (const auto &[record, expected] : cases) {
        printers.put("p", {record});
        ASSERT_EQ(retrieve(), 0);
        EXPECT_EQ(settings, expected) << record;
    }
}

TEST_F(Printers, GiveTheValueAtAPath)
{
    const Attributes inner{{"b", "2"}, {"", "3"}, {"none"}};
    printers.put("p", {{{"a", "1", inner}, {"a", "late", Attributes{{"c", "late"}}}, {"", null, inner}, {"x/y", "whole"}}});
    for (const auto &[key, value] :
         std::map<std::string, OptionalText>{{"a", "1"}, {"a/b", "2"}, {"a/", "3"}, {"/b", "2"}, {"/", "3"}, {"a/none", null}})
        EXPECT_EQ(get(key.c_str()), std::pair(TESSARY_RESULT_OK, value)) << key;
    for (const char *key : {"A", "b", "a/c", "a/b/", "a//b", "x/y"})
        EXPECT_EQ(get(key), std::pair(TESSARY_RESULT_ITEM_NOT_FOUND, OptionalText(untouched))) << key;
}

TEST_F(Printers, ChangeOneValueAndNothingElse)
{
    const Attributes before{{"a", "1", Attributes{{"b", "2", Attributes{{"c", "3"}}, true}}, true},
                            {"a", "late"},
                            {"empty", null, Attributes()},
                            {"flat", "4"}};
    const auto b = [](Attributes &record) -> Attribute & { return (*record["a"].nested)["b"]; };
    const struct {
        const char *key;
        const char *value;
        std::function<void(Attributes &)> change;
    } cases[] = {
        {"a/b", "new", [&](auto &record) { b(record).value = "new"; }},
        {"a/b", nullptr, [&](auto &record) { b(record).value = null; }},
        {"a", "", [](auto &record) { record["a"].value = ""; }},
        {"a/b/d", "new", [&](auto &record) { (*b(record).nested)["d"].value = "new"; }},
        {"empty/", "new",
         [](auto &record) {
             record["empty"].nested = Attributes{{"", "new"}};
         }},
        {"flat/x", "new",
         [](auto &record) {
             record["flat"].nested = Attributes{{"x", "new"}};
         }},
        {"/x", "new",
         [](auto &record) {
             record[""].nested = Attributes{{"x", "new"}};
         }},
        {"flat/x", nullptr, [](auto &) {}},
        {"absent/x", nullptr, [](auto &) {}},
    };
    for (const auto &[key, value, change] : cases) {
        SCOPED_TRACE(key);
        printers.put("p", {before});
        Attributes after = before;
        change(after);
        EXPECT_EQ(set(key, value), 0);
        EXPECT_EQ(printers.record("p"), after);
    }
    EXPECT_EQ(server.log("LP_setAttributes").size(), std::size(cases));
    server.bend("LP_setAttributes", {.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)});
    EXPECT_EQ(set("a", "new"), TESSARY_RESULT_ACCESS_DENIED);
}

TEST_F(Printers, TakePathsAsDeepAsARecordCanBe)
{
    printers.put("p", {});
    const std::string deepest(63, '/');
    EXPECT_EQ(set(deepest.c_str(), "deep"), 0);
    EXPECT_EQ(get(deepest.c_str()).second, "deep");
    EXPECT_EQ(set(std::string(1'000'000, '/').c_str(), "deeper"), TESSARY_RESULT_GENERAL_FAILURE);
}

TEST_F(Printers, ChangeARecordThatLacksArrays)
{
    const std::vector<OptionalText> keys{null, "a"};
    const std::pair<Value, Attributes> cases[] = {
        {record(keys, null, null, null, 2), {{""}, {"a", null, Attributes{{"b", "new"}}}}},
        {record(null, null, null, null, 2'000'000'000), {{"a", null, Attributes{{"b", "new"}}}}},
    };
    printers.put("p", {});
    for (const auto &[sent, after] : cases) {
        server.bend("LP_getAttributes", {.answer = Answer::with(to_values(0, sent))});
        EXPECT_EQ(set("a/b", "new"), 0);
        EXPECT_EQ(printers.record("p"), after);
    }
}

TEST_F(Printers, GoNoFurtherWithoutTheirRecord)
{
    const Traces traces;
    const std::pair<Answer, TessaryResult> cases[] = {
        {Answer::only(0), TESSARY_RESULT_PROTOCOL_ERROR},
        {Answer::result(0), TESSARY_RESULT_PROTOCOL_ERROR},
        {Answer::with(to_values(TESSARY_RESULT_BUSY, Attributes{{"a", "1"}})), TESSARY_RESULT_BUSY},
    };
    for (const auto &[answer, result] : cases) {
        server.bend("LP_getAttributes", {.answer = answer});
        EXPECT_EQ(get("a"), std::pair(result, OptionalText(untouched)));
        EXPECT_EQ(set("a", "2"), result);
        EXPECT_EQ(retrieve(), result);
        EXPECT_EQ(settings, unread);
    }
    EXPECT_TRUE(server.log("LP_setAttributes").empty());
}

TEST_F(Printers, RefuseAMissingKeyOrOutputBeforeAnythingIsSent)
{
    server.forget();
    TessaryAttributes **lists = nullptr;
    char **names = nullptr;
    int32 count = 0;
    for (const TessaryResult result : {
             get(nullptr).first,
             set(nullptr, "1"),
             LP_getAttribute(session, "p", "a", nullptr, nullptr),
             LP_getActionName(TESSARY_INITIAL_ACTION_PRINT, nullptr),
             LP_getActionAttributes(TESSARY_INITIAL_ACTION_PRINT, nullptr),
             LP_getLogicalPrinterListWithSelectedAttributes(session, nullptr, nullptr, &names, &count, nullptr),
             LP_getLogicalPrinterListWithSelectedAttributes(session, nullptr, &lists, nullptr, &count, nullptr),
             LP_getLogicalPrinterListWithSelectedAttributes(session, nullptr, &lists, &names, nullptr, nullptr),
         })
        EXPECT_EQ(result, TESSARY_RESULT_BAD_PARAM);
    EXPECT_TRUE(server.log().empty());
}

TEST_F(SealedPrinters, AreFoundAlsoWhenHiddenFromTheCaller)
{
    printers.put("hidden", {.record = {{"other", "x"}, {"device index", "1"}, {"description", "Proofs"}}, .hidden = true});
    ASSERT_EQ(LP_create(session, "open", AttributeList({{"device index", "1"}}), nullptr), 0);
    ASSERT_EQ(initialize({.device = 0}, "elsewhere"), 0);

    ASSERT_EQ(find({{"description"}, {"device index", "1"}}), 0);
    EXPECT_EQ(found, (Found{{"hidden", Attributes{{"description", "Proofs"}, {"device index", "1"}}},
                            {"open", Attributes{{"device index", "1"}}}}));

    char **names = nullptr;
    int32 count = 0;
    ASSERT_EQ(LP_getLogicalPrinterNameList(session, &names, &count, nullptr), 0);
    EXPECT_THAT(std::vector<std::string>(names, names + count), ElementsAre("elsewhere", "open"));
    freeStringList(names, count);
    ASSERT_EQ(LP_enableHiddenLogicalPrinters(session, nullptr), 0);
    ASSERT_EQ(LP_getNumLogicalPrinters(session, &count, nullptr), 0);
    EXPECT_EQ(count, 3);

    session.close();
    EXPECT_EQ(find({}), 0);
    EXPECT_EQ(left_behind(), "");
}

TEST_F(Printers, AreFilteredByTheFirstEntryOfAKeyAndShownWithTheLast)
{
    EXPECT_EQ(find({}), TESSARY_RESULT_ITEM_NOT_FOUND);
    const Attributes inner{{"b", "2"}};
    const Attribute group{"group", null, inner, true};
    printers.put("p", {{{"twice", "first", inner, true},
                        {"twice", "last"},
                        group,
                        {"hollow", "h", Attributes()},
                        {"group/c", null, Attributes{{"d", "4"}}},
                        {"x/y", "5", null, true}}});
    const std::pair<Attributes, std::optional<Attributes>> cases[] = {
        {{}, Attributes()},
        {{{"absent"}, {"group/b"}}, Attributes()},
        {{{"absent", ""}}, null},
        {{{"group", ""}}, null},
        {{{"group/b", "2"}}, null},
        {{{"hollow", "H"}}, null},
        {{{"twice", "last"}}, null},
        {{{"hollow", "h"}, {"hollow", "other"}}, null},
        {{{"twice", "first"}}, Attributes{{"twice", "last", inner}}},
        {{{"hollow"}, {"group"}, {"hollow", "h"}}, Attributes{{"hollow", "h"}, group}},
        {{{"x/y", "5"}}, Attributes{{"x", null, Attributes{{"y", "5", null, true}}}}},
        {{{"group"}, {"group/c"}},
         Attributes{{"group", null, Attributes{{"b", "2"}, {"c", null, Attributes{{"d", "4"}}}}, true}}},
    };
    for (const auto &[selection, list] : cases) {
        EXPECT_EQ(find(selection), list ? 0 : TESSARY_RESULT_ITEM_NOT_FOUND) << selection;
        EXPECT_EQ(found, (list ? Found{{"p", list}} : Found())) << selection;
    }
}

TEST_F(Printers, AreFilteredWhateverIsMissing)
{
    const std::vector<OptionalText> no_text{null}, one{"1"}, names{null, "p"};
    const std::vector<Value> records{Value::none(), record(no_text, one, null, null, 1)};
    server.bend("LP_getLogicalPrinterAttributesList", {.answer = Answer::with(to_values(0, 2, names, records))});
    const Found both{{null, Attributes()}, {"p", Attributes()}};
    EXPECT_EQ(find_printers(session, nullptr, found), 0);
    EXPECT_EQ(found, both);

    char value[] = "1", *values[] = {nullptr};
    TessaryAttributes without_key{nullptr, values, nullptr, nullptr, 1};
    EXPECT_EQ(find_printers(session, &without_key, found), 0);
    EXPECT_EQ(found, both);
    values[0] = value;
    EXPECT_EQ(find_printers(session, &without_key, found), TESSARY_RESULT_ITEM_NOT_FOUND);
}

TEST_F(Printers, AreNotFilteredOnTheWordOfASilentServer)
{
    session.close();
    for (const Answer &answer : {Answer::only(0), Answer::with(to_values(0, 2'000'000'000, null, null))}) {
        server.bend("LP_getLogicalPrinterAttributesList", {.answer = answer});
        EXPECT_EQ(find({}), TESSARY_RESULT_PROTOCOL_ERROR);
        EXPECT_EQ(left_behind(), "");
    }
    server.bend("LP_openSession", {.answer = Answer::only(0)});
    server.forget();
    EXPECT_EQ(find({}), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(server.log().size(), 1u);
}

TEST_F(Printers, ShowTheReleasesOfASearchInTheTraceButNotItsInnerCalls)
{
    printers.put("p", {});
    Traces traces;
    ASSERT_EQ(find_printers(session, nullptr, found), 0);
    const std::string text = traces.text();
    const std::string search = text.substr(0, text.rfind("LP_getLogicalPrinterListWithSelectedAttributes("));
    for (const char *shown : {"LP_openSession(", "freeTessaryAttributes(", "freeStringList("})
        EXPECT_THAT(search, HasSubstr(shown));
    for (const char *inner : {"LP_enableHidden", "LP_getLogicalPrinterAttributesList", "LP_closeSession"})
        EXPECT_THAT(search, Not(HasSubstr(inner)));
}

TEST(PrinterSearch, ClosesItsSessionAndOutlastsAReconnection)
{
    sweep(cuts + refusals, {.automatic = true}, [](Round &round) {
        round.server.logical_printers.put("p", {.hidden = true});
        TessarySessionHandle never_opened{-1, round.handle};
        Found found;
        const TessaryResult result = round.disturb([&] { return find_printers(&never_opened, nullptr, found); });
        const bool at_close = round.failed == "LP_closeSession";
        const bool refused = round.fault == Fault::refusal && !at_close;
        EXPECT_EQ(result, refused ? round.refusal : 0);
        EXPECT_EQ(found.size(), refused ? 0u : 1u);
        if (refused) {
            EXPECT_EQ(round.left_behind(), "");
        }
    });
}

TEST(PrinterSearch, TakesNoLostListForAnEmptyOne)
{
    sweep({Fault::no_reply, Fault::no_outputs}, {}, [](Round &round) {
        round.server.logical_printers.put("p", {});
        TessarySessionHandle never_opened{-1, round.handle};
        Found found;
        const TessaryResult result = round.disturb([&] { return find_printers(&never_opened, nullptr, found); });
        EXPECT_EQ(result, round.failed.empty() ? 0 : TESSARY_RESULT_PROTOCOL_ERROR);
    });
}

TEST(PrinterSweep, ASettingIsWrittenAmongTheOthersOrNotAtAll)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        round.server.devices.add_samples();
        OpenSession session(round.handle, LP_openSession, LP_closeSession);
        const auto hold = TESSARY_INITIAL_ACTION_HOLD;
        ASSERT_EQ(LP_initializeLogicalPrinter(session, "p", 0, 1, 1, hold, 0, 0, hold, 0, 0, "Menus", nullptr, nullptr), 0);
        const TessaryResult result = round.run([&](auto ticket) { return LP_setAttribute(session, "p", "a/b", "1", ticket); });
        const auto record = round.server.logical_printers.record("p");
        round.expect_whole_work(result, record);
        EXPECT_EQ(record.value().value("description"), "Menus");
    });
}

TEST_F(Printers, BlameNoDeviceForACountThatTheServerHadNoMemoryFor)
{
    server.bend("DEV_getNumDevices", {.answer = Answer::result(TESSARY_RESULT_SYSTEM_ERROR)});
    EXPECT_EQ(LP_initializeLogicalPrinter(session, "p", 0, 1, 1, no_action, 0, 0, no_action, 0, 0, nullptr, nullptr, nullptr),
              TESSARY_RESULT_SYSTEM_ERROR);
}

TEST_F(Printers, SendAndHandOverNothingThatMemoryDidNotSufficeFor)
{
    // Fails each allocation in turn, until the operation gets by without that one.
    const auto starve = [](auto operation, auto check) {
        for (int allocation = 1;; ++allocation) {
            failing_allocation = allocation;
            const TessaryResult result = operation();
            if (std::exchange(failing_allocation, 0) > 0) {
                EXPECT_GT(allocation, 1);
                EXPECT_EQ(result, 0);
                return;
            }
            ASSERT_EQ(result, TESSARY_RESULT_SYSTEM_ERROR) << allocation;
            check();
        }
    };
    const AttributeList instructions({{"media", "A4", Attributes{{"tray", "2"}}}});
    const auto print = TESSARY_INITIAL_ACTION_PRINT;
    starve(
        [&] {
            return LP_initializeLogicalPrinter(session, "p", 0, 1, 1, print, 0, 0, no_action, 0, 0, "Menus", instructions,
                                               nullptr);
        },
        [&] { EXPECT_EQ(printers.record("p"), null); });
    const auto before = printers.record("p");
    starve([&] { return set("setting_preset/a/b", "1"); }, [&] { EXPECT_EQ(printers.record("p"), before); });
    starve([&] { return retrieve(); }, [&] { EXPECT_EQ(settings, unread); });
    const AttributeList selection({{"description"}, {"processing instructions"}});
    starve([&] { return find_printers(session, selection, found); },
           [&] { EXPECT_EQ(server.sessions().open_ones().size(), 1u); });
}

} // namespace
