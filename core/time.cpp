// Times as texts, in the client's own time zone and in English whatever the locale.
#include <charconv>
#include <cstdio>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "layers.h"
#include "zorpcore.h"

namespace {

// "Thu Jan  1 01:00:00 1970", or nothing when the time has no such form.
std::optional<std::string> date(int64 seconds)
{
    const std::time_t time = seconds;
    std::tm local{};
    // tm_year counts from 1900, so the limits admit the years 0 to 9999, which fit the four digits
    // of the format.
    if (!localtime_r(&time, &local) || local.tm_year < -1900 || local.tm_year > 9999 - 1900) return std::nullopt;
    char text[80];
    // Each name takes three letters, so weekday 4 starts at offset 12, "Thu", and %.3s stops
    // there.
    std::snprintf(text, sizeof text, "%.3s %.3s %2d %02d:%02d:%02d %04d", &"SunMonTueWedThuFriSat"[3 * local.tm_wday],
                  &"JanFebMarAprMayJunJulAugSepOctNovDec"[3 * local.tm_mon], local.tm_mday, local.tm_hour, local.tm_min,
                  local.tm_sec, local.tm_year + 1900);
    return text;
}

} // namespace

void trpc_blocking_tessary_intTimeToString(int64 t, char **strOut)
{
    if (!strOut) return;
    const auto text = date(t);
    *strOut = text ? tessary_core_strdup(text->c_str()) : nullptr;
}

// Reads "seconds:microseconds_anything", all but the seconds optional.
void trpc_blocking_tessary_stringTimeToString(const char *strIn, boolean keep_usec, char **strOut)
{
    if (!strOut) return;
    *strOut = nullptr;
    if (!strIn) return;
    std::string_view given(strIn);
    given = given.substr(0, given.find('_'));

    constexpr std::string_view digits = "0123456789";
    const std::string_view number = given.substr(0, given.find_first_not_of(digits));
    int64 seconds = 0;
    // A text that doesn't start with a digit leaves number empty and fails here, as does a number
    // too large for int64; *strOut then stays NULL.
    if (std::from_chars(number.begin(), number.end(), seconds).ec != std::errc{}) return;
    auto text = date(seconds);
    if (!text) return;

    if (const auto colon = given.find(':'); keep_usec && colon != given.npos) {
        // When the digits run to the end, the search gives npos and substr cuts the oversized
        // length to what is left.
        std::string fraction(given.substr(colon + 1, given.find_first_not_of(digits, colon + 1) - colon - 1));
        if (!fraction.empty()) {
            // The digits count microseconds, so "0:42" becomes .000042 and not .42. It goes before
            // the last blank, ahead of the year, with at most 15 digits.
            if (fraction.size() < 6) fraction.insert(0, 6 - fraction.size(), '0');
            text->insert(text->rfind(' '), '.' + fraction.substr(0, 15));
        }
    }
    *strOut = tessary_core_strdup(text->c_str());
}
