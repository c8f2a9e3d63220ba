// An exception's messages as a report in the words of a session.
#include <zorp10/init.h>

#include "text_session.h"

namespace {

struct Exceptions : LocalisationTest {
    void set_texts(std::map<std::string, std::string> texts) { server.localisation.set_texts("de_DE", {.in_context = texts}); }

    std::string report(const Attributes &messages, TessarySessionHandle *in)
    {
        char *text = nullptr;
        process_exception_subattributes(AttributeList(messages), "top", in, &text);
        return taken(text);
    }
    std::string report(const Attributes &messages) { return report(messages, session); }

    TextSession session{handle, "de_DE"};
};

TEST_F(Exceptions, ReadWithoutLocalisedTexts)
{
    const Attributes messages{{"M,S", "3,7"},   {"M,S,T  {x}", " -3, -7 and more"},
                              {".M,S", "3,7"},  {"M{a,b}", "3,7"},
                              {"  {x}", "3,7"}, {"N,S", "3"},
                              {"O,S", "3 ,7"},  {"P,S"}};
    for (TessarySessionHandle *const in : {&session.record, static_cast<TessarySessionHandle *>(nullptr)}) {
        EXPECT_EQ(report({}, in), "");
        EXPECT_EQ(report(messages, in), "msg(M) src(S) count(3) first_loc(7)\nmsg(M) src(S,T) count(-3) first_loc(-7)\n");
    }
}

TEST_F(Exceptions, SpeakInTheSessionsWordsFromServerOrCache)
{
    server.localisation.set_texts("de_DE",
                                  {.plain = {{"rip", "Rasterung"}},
                                   .in_context = {{"top_format", "%s (%s), %d-mal ab Seite %d"}, {"top_font", "%s fehlt"}}});
    for (const std::size_t expected_requests : {3, 0}) {
        server.forget();
        EXPECT_EQ(report({{"font,rip {Fraktur}", "2,5"}}), "Fraktur fehlt (Rasterung), 2-mal ab Seite 5\n");
        EXPECT_EQ(requests().size(), expected_requests);
        session.cache();
    }
}

TEST_F(Exceptions, PutParametersInTheirPlaces)
{
    set_texts({{"top_format", "%s|%d|%s"}, {"top_M", "%s %d %% %s%n %s %s %s%"}, {"top_S", "source"}});
    EXPECT_EQ(report({{"M,S {1}-{2}{}{4}{5}", "3,7"}}), "1 %d %% 2%n  4 %s%|source|3\n");
    EXPECT_EQ(report({{"M,S{1}{2", "3,7"}}), "1 %d %% %n   %s%|source|3\n");
}

TEST_F(Exceptions, WaitForASilentServerOnlyTwice)
{
    INIT_setIdleTimeout(handle, 3, nullptr);
    server.bend("LOCL_getStringWithContext", {.silent = true});
    EXPECT_EQ(report({{"M,S", "3,7"}}), "msg(M) src(S) count(3) first_loc(7)\n");
    EXPECT_EQ(awaited_calls(server, "LOCL_getStringWithContext"), 2);
}

TEST_F(Exceptions, CutLongLines)
{
    set_texts({{"top_format", "%s%s"}, {"top_long", std::string(300, 'm')}, {"top_short", std::string(254, 'm')}});
    EXPECT_EQ(report({{"long,S", "1,1"}, {"short,source", "1,1"}}), std::string(255, 'm') + "\n" + std::string(254, 'm') + "s\n");
}

} // namespace
