#include "localisation.h"

#include <array>

#include "sessions.h"

namespace printserver {
namespace {

const std::string latin1 = "ISO8859_1", marked_utf8 = "UTF8", bare_utf8 = "UTF8NOBOM";
const std::array encodings{latin1, marked_utf8, bare_utf8};
const std::string byte_order_mark = "\xEF\xBB\xBF";

std::string known_encoding(const std::string &encoding)
{
    return std::ranges::count(encodings, encoding) ? encoding : throw Refused{TESSARY_RESULT_LOCL_INVALID_ENCODING};
}

std::string to_utf8(const std::string &text, const std::string &encoding)
{
    if (encoding != latin1) return text.substr(text.starts_with(byte_order_mark) ? byte_order_mark.size() : 0);
    std::string utf8;
    for (const unsigned char byte : text) {
        if (byte >= 0x80) utf8 += static_cast<char>(0xC0 | byte >> 6);
        utf8 += static_cast<char>(byte >= 0x80 ? byte & 0xBF : byte);
    }
    return utf8;
}

// A character that the encoding lacks becomes a question mark.
std::string from_utf8(const std::string &utf8, const std::string &encoding)
{
    if (encoding != latin1) return utf8;
    std::string text;
    for (std::size_t i = 0; i < utf8.size(); ++i) {
        const auto byte = static_cast<unsigned char>(utf8[i]);
        if (byte < 0x80)
            text += utf8[i];
        else if (byte == 0xC2 || byte == 0xC3)
            text += static_cast<char>(byte << 6 | (utf8[i + 1] & 0x3F));
        else if (byte >= 0xC0)
            text += '?';
    }
    return text;
}

// What the call does to each of its texts.
auto conversion_of(const Request &call)
{
    return [from = known_encoding(call.text("input_encoding")),
            to = known_encoding(call.text("output_encoding"))](const Value &given) {
        std::optional<std::string> text = text_of(given);
        if (text) text = (to == marked_utf8 ? byte_order_mark : "") + from_utf8(to_utf8(*text, from), to);
        return text;
    };
}

} // namespace

Localisation::Localisation(PrintServer &server) : Service(server, TESSARY_RESULT_LOCL_INVALID_HANDLE)
{
    teach_sessions();
    teach_texts();
    teach_conversions();
    teach({"LOCL_getLocales", "LOCL_getServerLocales"}, [this](const Request &) { return reply(locales_ | std::views::keys); });
    teach("LOCL_getDefaultLocale", [this](const Request &) { return reply(defaults_.locale); });
    answer("LOCL_getEncodings", reply(encodings));
    teach({"LOCL_getDefaultEncoding", "LOCL_getDefaultEncodingEx"},
          [this](const Request &) { return reply(defaults_.encoding); });
}

void Localisation::teach_sessions()
{
    teach("LOCL_openSession", [this](const Request &call) {
        const Settings settings{.device = static_cast<std::int32_t>(call.number("device_index")),
                                .locale = known_locale(call.optional_text("locale").value_or(defaults_.locale)),
                                .encoding = known_encoding(call.optional_text("encoding").value_or(defaults_.encoding))};
        return reply(server.sessions().open(call, settings));
    });
    teach("LOCL_closeSession", [this](const Request &call) {
        settings_of(call);
        server.sessions().close(call.session());
    });
    teach("LOCL_setDefaultLocale", [this](const Request &call) { settings_of(call).locale = known_locale(call.text("locale")); });
    teach("LOCL_setDefaultEncoding",
          [this](const Request &call) { settings_of(call).encoding = known_encoding(call.text("encoding")); });
    teach("LOCL_setFormat", [this](const Request &call) { settings_of(call).format = call.text("format"); });
}

void Localisation::teach_texts()
{
    teach({"LOCL_getString", "LOCL_getStringWithContext"}, [this](const Request &call) {
        const auto text = look_up(settings_of(call), call.takes("context") ? call["context"] : Value::none(), call["key"]);
        return text ? reply(text) : throw Refused{TESSARY_RESULT_LOCL_UNKNOWN_KEY};
    });
    teach({"LOCL_getStrings", "LOCL_getStringsWithContext"}, [this](const Request &call) {
        const Settings &session = settings_of(call);
        const std::vector<Value> &keys = call["keys"].items;
        std::vector<Value> contexts = call.takes("contexts") ? call["contexts"].items : std::vector<Value>();
        contexts.resize(keys.size(), Value::none());
        std::vector<std::optional<std::string>> texts;
        for (std::size_t i = 0; i < keys.size(); ++i) texts.push_back(look_up(session, contexts[i], keys[i]));
        return reply(texts);
    });
    teach("LOCL_getTree", &Localisation::tree);
}

void Localisation::teach_conversions()
{
    teach("LOCL_decodeString", [this](const Request &call) {
        settings_of(call);
        return reply(conversion_of(call)(call["input_string"]));
    });
    teach("LOCL_decodeStrings", [this](const Request &call) {
        settings_of(call);
        return reply(column(call["input_strings"].items, conversion_of(call)));
    });
}

// Refuses another service's session.
Localisation::Settings &Localisation::settings_of(const Request &call)
{
    return server.sessions().state<Settings>(call.session(), TESSARY_RESULT_LOCL_INVALID_HANDLE);
}

std::string Localisation::known_locale(const std::string &locale) const
{
    return locales_.contains(locale) ? locale : throw Refused{TESSARY_RESULT_LOCL_INVALID_LOCALE};
}

std::optional<std::string> Localisation::look_up(const Settings &session, const Value &context, const Value &key) const
{
    if (!text_of(key)) return std::nullopt;
    const Texts &texts = locales_.at(session.locale);
    if (const auto found = texts.in_context.find(context.text + "_" + key.text);
        text_of(context) && found != texts.in_context.end())
        return from_utf8(found->second, session.encoding);
    if (const auto found = texts.plain.find(key.text); found != texts.plain.end())
        return from_utf8(found->second, session.encoding);
    return std::nullopt;
}

Reply Localisation::tree(const Request &call)
{
    const Settings &session = settings_of(call);
    const Texts &texts = locales_.at(session.locale);
    std::vector<std::string> keys, values;
    const auto add = [&](std::string_view key, std::string_view value) {
        keys.emplace_back(key);
        values.push_back(from_utf8(std::string(value), session.encoding));
    };
    for (const auto &[key, value] : texts.in_context) add(key, value);
    add(separator_key, separator_value);
    for (const auto &[key, value] : texts.plain) add(key, value);
    return reply(keys, values);
}

void Localisation::add_samples()
{
    set_texts("en_US", {.plain = {{"size", "Size"}, {"tray", "Tray"}}, .in_context = {{"media_size", "Paper size"}}});
    set_texts("de_DE", {.plain = {{"size", "Größe"}, {"tray", "Fach"}}, .in_context = {{"media_size", "Papierformat"}}});
}

void Localisation::set_texts(const std::string &locale, Texts texts)
{
    const auto held = lock();
    locales_[locale] = std::move(texts);
}

void Localisation::set_defaults(const std::string &locale, const std::string &encoding)
{
    const auto held = lock();
    locales_.try_emplace(locale);
    defaults_ = {.locale = locale, .encoding = encoding};
}

Localisation::Settings Localisation::settings(std::int32_t session) const
{
    const auto held = lock();
    return server.sessions().state<Settings>(session);
}

} // namespace printserver
