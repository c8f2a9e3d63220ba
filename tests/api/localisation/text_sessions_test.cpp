// Localisation sessions: their settings, and how long their caches live.
#include "text_session.h"

namespace {

struct TextSessions : LocalisationTest {
    bool is_cached(TextSession &session)
    {
        server.forget();
        session.text("size");
        return requests().empty();
    }
};

TEST_F(TextSessions, KeepTheirSettings)
{
    TessarySessionHandle record{};
    EXPECT_EQ(LOCL_openSession(handle, 0, "tlh", "UTF8", &record, nullptr), TESSARY_RESULT_LOCL_INVALID_LOCALE);
    EXPECT_EQ(LOCL_openSession(handle, 0, "de_DE", "Morse", &record, nullptr), TESSARY_RESULT_LOCL_INVALID_ENCODING);
    ASSERT_EQ(LOCL_openSession(handle, 2, nullptr, "UTF8", &record, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(LOCL_setFormat(&record, "short", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.localisation.settings(record.session_id),
              (printserver::Localisation::Settings{2, "en_US", "UTF8", "short"}));
    EXPECT_EQ(LOCL_closeSession(&record, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(LOCL_closeSession(&record, nullptr), TESSARY_RESULT_LOCL_INVALID_HANDLE);
    EXPECT_EQ(left_behind(), "");
}

TEST_F(TextSessions, KeepTheirCacheOverANewLocaleAndEncoding)
{
    TextSession session(handle, "en_US");
    session.cache();
    EXPECT_EQ(LOCL_setDefaultLocale(session, "de_DE", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(LOCL_setDefaultEncoding(session, "ISO8859_1", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(session.text("size"), "Size");
    session.cache();
    EXPECT_EQ(session.text("size"), "Gr\xF6\xDF\x65");
}

TEST_F(TextSessions, AreNotNeededToAskWhatTheServerOffers)
{
    for (const auto &[ask, expected] : {std::pair(&LOCL_getLocales, Texts{"de_DE", "en_US"}),
                                        {LOCL_getServerLocales, {"de_DE", "en_US"}},
                                        {LOCL_getEncodings, {"ISO8859_1", "UTF8", "UTF8NOBOM"}}}) {
        char **names = nullptr;
        int32 count = 0;
        EXPECT_EQ(ask(handle, &names, &count, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(taken(names, count), expected);
    }
    server.localisation.set_defaults("ja_JP", "UTF8");
    for (const auto &[ask, expected] :
         {std::pair(&LOCL_getDefaultLocale, "ja_JP"), {LOCL_getDefaultEncoding, "UTF8"}, {LOCL_getDefaultEncodingEx, "UTF8"}}) {
        char *name = nullptr;
        EXPECT_EQ(ask(handle, &name, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(taken(name), expected);
    }
}

TEST_F(TextSessions, HaveTheServerConvertTexts)
{
    TextSession session(handle, "en_US");
    char *text = nullptr, **texts = nullptr;
    EXPECT_EQ(LOCL_decodeString(session, "ISO8859_1", "Men\xFC \xA9", "UTF8NOBOM", &text, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(text), "Menü ©");
    EXPECT_EQ(LOCL_decodeString(session, "UTF8NOBOM", "ü", "UTF8", &text, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(text), "\uFEFFü");
    TextArray given{"\uFEFFü", nullptr, "5 €"};
    int32 count = 3;
    EXPECT_EQ(LOCL_decodeStrings(session, "UTF8", given, "ISO8859_1", &texts, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(texts, count), (Texts{"\xFC", "NULL", "5 ?"}));
}

TEST_F(TextSessions, LoseAllTheirCachesAlsoToACloseThatIsRefused)
{
    TextSession session(handle, "en_US"), other(handle, "en_US");
    session.cache();
    other.cache();
    session.cache();
    server.bend("LOCL_closeSession", {.answer = Answer::result(TESSARY_RESULT_BUSY), .times = 3});
    TessarySessionHandle copy = other.record;
    EXPECT_EQ(LOCL_closeSession(&copy, nullptr), TESSARY_RESULT_BUSY);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(LOCL_closeSession(session, nullptr), TESSARY_RESULT_BUSY);
    EXPECT_FALSE(is_cached(session));
    EXPECT_TRUE(is_cached(other));
}

TEST_F(TextSessions, DoNotInheritTheCacheOfTheirRecord)
{
    TextSession session(handle, "en_US");
    session.cache();
    session.record.server_handle = nullptr;
    EXPECT_EQ(LOCL_closeSession(session, nullptr), TESSARY_RESULT_INVALID_HANDLE);
    ASSERT_EQ(LOCL_openSession(handle, 0, "de_DE", "UTF8", session, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(session.text("tray"), "Fach");
}

TEST_F(TextSessions, AreOpenThoughTheOpenWasCancelled)
{
    TessarySessionHandle record{};
    Ticket ticket;
    server.bend("LOCL_openSession", {.hold = true});
    ASSERT_EQ(LOCL_openSession(handle, 0, "de_DE", "UTF8", &record, ticket), TESSARY_RESULT_OK);
    ASSERT_TRUE(server.wait_for("LOCL_openSession"));
    NB_cancel(ticket);
    server.release("LOCL_openSession");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_EQ(LOCL_closeSession(&record, nullptr), TESSARY_RESULT_OK);
}

TEST_F(TextSessions, HaveCachesOnlyWhileAReferenceIsHeld)
{
    TextSession kept(handle, "en_US"), closed(handle, "en_US"), late(handle, "en_US");
    kept.cache();
    closed.cache();
    server.bend("LOCL_closeSession", {.answer = Answer::result(0)});
    TessarySessionHandle copy = kept.record;
    const auto close_copy = [&](int times) {
        while (times-- > 0) EXPECT_EQ(LOCL_closeSession(&copy, nullptr), TESSARY_RESULT_OK);
    };
    close_copy(20); // more than this program ever leaves open
    EXPECT_FALSE(is_cached(kept));
    EXPECT_EQ(LOCL_closeSession(closed, nullptr), TESSARY_RESULT_OK);
    late.cache();

    EXPECT_EQ(LOCL_init(nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(LOCL_init(handle), TESSARY_RESULT_OK);
    TextSession{handle, "de_DE"};
    EXPECT_TRUE(is_cached(kept));
    EXPECT_FALSE(is_cached(closed));
    EXPECT_FALSE(is_cached(late));
    close_copy(1);
    EXPECT_FALSE(is_cached(kept));
}

} // namespace
