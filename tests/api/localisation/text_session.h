// A server with texts in two languages, and lookups whose answers can be compared.
#pragma once

#include <zorp10/locl.h>

#include "server_test.h"

using MaybeText = std::optional<std::string>;
using TextList = std::vector<MaybeText>;
using printserver::to_values;

struct TextSession {
    TextSession(TessaryServerHandle *handle, const char *locale, const char *encoding = "UTF8")
    {
        EXPECT_EQ(LOCL_openSession(handle, 0, locale, encoding, &record, nullptr), TESSARY_RESULT_OK);
    }
    ~TextSession() { LOCL_closeSession(&record, nullptr); }
    TextSession(const TextSession &) = delete;
    operator TessarySessionHandle *() { return &record; }

    void cache() { EXPECT_EQ(LOCL_cacheStrings(&record, nullptr), TESSARY_RESULT_OK); }

    std::string text(const char *key)
    {
        char *value = nullptr;
        result = LOCL_getString(&record, key, &value, nullptr);
        return taken(value);
    }
    std::string text(const char *context, const char *key)
    {
        char *value = nullptr;
        result = LOCL_getStringWithContext(&record, context, key, &value, nullptr);
        return taken(value);
    }
    Texts texts(TextArray keys)
    {
        char **values = nullptr;
        int32 count = keys.count();
        result = LOCL_getStrings(&record, keys, &values, &count, nullptr);
        return taken(values, count);
    }
    Texts texts(TextArray contexts, TextArray keys)
    {
        char **values = nullptr;
        int32 count = keys.count();
        result = LOCL_getStringsWithContext(&record, contexts, keys, &values, &count, nullptr);
        return taken(values, count);
    }

    TessarySessionHandle record{};
    std::atomic<TessaryResult> result{}; // of the last lookup
};

class LocalisationTest : public ServerTest {
protected:
    explicit LocalisationTest(const ConnectionOptions &options = {}) : ServerTest(options) { server.localisation.add_samples(); }

    Texts requests() { return new_calls(server); }

    void send_tree(const TextList &keys, const TextList &values, TessaryResult result = TESSARY_RESULT_OK)
    {
        server.bend("LOCL_getTree", {.answer = Answer::with(to_values(result, static_cast<int32>(keys.size()), values, keys))});
    }
};
