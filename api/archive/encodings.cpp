/*
 * Finds out whether a server sends its texts in UTF-8, and converts an archive's title or path
 * when it doesn't. The answer of ask_for_utf8 goes into title_in_utf8, which weighs it together
 * with the conversion's own result. Conversions run in a session that open_texts opens for one
 * locale and encoding. Throughout, a refusal only means going on without the converted text, while
 * an unknown result is passed on as a failure.
 */
#include "api/archive/encodings.h"

#include "api/shared/features.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "services/call.h"

namespace zorp10::archive {
namespace {

// The localisation service has a result of its own for a session that the server has lost.
TessaryResult as_elsewhere(TessaryResult result)
{
    return result == TESSARY_RESULT_LOCL_INVALID_HANDLE ? TESSARY_RESULT_INVALID_HANDLE : result;
}

Session open_texts(TessaryServerHandle *server, const char *locale, const char *encoding)
{
    // Only the pointers are captured, so both strings must live until the session has been opened.
    return {[=](TessarySessionHandle *handle) { return LOCL_openSession(server, 0, locale, encoding, handle, nullptr); },
            [](TessarySessionHandle *texts, TessaryNBTicket *) { return as_elsewhere(LOCL_closeSession(texts, nullptr)); }};
}

TessaryResult decode(Session &texts, const char *from, const char *text, const char *to, Text &decoded)
{
    return as_elsewhere(ask(LOCL_decodeString, texts, from, text, to, decoded.out()));
}

// Such a title is the same in every encoding.
bool is_ascii(std::string_view title)
{
    return std::ranges::all_of(title, [](unsigned char c) { return c < 0x80; });
}

TessaryResult convert(TessaryServerHandle *server, const char *title, bool is_utf8_already, Text &converted)
{
    // Both are declared before the session, so they outlive it and the pointers it was given.
    Text default_encoding;
    Text locale;
    const TessaryResult has_encoding = ask(LOCL_getDefaultEncoding, server, default_encoding.out());
    const TessaryResult has_locale = ask(LOCL_getDefaultLocale, server, locale.out());
    // A known refusal to name the encoding ends here with the locale's good result, and converted
    // stays empty.
    if (failed(has_locale) || !locale || !default_encoding) return is_unknown(has_encoding) ? has_encoding : has_locale;

    // Only Japanese and Chinese servers keep titles in their default encoding.
    const std::string_view language = std::string_view(locale.get()).substr(0, 2);
    // "ja_JP" gives "ja" and so the default encoding; "en_US" gives ISO8859_1.
    const char *const encoding = language == "ja" || language == "zh" ? default_encoding.get() : "ISO8859_1";
    Session texts = open_texts(server, locale.get(), encoding);
    if (failed(texts.result()) || is_utf8_already) return texts.result();
    return decode(texts, encoding, title, "UTF8NOBOM", converted);
}

} // namespace

Utf8Texts ask_for_utf8(TessaryServerHandle *server)
{
    tshx *const record = tessary_get_tshx(server);
    if (!record || !read(record->utf8_connection)) return {};
    // Must be in place before the features are asked for, or a list that wasn't sent would look
    // like an empty one.
    const WholeAnswers whole;
    const Features features(server);
    const auto versions = features.values_of("UTF8_VERSION");
    // Only the first character counts: "2" and "3.1" pass, "1.4" doesn't.
    return {failure_if_unknown(features.result()), !versions.empty() && versions.front() && *versions.front() >= '2'};
}

TessaryResult title_in_utf8(TessaryServerHandle *server, const char *title, const Utf8Texts &utf8, Text &converted)
{
    const TessaryResult result = convert(server, title, utf8.are_sent, converted);
    // Keeps the promise that a title which couldn't be converted is NULL, even if the decoding
    // left something behind.
    if (failed(result)) converted.reset();
    const bool needs_none = utf8.are_sent || !title || is_ascii(title);
    // An ASCII title succeeds even if the service can't be reached, as no conversion could have
    // changed it.
    return needs_none ? TESSARY_RESULT_OK : first_failure(utf8.result, failure_if_unknown(result));
}

TessaryResult record_utf8_path(TessarySessionHandle *session, const char *job_id, const std::string &path)
{
    Session texts = open_texts(session->server_handle, "en_US", "UTF8");
    if (failed(texts.result())) return texts.result();
    Text value;
    const TessaryResult converted = decode(texts, "UTF8", path.c_str(), "UTF8", value);
    if (is_unknown(converted)) return converted;
    // Closed by hand rather than at the end of the scope, so that a failure to close is seen
    // before the attribute is set.
    if (const TessaryResult closed = texts.close(); failed(closed)) return closed;
    return JOBM_setJobAttribute(session, job_id, "UTF8 archive path", value ? value.get() : path.c_str(), nullptr);
}

} // namespace zorp10::archive
