// The server's date, time and locales.
#include <zorp10/server.h>

#include "server_test.h"
#include "taken.h"

using printserver::Answer;
using printserver::Value;
using testing::ElementsAre;

namespace {

using Numbers = std::array<int32, 3>;

using Clock = ServerTest;

TEST_F(Clock, DateAndTimeAreReadBackThroughEveryVariant)
{
    // The day exists in leap years alone, so the two-digit 24 has to be taken as 2024 for this to
    // pass.
    ASSERT_EQ(SERVER_setSystemDate(handle, 2, 29, 24, nullptr), TESSARY_RESULT_OK);
    ASSERT_EQ(SERVER_setSystemTime(handle, 13, 45, nullptr), TESSARY_RESULT_OK);
    // 2023 has no February 29. The reads below still give the date set before, so a refused call
    // must leave the clock as it was.
    EXPECT_EQ(SERVER_setSystemDate_4DY(handle, 2, 29, 2023, nullptr), TESSARY_RESULT_BAD_PARAM);

    // One array serves the reads in turn, and a slot that a call doesn't write keeps its last
    // value. That is why 24, the year, still stands third after the two numbers of the time are
    // read.
    Numbers got{};
    EXPECT_EQ(SERVER_getSystemDate(handle, &got[0], &got[1], &got[2], nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got, (Numbers{2, 29, 24}));
    EXPECT_EQ(SERVER_getSystemTime(handle, &got[0], &got[1], nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got, (Numbers{13, 45, 24}));
    EXPECT_EQ(SERVER_getSystemTimeEx(handle, &got[0], &got[1], &got[2], nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got, (Numbers{13, 45, 0}));
    // With null for the year the third slot keeps the 0 seconds of the read before.
    EXPECT_EQ(SERVER_getSystemDate_4DY(handle, &got[0], &got[1], nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(got, (Numbers{2, 29, 0}));
    uint32 seconds = 0;
    EXPECT_EQ(SERVER_getTimeOfDay(handle, &seconds, nullptr, nullptr), TESSARY_RESULT_OK);
    // This is 2024-02-29 13:45:00 in UTC, counted in seconds since 1970.
    EXPECT_EQ(seconds, 1709214300U);
    // The time must come from the call made for it, not from the server's information, which is
    // the other way to get it.
    EXPECT_TRUE(server.log("SERVER_getInfo").empty());
}

TEST_F(Clock, FourDigitsNameAHundredYears)
{
    // These are the nearest years outside the range at either end.
    for (const int32 year : {1969, 2070})
        EXPECT_EQ(SERVER_setSystemDate_4DY(handle, 1, 2, year, nullptr), TESSARY_RESULT_BAD_PARAM);
    // The empty log shows that the years were refused before any call went out.
    EXPECT_TRUE(server.log().empty());
    // Both ends of the range and both sides of the century's turn. From 1970 to 2069 each pair of
    // last digits occurs once, so two digits are enough to bring the year back.
    for (const int32 year : {1970, 1999, 2000, 2069}) {
        Numbers got{};
        EXPECT_EQ(SERVER_setSystemDate_4DY(handle, 12, 31, year, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(SERVER_getSystemDate_4DY(handle, &got[0], &got[1], &got[2], nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(got, (Numbers{12, 31, year}));
    }
}

TEST_F(Clock, AnyYearThatFitsIsWidenedAndNoOtherIsWritten)
{
    // The result leads and the year follows it; the last two values stay the same in each case.
    const auto with_year = [](int32 year, int32 result = 0) {
        return Answer::with({Value::of(result), Value::of(year), Value::of(2), Value::of(1)});
    };
    // A year that still holds this after the call wasn't written.
    constexpr int32 unwritten = 7;
    // 105 gains 1900, while a negative year gains 2000. INT32_MAX - 1900 just reaches INT32_MAX;
    // one more would overflow and is a protocol error. The year 24 isn't handed out beside a busy
    // result, and a 0 without a year is no success.
    const std::tuple<Answer, TessaryResult, int32> cases[] = {
        {with_year(105), TESSARY_RESULT_OK, 2005},
        {with_year(INT32_MIN), TESSARY_RESULT_OK, INT32_MIN + 2000},
        {with_year(INT32_MAX - 1900), TESSARY_RESULT_OK, INT32_MAX},
        {with_year(INT32_MAX - 1899), TESSARY_RESULT_PROTOCOL_ERROR, unwritten},
        {with_year(24, TESSARY_RESULT_BUSY), TESSARY_RESULT_BUSY, unwritten},
        {Answer::result(0), TESSARY_RESULT_PROTOCOL_ERROR, unwritten},
        {Answer::only(0), TESSARY_RESULT_PROTOCOL_ERROR, unwritten}};
    for (const auto &[answer, result, expected] : cases) {
        server.bend("SERVER_getSystemDate", {.answer = answer});
        int32 year = unwritten;
        // The null month and day must not keep the year from being written.
        EXPECT_EQ(SERVER_getSystemDate_4DY(handle, nullptr, nullptr, &year, nullptr), result);
        EXPECT_EQ(year, expected);
    }
}

TEST_F(Clock, OnlyAServerThatLacksTheCallGivesItsTimeWithItsInformation)
{
    using Time = std::tuple<TessaryResult, uint32, uint32>;
    // Both numbers start at 9, so a pair of nines means that the failed call wrote neither.
    const auto time_of_day = [this] {
        uint32 seconds = 9;
        uint32 microseconds = 9;
        const TessaryResult result = SERVER_getTimeOfDay(handle, &seconds, &microseconds, nullptr);
        return Time(result, seconds, microseconds);
    };
    // This time needs more than 32 bits. Its low 32 bits are 5, which is what the caller gets
    // further down.
    server.control.set({.epoch_time = (1LL << 32) + 5});
    // Here the server has the call and answers it with this very result, so the result is handed
    // on and nothing else is tried.
    server.bend("SERVER_getTimeOfDay", {.answer = Answer::result(TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE)});
    EXPECT_EQ(time_of_day(), Time(TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE, 9, 9));

    // Now the call itself is lacking, and the time comes from the server's information, with 0 for
    // the microseconds.
    server.bend("SERVER_getTimeOfDay", {.not_offered = true});
    EXPECT_EQ(time_of_day(), Time(TESSARY_RESULT_OK, 5, 0));
    EXPECT_EQ(SERVER_getTimeOfDay(handle, nullptr, nullptr, nullptr), TESSARY_RESULT_OK);
    // The time of day is still not offered, so a failure to get the information becomes the result
    // of the whole call.
    server.bend("SERVER_getInfo", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    EXPECT_EQ(time_of_day(), Time(TESSARY_RESULT_BUSY, 9, 9));
    server.bend("SERVER_getInfo", {.answer = Answer::result(0)});
    EXPECT_EQ(time_of_day(), Time(TESSARY_RESULT_PROTOCOL_ERROR, 9, 9));
}

TEST_F(Clock, LocalesAreReadBackThroughEveryVariant)
{
    char *own = nullptr;
    char *os = nullptr;
    const auto both = [&] {
        EXPECT_EQ(SERVER_getSystemLocale2(handle, &own, &os, nullptr), TESSARY_RESULT_OK);
        return taken(own) + " " + taken(os);
    };
    EXPECT_EQ(SERVER_setSystemLocale2(handle, "de", "de_DE", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(both(), "de de_DE");
    // A null locale leaves the server's own at "de", and only the other one changes.
    EXPECT_EQ(SERVER_setSystemLocale3(handle, nullptr, "ja_JP", 0, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(both(), "de ja_JP");
    EXPECT_EQ(SERVER_setSystemLocale(handle, "ja", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(SERVER_getSystemLocale(handle, &own, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(own), "ja");

    // The last two units share a type, so the compiler wouldn't notice if they were swapped.
    // Giving them different values makes a swap show.
    EXPECT_EQ(SERVER_setSystemLocale4(handle, "en", "en_US", TESSARY_DATE_FORMAT_INVALID, TESSARY_NUMBER_FORMAT_INVALID,
                                      TESSARY_MEASUREMENT_UNIT_METRIC, TESSARY_MEASUREMENT_UNIT_US, 0, nullptr),
              TESSARY_RESULT_OK);
    TessaryDateFormat date{};
    TessaryNumberFormat number{};
    TessaryMeasurementUnit unit{};
    TessaryMeasurementUnit paper{};
    EXPECT_EQ(SERVER_getSystemLocale4(handle, &own, &os, &date, &number, &unit, &paper, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(own) + " " + taken(os), "en en_US");
    EXPECT_THAT((std::vector<int32>{date, number, unit, paper}), ElementsAre(3, 2, 0, 1));

    char **choices = nullptr;
    int32 count = 0;
    EXPECT_EQ(SERVER_getOSLocales(handle, &choices, &count, nullptr), TESSARY_RESULT_OK);
    // The strings are copied into the vector here, before the list is freed.
    EXPECT_EQ(std::vector<std::string>(choices, choices + count), server.clock.os_locales);
    freeStringList(choices, count);
}

TEST(Locale, ACallThatMayRestartTheServerIsNotRepeated)
{
    // One call passes 0 and the other 1 as its last number, and neither may be repeated.
    const std::function<TessaryResult(TessaryServerHandle *)> calls[] = {
        [](auto *handle) { return SERVER_setSystemLocale3(handle, "de", "de_DE", 0, nullptr); },
        [](auto *handle) { return SERVER_setSystemLocale4(handle, "de", "de_DE", {}, {}, {}, {}, 1, nullptr); }};
    for (const auto &call : calls)
        sweep({Fault::cut_after_work}, {.automatic = true}, [&](Round &round) {
            // The connection is cut once the server has done the work. Even with automatic set,
            // the caller has to see the failure, as a second try could do the work twice.
            const TessaryResult result = round.disturb([&] { return call(round.handle); });
            EXPECT_EQ(result, round.failed.empty() ? TESSARY_RESULT_OK : TESSARY_RESULT_CONNECTION_FAILED);
        });
}

} // namespace
