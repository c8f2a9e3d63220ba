#include "api/archive/encodings.h"

#include "api/shared/features.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "services/call.h"

namespace zorp10::archive {
namespace {

Session open_texts(TessaryServerHandle *server, const char *locale, const char *encoding)
{
    return {[=](TessarySessionHandle *handle) { return LOCL_openSession(server, 0, locale, encoding, handle, nullptr); },
            LOCL_closeSession};
}

} // namespace

bool speaks_utf8(TessaryServerHandle *server)
{
    tshx *const record = tessary_get_tshx(server);
    if (!record || !read(record->utf8_connection)) return false;
    const Features features(server);
    const auto versions = features.values_of("UTF8_VERSION");
    return !versions.empty() && versions.front() && *versions.front() >= '2';
}

Text title_in_utf8(TessaryServerHandle *server, const char *title, bool is_utf8_already)
{
    Text default_encoding;
    Text locale;
    LOCL_getDefaultEncoding(server, default_encoding.out(), nullptr);
    if (failed(LOCL_getDefaultLocale(server, locale.out(), nullptr)) || !locale || !default_encoding) return nullptr;

    // Only Japanese and Chinese servers keep titles in their default encoding.
    const std::string_view language = std::string_view(locale.get()).substr(0, 2);
    const char *const encoding = language == "ja" || language == "zh" ? default_encoding.get() : "ISO8859_1";
    Session texts = open_texts(server, locale.get(), encoding);
    if (failed(texts.result())) return nullptr;
    if (is_utf8_already) return copy_of(title);
    Text converted;
    if (failed(LOCL_decodeString(texts, encoding, title, "UTF8NOBOM", converted.out(), nullptr))) return nullptr;
    return converted;
}

TessaryResult record_utf8_path(TessarySessionHandle *session, const char *job_id, const std::string &path)
{
    Session texts = open_texts(session->server_handle, "en_US", "UTF8");
    if (failed(texts.result())) return texts.result();
    Text value;
    LOCL_decodeString(texts, "UTF8", path.c_str(), "UTF8", value.out(), nullptr);
    if (const TessaryResult closed = texts.close(); failed(closed)) return closed;
    return JOBM_setJobAttribute(session, job_id, "UTF8 archive path", value ? value.get() : path.c_str(), nullptr);
}

} // namespace zorp10::archive
