/*
 * Answers the calls for date, time, locales and time zone. Time, server locale and current zone
 * live in the information of ServerControl, where inform() changes one field at a time; the rest
 * is held here. Date and time are both computed from the one number epoch_time, so setting either
 * has to put the other half back in.
 */
#include "clock.h"

namespace printserver {

using namespace std::chrono;
using Information = ServerControl::Information;

namespace {

int number_within(const Request &call, std::string_view parameter, int least, int most)
{
    const std::int64_t number = call.number(parameter);
    // Compared as 64 bits before narrowing, so a huge number can't wrap into the range. A month of
    // 13 is refused.
    return number >= least && number <= most ? static_cast<int>(number) : throw Refused{TESSARY_RESULT_BAD_PARAM};
}

} // namespace

Clock::Clock(PrintServer &server, ServerControl &control) : Service(server), control_(control)
{
    teach_time();
    teach_locales();
    teach_zones();
}

void Clock::add_samples()
{
    // Offsets count westwards: 480 is eight hours behind UTC, -330 is five and a half hours ahead.
    set_zones({{"Pacific Time", 480, true},
               {"Eastern Time", 300, true},
               {"UTC"},
               {"Amsterdam, Berlin, Rome", -60, true},
               {"India", -330},
               {"Tokyo", -540}});
}

// Field is deduced from the member pointer alone, and the value is converted to it. The
// information is copied, changed in one field and set as a whole, so the other fields keep what
// they had.
template <class Field>
void Clock::inform(Field Information::*field, std::type_identity_t<Field> value)
{
    Information information = control_.information();
    information.*field = std::move(value);
    control_.set(std::move(information));
}

void Clock::teach_time()
{
    teach("SERVER_getSystemDate", [this](const Request &) {
        const year_month_day date(today());
        // Only two digits of the year are given: 1999 becomes 99, 2024 becomes 24. set_date()
        // turns them back.
        return reply(unsigned{date.month()}, unsigned{date.day()}, int{date.year()} % 100);
    });
    teach("SERVER_getSystemTime", [this](const Request &) { return reply(time().hours().count(), time().minutes().count()); });
    teach("SERVER_getSystemTimeEx",
          [this](const Request &) { return reply(time().hours().count(), time().minutes().count(), time().seconds().count()); });
    teach("SERVER_getTimeOfDay", [this](const Request &) { return reply(control_.information().epoch_time, 0); });
    teach("SERVER_setSystemDate", &Clock::set_date);
    teach("SERVER_setSystemTime", &Clock::set_time);
}

// floor rounds down before 1970 too: -1 second belongs to 31 December 1969, where a plain
// conversion would give 1 January 1970.
sys_days Clock::today() const { return floor<days>(sys_seconds(seconds(control_.information().epoch_time))); }

hh_mm_ss<seconds> Clock::time() const
{
    // What is left after whole days: 90061 seconds are one day and 3661 seconds, so 01:01:01.
    return hh_mm_ss(seconds(control_.information().epoch_time) - today().time_since_epoch());
}

void Clock::set_clock(sys_seconds now) { inform(&Information::epoch_time, now.time_since_epoch().count()); }

void Clock::set_date(const Request &call)
{
    const int two_digits = number_within(call, "year", 0, 99);
    // Years below 70 belong to this century: 69 is 2069, 70 is 1970.
    const year_month_day date = year(two_digits + (two_digits < 70 ? 2000 : 1900)) / number_within(call, "month", 1, 12) /
                                number_within(call, "day", 1, 31);
    // The ranges alone let 31 February through; ok() knows the length of each month and leap
    // years.
    if (!date.ok()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    // The time of day is read from the old clock and carried over to the new date.
    set_clock(sys_days(date) + time().to_duration());
}

void Clock::set_time(const Request &call)
{
    // The call has no seconds, so they become 0: setting 10:30 gives 10:30:00.
    set_clock(today() + hours(number_within(call, "hour", 0, 23)) + minutes(number_within(call, "minute", 0, 59)));
}

void Clock::teach_locales()
{
    teach("SERVER_getSystemLocale", [this](const Request &) { return reply(control_.information().locale); });
    teach("SERVER_getSystemLocale2", [this](const Request &) { return reply(control_.information().locale, os_locale_); });
    teach("SERVER_getSystemLocale4", [this](const Request &) {
        return reply(control_.information().locale, os_locale_, date_format_, number_format_, measurement_unit_, paper_size_);
    });
    teach({"SERVER_setSystemLocale", "SERVER_setSystemLocale2", "SERVER_setSystemLocale3", "SERVER_setSystemLocale4"},
          &Clock::set_locales);
    // The list is constant, so its reply is made once, here.
    answer("SERVER_getOSLocales", reply(os_locales));
}

// What a variant doesn't carry, or gives as NULL, stays as it is.
void Clock::set_locales(const Request &call)
{
    // The variants name their parameters differently: where there is an os_locale, the server's
    // own is called quarn_locale, otherwise server_locale.
    const bool both = call.takes("os_locale");
    if (const auto own = call.optional_text(both ? "quarn_locale" : "server_locale")) inform(&Information::locale, *own);
    if (both) os_locale_ = call.optional_text("os_locale").value_or(os_locale_);
    // Variants without a date format end here and leave all four formats alone. Those with one set
    // all four.
    if (!call.takes("date_format")) return;
    date_format_ = call.number("date_format");
    number_format_ = call.number("number_format");
    measurement_unit_ = call.number("measurement_unit");
    paper_size_ = call.number("default_paper_size");
}

void Clock::teach_zones()
{
    teach("SERVER_getSystemTimezoneList", [this](const Request &) {
        // Three parallel columns from the same list: the same position in each describes the same
        // zone.
        return reply(column(zones_, &Zone::name), column(zones_, &Zone::has_dst), column(zones_, &Zone::offset));
    });
    teach("SERVER_getSystemTimezone", [this](const Request &) { return reply(control_.information().timezone, dst_); });
    teach("SERVER_setSystemTimezone", &Clock::set_zone);
}

void Clock::set_zones(std::vector<Zone> zones)
{
    const auto held = lock();
    zones_ = std::move(zones);
}

void Clock::set_zone(const Request &call)
{
    const auto name = call.optional_text("tag");
    // A missing name is refused first, as it would otherwise equal a listed zone that has no name.
    // An unknown zone is refused before anything changes.
    if (!name || std::ranges::count(zones_, name, &Zone::name) == 0) throw Refused{TESSARY_RESULT_KEY_NOT_FOUND};
    inform(&Information::timezone, *name);
    dst_ = call.number("dst");
}

} // namespace printserver
