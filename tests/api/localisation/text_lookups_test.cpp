// Texts by key, from the server and from a cache.
#include <thread>

#include <zorp10/init.h>

#include "layers.h"
#include "text_session.h"

using std::nullopt;

namespace {

const std::string separator_key = printserver::Localisation::separator_key;
const std::string separator_value = printserver::Localisation::separator_value;
constexpr TessaryResult not_available = TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;

struct AnyConnection : LocalisationTest, testing::WithParamInterface<bool> {
    AnyConnection() : LocalisationTest({.encrypted = GetParam(), .copied_inputs = GetParam()}) {}
};
INSTANTIATE_TEST_SUITE_P(PlainOrEncryptedWithCopies, AnyConnection, testing::Bool());

TEST_P(AnyConnection, EachSessionGetsItsOwnTextsWithAndWithoutACache)
{
    TextSession english(handle, "en_US"), german(handle, "de_DE");
    for (const std::size_t expected_requests : {8, 0}) {
        server.forget();
        EXPECT_EQ(english.text("size"), "Size");
        EXPECT_EQ(german.text("size"), "Größe");
        EXPECT_EQ(german.text("media", "size"), "Papierformat");
        EXPECT_EQ(german.text("media", "tray"), "Fach");
        EXPECT_EQ(english.text(nullptr, "size"), "Size");
        EXPECT_EQ(german.texts({"tray", nullptr, "size"}), (Texts{"Fach", "NULL", "Größe"}));
        EXPECT_EQ(english.texts({"media", nullptr, "font"}, {"size", "size", "size"}), (Texts{"Paper size", "Size", "Size"}));
        EXPECT_EQ(english.texts({}, {"size"}), Texts{"Size"});
        EXPECT_EQ(requests().size(), expected_requests);
        english.cache();
        german.cache();
    }
}

TEST_P(AnyConnection, AServerWithoutContextsIsAskedForTheKeysAlone)
{
    TextSession session(handle, "en_US");
    const auto with_outputs_too = [&](std::vector<printserver::Value> single, std::vector<printserver::Value> batch) {
        server.bend("LOCL_getStringWithContext", {.answer = Answer::with(single)});
        server.bend("LOCL_getStringsWithContext", {.answer = Answer::with(batch)});
    };
    for (int round = 0; round < 3; ++round) {
        if (round == 0) server.bend("LOCL_getStringWithContext", {.not_offered = true});
        if (round == 0) server.bend("LOCL_getStringsWithContext", {.not_offered = true});
        if (round == 1) with_outputs_too(to_values(not_available, nullopt), to_values(not_available, 0, nullopt));
        if (round == 2) with_outputs_too(to_values(not_available, "x"), to_values(not_available, 3, Texts{"x", "y", "z"}));
        server.forget();
        EXPECT_EQ(session.text("media", "size"), "Size");
        EXPECT_EQ(session.texts({"media", "media"}, {"size", "tray"}), (Texts{"Size", "Tray"}));
        EXPECT_EQ(requests(),
                  (Texts{"LOCL_getStringWithContext", "LOCL_getString", "LOCL_getStringsWithContext", "LOCL_getStrings"}));
    }
}

TEST_P(AnyConnection, MissingArgumentsAreRefusedOrSent)
{
    TextSession session(handle, "en_US");
    session.cache();
    server.forget();
    TextArray keys{"size"};
    char own[] = "own", *value = own, **values = &value;
    EXPECT_EQ(LOCL_getString(session, "size", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(LOCL_getStringWithContext(session, "media", "size", nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(LOCL_getStrings(session, keys, &values, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(LOCL_getStringsWithContext(session, nullptr, keys, &values, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(trpc_blocking_LOCL_getStringWithContext(nullptr, "media", "size", &value, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    int32 count = -1;
    EXPECT_NE(LOCL_getStringsWithContext(session, nullptr, keys, &values, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(value, own);
    EXPECT_EQ(values, &value);
    EXPECT_EQ(requests(), Texts{});

    EXPECT_EQ(session.text(nullptr), "NULL");
    EXPECT_EQ(session.texts({}), Texts{});
    count = 1;
    EXPECT_EQ(LOCL_getStringsWithContext(session, nullptr, keys, nullptr, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(requests(), (Texts{"LOCL_getString", "LOCL_getStrings", "LOCL_getStringsWithContext"}));
}

struct Lookups : LocalisationTest {
    TextSession session{handle, "en_US"};
};

TEST_F(Lookups, OtherFailuresStandWithWhatTheyBrought)
{
    constexpr TessaryResult refusal = TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE;
    server.bend("LOCL_getStringWithContext", {.answer = Answer::with(to_values(refusal, "brought"))});
    server.bend("LOCL_getStringsWithContext", {.answer = Answer::with(to_values(refusal, 1, Texts{"brought"}))});
    server.forget();
    EXPECT_EQ(session.text("media", "size"), "brought");
    EXPECT_EQ(session.result, refusal);
    EXPECT_EQ(session.texts({}, {"size", "tray"}), Texts{"brought"});
    EXPECT_EQ(session.result, refusal);
    EXPECT_EQ(requests().size(), 2);
}

TEST_F(Lookups, WhatTheCacheLacksIsFetchedEveryTime)
{
    session.cache();
    server.localisation.set_texts("en_US", {.plain = {{"new", "New"}}, .in_context = {{"media_new", "New paper"}}});
    server.forget();
    EXPECT_EQ(session.text("new"), "New");
    EXPECT_EQ(session.text("media", "new"), "New paper");
    EXPECT_EQ(requests(), (Texts{"LOCL_getString", "LOCL_getStringWithContext"}));

    EXPECT_EQ(session.texts({"media", "media"}, {"new", "size"}), (Texts{"New paper", "Paper size"}));
    EXPECT_EQ(session.texts({"unknown", "tray", nullptr, "new"}), (Texts{"NULL", "Tray", "NULL", "New"}));
    EXPECT_EQ(session.result, TESSARY_RESULT_OK);
    server.bend("LOCL_getStringWithContext", {.not_offered = true});
    EXPECT_EQ(session.texts({"new", "tray"}), (Texts{"NULL", "Tray"}));
    EXPECT_EQ(requests(), Texts(4, "LOCL_getStringWithContext"));

    // Without its context a key is sought in the first tree too.
    EXPECT_EQ(session.text("other", "media_size"), "Paper size");
    EXPECT_EQ(requests(), Texts{"LOCL_getStringWithContext"});
}

TEST_F(Lookups, ABatchWaitsForASilentServerOnlyTwice)
{
    TextSession session(handle, "en_US");
    session.cache();
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("LOCL_getStringWithContext", {.silent = true});
    EXPECT_EQ(session.texts({"unknown", "size", "missing", "lost"}), (Texts{"NULL", "Size", "NULL", "NULL"}));
    EXPECT_EQ(awaited_calls(server, "LOCL_getStringWithContext"), 2);
}

TEST_F(Lookups, TheCacheTakesATreeAsItComes)
{
    const std::string endless(20000, 'k');
    const std::pair<MaybeText, MaybeText> tree[] = {
        {"a_k", "first"},          {separator_key, "no separator"},  {"no separator", separator_value},
        {separator_key, nullopt},  {nullopt, separator_value},       {"a_k", "later"},
        {"a_k", nullopt},          {"both", "in context"},           {"a_" + endless.substr(0, 16381), "cut"},
        {"a_" + endless, "whole"}, {separator_key, separator_value}, {"both", "plain"},
        {"b_k", "not joined"}};
    TextList keys, values;
    for (const auto &[key, value] : tree) keys.push_back(key), values.push_back(value);
    send_tree(keys, values);
    session.cache();
    EXPECT_EQ(session.text("a", "k"), "later");
    EXPECT_EQ(session.text(separator_key.c_str()), "no separator");
    EXPECT_EQ(session.text("both"), "in context");
    EXPECT_EQ(session.text("a", "both"), "plain");
    EXPECT_EQ(session.text("a", endless.c_str()), "whole");
    EXPECT_EQ(session.text("b", "k"), "NULL");

    send_tree({"a_k"}, {"without a separator"});
    session.cache();
    EXPECT_EQ(session.text("a", "k"), "without a separator");
    EXPECT_EQ(session.text("both"), "NULL"); // the older cache has no say
}

TEST_F(Lookups, ATreeThatFailsOrIsEmptyMakesNoCache)
{
    send_tree({"size"}, {"wrong"}, TESSARY_RESULT_LOCL_INTERNAL_ERROR);
    EXPECT_EQ(LOCL_cacheStrings(session, nullptr), TESSARY_RESULT_LOCL_INTERNAL_ERROR);
    for (const Answer &empty : {Answer::only(0), Answer::result(0), Answer::with(to_values(0, 0, Texts{}, Texts{}))}) {
        server.bend("LOCL_getTree", {.answer = empty});
        session.cache();
    }
    server.forget();
    EXPECT_EQ(session.texts({"size"}), Texts{"Size"});
    EXPECT_EQ(requests(), Texts{"LOCL_getStrings"});
}

TEST_F(Lookups, ALargeTreeAnswersWithoutRequests)
{
    printserver::Localisation::Texts texts;
    for (int i = 0; i < 100000; ++i) (i % 2 ? texts.plain : texts.in_context)["c_" + std::to_string(i)] = std::to_string(-i);
    Texts keys;
    Texts expected;
    for (const auto *run : {&texts.plain, &texts.in_context})
        for (const auto &[key, value] : *run) keys.push_back(key), expected.push_back(value);
    server.localisation.set_texts("en_US", texts);
    INIT_setTimeout(handle, 0, nullptr); // such a reply takes its time on a busy machine
    INIT_setIdleTimeout(handle, 0, nullptr);
    session.cache();
    server.forget();
    EXPECT_TRUE(session.texts(keys) == expected);
    EXPECT_EQ(session.text("c", "99998"), "-99998");
    EXPECT_EQ(requests(), Texts{});
}

TEST_F(Lookups, GoOnWhileOtherSessionsComeAndGo)
{
    session.cache();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 25; ++round) {
                TextSession own(handle, "de_DE");
                own.cache();
                session.cache();
                EXPECT_EQ(own.text("tray"), "Fach");
                EXPECT_EQ(session.text("tray"), "Tray");
            }
        });
    threads.clear();
    EXPECT_TRUE(server.log("LOCL_getString").empty());
}

TEST(LookupSweep, OutlastsAReconnection)
{
    sweep(cuts, {.automatic = true, .encrypted = true, .copied_inputs = true}, [](Round &round) {
        round.server.localisation.add_samples();
        TextSession session(round.handle, "de_DE");
        round.disturb([&] {
            EXPECT_EQ(session.texts({"media", nullptr}, {"size", "tray"}), (Texts{"Papierformat", "Fach"}));
            session.cache();
            EXPECT_EQ(session.texts({"unknown", "tray"}), (Texts{"NULL", "Fach"}));
            return 0;
        });
    });
}

// What a cache lacks is fetched text by text, and each fetch would wait for the server.
TEST(LookupSweep, EndsWithItsCancelWhenTheServerHasGone)
{
    sweep({Fault::gone}, {.automatic = true}, [](Round &round) {
        round.server.localisation.add_samples();
        TextSession session(round.handle, "de_DE");
        session.cache();
        char unknown[] = "unknown";
        std::vector<char *> keys(12, unknown);
        auto count = static_cast<int32>(keys.size());
        char **texts = nullptr;
        const TessaryResult result =
            round.run([&](auto *ticket) { return LOCL_getStrings(session, keys.data(), &texts, &count, ticket); });
        EXPECT_EQ(result, round.failed.empty() ? TESSARY_RESULT_OK : TESSARY_RESULT_CANCELED);
        freeStringList(texts, count);
    });
}

} // namespace
