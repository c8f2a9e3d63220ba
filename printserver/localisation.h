// The server's texts in several languages, and its conversions between encodings.
#pragma once

#include <map>

#include "service.h"

namespace printserver {

// It knows the locales "en_US" and "de_DE", at first without texts, and the encodings "ISO8859_1", "UTF8" and "UTF8NOBOM". Only a
// conversion to "UTF8" writes a byte order mark; the texts of a session never have one.
class Localisation : public Service {
public:
    // In UTF-8. A session gets them in its own encoding.
    struct Texts {
        std::map<std::string, std::string> plain{};
        std::map<std::string, std::string> in_context{}; // by "context_key"
    };
    struct Settings {
        std::int32_t device = 0;
        std::string locale = "en_US";
        std::string encoding = "ISO8859_1";
        std::string format{};

        bool operator==(const Settings &) const = default;
    };

    // The entry of the tree that stands between the texts with a context and those without.
    static constexpr char separator_key[] = "here end the texts that belong to a context";
    static constexpr char separator_value[] = "from here on, it's just the key";

    explicit Localisation(PrintServer &server);
    void add_samples() override;

    void set_texts(const std::string &locale, Texts texts); // a new locale is known from then on
    void set_defaults(const std::string &locale, const std::string &encoding);
    Settings settings(std::int32_t session) const; // of an open one

private:
    void teach_sessions();
    void teach_texts();
    void teach_conversions();

    Settings &settings_of(const Request &call);
    std::string known_locale(const std::string &locale) const;
    std::optional<std::string> look_up(const Settings &session, const Value &context, const Value &key) const;
    Reply tree(const Request &call);

    std::map<std::string, Texts> locales_{{"de_DE", {}}, {"en_US", {}}};
    Settings defaults_;
};

} // namespace printserver
