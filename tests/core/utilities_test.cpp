// The library's small utilities, as applications call them.
#include <gmock/gmock.h>

#include <cstdlib>
#include <ctime>
#include <memory>
#include <string>

#include "layers.h"

using testing::ElementsAre;
using testing::ExitedWithCode;

namespace {

// One deleter serves both owners below, as the pointer's type picks the overload. A unique_ptr
// doesn't call it for null, so an empty Text or List releases nothing.
struct Free {
    void operator()(char *text) const { tessary_free(text); }
    void operator()(TessaryAttributes *list) const { freeTessaryAttributes(list); }
};
using Text = std::unique_ptr<char, Free>;
using List = std::unique_ptr<TessaryAttributes, Free>;

// The list comes from the library's own allocator because the deleter gives it back to the
// library. Zeroed, it has a count of 0 and null arrays, which is the empty list that the tests
// start from.
List new_list() { return List(static_cast<TessaryAttributes *>(tessary_calloc(1, sizeof(TessaryAttributes)))); }

// The key is taken by value to get a modifiable buffer for the char * parameter. That buffer is
// gone on return, so a test that reads keys afterwards also shows that the list has its own copy.
void set(const List &list, std::string key, const char *value, boolean locked = 0)
{
    tessary_update_attribute(list.get(), key.data(), const_cast<char *>(value), locked);
}

// Building a std::string from null is undefined, so null becomes a word that the tables below can
// expect like any other text.
std::string or_null(const char *text) { return text ? text : "NULL"; }

const char *core_version = "R3.6.043";

} // namespace

// The library finds these in the program before the core's.
int32 tessary_core_check_lib_version(const char *, const char *) { return !std::getenv("ZORP_TEST_OTHER_CORE"); }
const char *tessary_core_report_version(void) { return core_version; }

TEST(Load, RefusesAnotherCore)
{
    testing::FLAGS_gtest_death_test_style = "threadsafe"; // starts the program anew, and so loads the library again
    // The child process inherits the environment, so this has to come before the death test. In
    // the child tessary_core_check_lib_version then answers 0.
    setenv("ZORP_TEST_OTHER_CORE", "1", 1);
    // A library that loads in spite of the mismatch would get as far as exit(0), and the status 0
    // instead of 255 fails the test.
    EXPECT_EXIT(std::exit(0), ExitedWithCode(255),
                "ERROR: tessary_core library version mismatch \\(R3.6.043, R3.6.043\\), Exiting!");
    unsetenv("ZORP_TEST_OTHER_CORE");
}

TEST(Load, KeepsTheVersionWithinItsSize)
{
    char version[TESSARY_VERSION_SIZE + 1] = {};
    // A guard just behind the buffer: a terminator written one place too far would overwrite it.
    version[TESSARY_VERSION_SIZE] = '#';
    get_tessary_version(version);
    EXPECT_STREQ(version, "R3.6.043");

    const std::string endless(1000, 'R');
    core_version = endless.c_str();
    get_tessary_version(version);
    // core_version points into endless, which dies with this test, so the old text has to be back
    // before the end.
    core_version = "R3.6.043";
    // One place of the size goes to the terminator, so one R fewer than the size is left.
    EXPECT_EQ(std::string(version), std::string(TESSARY_VERSION_SIZE - 1, 'R'));
    EXPECT_EQ(version[TESSARY_VERSION_SIZE], '#');
}

TEST(Attributes, UpdateChangesTheFirstEqualKeyOrAppends)
{
    const List list = new_list();
    set(list, "Copies", "1");
    set(list, "copies", nullptr, 1);
    // The keys differ in case alone and still make two entries.
    ASSERT_EQ(list->num_attributes, 2);
    // release() gives the nested list to the outer one, so no List may own it from here on.
    list->subattrs[0] = new_list().release();
    TessaryAttributes *const nested = list->subattrs[0];

    set(list, "Copies", "2", 1);
    EXPECT_EQ(list->num_attributes, 2);
    EXPECT_STREQ(list->values[0], "2");
    EXPECT_EQ(list->subattrs[0], nested);
    EXPECT_EQ(list->values[1], nullptr);
    EXPECT_EQ(list->subattrs[1], nullptr);
    // The first flag was 0 and became 1 with the second update of "Copies". The other has been 1
    // since it was added.
    EXPECT_THAT(std::vector(list->locked, list->locked + 2), ElementsAre(1, 1));

    set(list, "Copies", list->values[0]); // its own text
    // The new value was the very buffer that it replaces, so the text must be copied before the
    // old one is freed.
    EXPECT_STREQ(list->values[0], "2");
}

// Servers leave out the flags and the nested lists when no entry has any.
TEST(Attributes, UpdateFillsInMissingArrays)
{
    const List list = new_list();
    list->num_attributes = 2;
    // Zeroed, so keys[0] is null and the search for an equal key has to get past it to find "a" at
    // index 1.
    list->keys = static_cast<char **>(tessary_calloc(2, sizeof(char *)));
    list->keys[1] = tessary_strdup(const_cast<char *>("a"));
    set(list, "b", "1", 1);
    set(list, "a", "2");
    ASSERT_EQ(list->num_attributes, 3);
    // The flags came into being with "b", at index 2. The two older entries had to be given 0, not
    // whatever the new memory held.
    EXPECT_THAT(std::vector(list->locked, list->locked + 3), ElementsAre(0, 0, 1));
    EXPECT_THAT(std::vector(list->subattrs, list->subattrs + 3), ElementsAre(nullptr, nullptr, nullptr));
    EXPECT_EQ(list->values[0], nullptr);
    EXPECT_STREQ(list->values[1], "2");
}

TEST(Attributes, CopiesShareNothing)
{
    List original = new_list();
    set(original, "a", "1", 1);
    set(original, "b", nullptr);
    original->subattrs[1] = new_list().release();
    const auto nested = original->subattrs[1];
    tessary_update_attribute(nested, const_cast<char *>("c"), const_cast<char *>("3"), 0);
    // Takes the flags from the nested list, to see that a missing array is still missing in the
    // copy.
    tessary_free(nested->locked);
    nested->locked = nullptr;

    TessaryAttributes *made = nullptr;
    duplicateTessaryAttributes(&made, original.get());
    // The original goes before the copy is read, so a pointer shared by the two would now lead to
    // freed memory.
    original.reset();
    const List copy(made);
    ASSERT_EQ(copy->num_attributes, 2);
    EXPECT_STREQ(copy->keys[0], "a");
    EXPECT_STREQ(copy->values[0], "1");
    EXPECT_EQ(copy->values[1], nullptr);
    EXPECT_THAT(std::vector(copy->locked, copy->locked + 2), ElementsAre(1, 0));
    EXPECT_EQ(copy->subattrs[0], nullptr);
    ASSERT_EQ(copy->subattrs[1]->num_attributes, 1);
    EXPECT_STREQ(copy->subattrs[1]->values[0], "3");
    EXPECT_EQ(copy->subattrs[1]->locked, nullptr);

    // made still holds the address that copy owns. Duplicating null has to overwrite it, and
    // nothing leaks by that.
    duplicateTessaryAttributes(&made, nullptr);
    EXPECT_EQ(made, nullptr);
}

TEST(Attributes, ACountWithoutArraysIsNoEntries)
{
    // Believing 1000 would mean reading through null arrays, and INT32_MAX + 1 would overflow when
    // the entry is appended.
    for (const int32 claimed : {-1, 1000, INT32_MAX}) {
        const List list = new_list();
        list->num_attributes = claimed;
        set(list, "a", "1");
        ASSERT_EQ(list->num_attributes, 1) << claimed;
        EXPECT_STREQ(list->keys[0], "a");
    }
}

TEST(Records, AreCopiedWithoutAConnection)
{
    TessaryDeviceEventID events[] = {TessaryDeviceEventID{7}, TessaryDeviceEventID{8}};
    char name[] = "press";
    TessaryDeviceInfo info{};
    info.events = events;
    info.num_events = 2;
    info.device_name = name;
    TessaryDeviceInfo *copy = nullptr;
    ASSERT_EQ(DEV_duplicateTessaryDeviceInfo(&copy, &info), TESSARY_RESULT_OK);
    // The originals are changed after the copying, so a copy that merely pointed at them would
    // show "dress" and empty events.
    name[0] = 'd';
    events[0] = {};
    EXPECT_STREQ(copy->device_name, "press");
    EXPECT_EQ(copy->pretty_name, nullptr);
    EXPECT_THAT(std::vector(copy->events, copy->events + copy->num_events),
                ElementsAre(TessaryDeviceEventID{7}, TessaryDeviceEventID{8}));
    EXPECT_EQ(DEV_freeTessaryDeviceInfo(copy), TESSARY_RESULT_OK);
    EXPECT_EQ(DEV_freeTessaryDeviceInfo(nullptr), TESSARY_RESULT_OK);
}

class Times : public testing::Test {
protected:
    Times()
    {
        // In POSIX notation CET-1 lies one hour ahead of UTC, and without a second name it has no
        // summer time. So second 0 reads 01:00:00 wherever the test runs.
        setenv("TZ", "CET-1", 1);
        tzset();
    }
};

TEST_F(Times, FromNumbers)
{
    // 1709251199 is the last second of 29 February in UTC, and the hour added makes it 1 March. -1
    // is a proper time and no sign of an error, while the year of INT64_MAX is too large for a
    // struct tm.
    const std::pair<int64, const char *> cases[] = {
        {0, "Thu Jan  1 01:00:00 1970"},  {1709251199, "Fri Mar  1 00:59:59 2024"},
        {-1, "Thu Jan  1 00:59:59 1970"}, {INT64_MAX, "NULL"},
        {400000000000, "NULL"}, // the year has five digits
    };
    for (const auto &[seconds, expected] : cases) {
        char *text = nullptr;
        tessary_intTimeToString(seconds, &text);
        EXPECT_EQ(or_null(Text(text).get()), expected) << seconds;
    }
}

TEST_F(Times, FromTexts)
{
    // The part behind the colon is a count of microseconds, so 5 is padded to 000005. Longer ones
    // stay as they are up to 15 digits. Nothing behind an underscore counts, but the x in
    // "60x:42y" is passed over. A text that doesn't begin with a digit gives null.
    const struct {
        const char *given;
        boolean keep_microseconds;
        const char *expected;
    } cases[] = {
        {"60:5", 1, "Thu Jan  1 01:01:00.000005 1970"},
        {"60:5", 0, "Thu Jan  1 01:01:00 1970"},
        {"60:123456789", 1, "Thu Jan  1 01:01:00.123456789 1970"},
        {"60:12345678901234567890", 1, "Thu Jan  1 01:01:00.123456789012345 1970"},
        {"60:42_7", 1, "Thu Jan  1 01:01:00.000042 1970"},
        {"60_7:42", 1, "Thu Jan  1 01:01:00 1970"},
        {"60x:42y", 1, "Thu Jan  1 01:01:00.000042 1970"},
        {"60:", 1, "Thu Jan  1 01:01:00 1970"},
        {"60", 1, "Thu Jan  1 01:01:00 1970"},
        {"", 1, "NULL"},
        {" 60", 1, "NULL"},
        {"-60", 1, "NULL"},
        {":5", 1, "NULL"},
        {"99999999999999999999", 1, "NULL"},
        {nullptr, 1, "NULL"},
    };
    for (const auto &[given, keep_microseconds, expected] : cases) {
        char *text = nullptr;
        tessary_stringTimeToString(const_cast<char *>(given), keep_microseconds, &text);
        EXPECT_EQ(or_null(Text(text).get()), expected) << or_null(given);
    }
}

TEST(Bytes, ToHexadecimal)
{
    uint8 bytes[] = {0x00, 0xAB, 0x7F};
    char *text = nullptr;
    tessary_hexify(&text, bytes, 3);
    EXPECT_EQ(or_null(Text(text).get()), "00AB7F");
    // Two digits a byte make 2^31 characters of 1 << 30 bytes, which an int32 can't hold. The
    // array has three bytes, so these lengths must be refused before anything is read.
    for (const int32 length : {0, -1, 1 << 30, INT32_MAX}) {
        // Starts as something other than null, to see that a refusal sets it to null.
        text = reinterpret_cast<char *>(bytes);
        tessary_hexify(&text, bytes, length);
        EXPECT_EQ(text, nullptr) << length;
    }
}

TEST(Bytes, FromHexadecimal)
{
    // A single digit left at the end is dropped, while "1z" and " 7" still give a byte from their
    // one digit. A pair without a digit spoils the whole text, so "00zz" gives nothing although it
    // begins well.
    const std::pair<const char *, std::vector<int>> cases[] = {{"00ab7F", {0x00, 0xAB, 0x7F}},
                                                               {"ABC", {0xAB}},
                                                               {"1z", {0x01}},
                                                               {" 7", {0x07}},
                                                               {"zz00", {}},
                                                               {"00zz", {}},
                                                               {"A", {}},
                                                               {"", {}},
                                                               {nullptr, {}}};
    for (const auto &[text, expected] : cases) {
        uint8 *bytes = nullptr;
        // -1 shows up a call that leaves the length untouched when there are no bytes.
        int32 length = -1;
        tessary_unhexify(&bytes, &length, const_cast<char *>(text));
        EXPECT_EQ(length, static_cast<int32>(expected.size())) << or_null(text);
        EXPECT_EQ(bytes == nullptr, expected.empty()) << or_null(text);
        EXPECT_EQ(std::vector<int>(bytes, bytes + length), expected) << or_null(text);
        tessary_free(bytes);
    }
}

TEST(Texts, BetweenCharacterSets)
{
    // The length is given because the text has a zero inside, which must not end the conversion.
    // Converting 5 of the 6 bytes has to leave the last 0x80 alone.
    std::string text("A\x80\0\xDB\xFF\x80", 6);
    tessary_macromanToAnsi(text.data(), 5);
    EXPECT_EQ(text, std::string("A\xC4\0\x80\xFF\x80", 6));
    tessary_ansiToMacroman(text.data(), 6);
    // The way back isn't an exact reverse: 0xFF had no counterpart and stayed, but now it is read
    // as another letter and becomes 0xD8.
    EXPECT_EQ(text, std::string("A\x80\0\xDB\xD8\xDB", 6));
}

TEST(Texts, CompareWithoutCase)
{
    // Null sorts behind every text, even the empty one. Letters beyond ASCII keep their case, so
    // 0xC4 and 0xE4 differ, and bytes compare as unsigned, which puts 0xC4 behind z.
    const struct {
        const char *left, *right;
        int sign;
    } cases[] = {{nullptr, nullptr, 0}, {nullptr, "", 1}, {"", nullptr, -1},    {"TRPC", "trpc", 0},
                 {"trpc", "trpcx", -1}, {"b", "A", 1},    {"\xC4", "\xE4", -1}, {"\xC4", "z", 1}};
    for (const auto &[left, right, sign] : cases) {
        const int32 order = nullok_strcasecmp(left, right);
        // Reduces the order to -1, 0 or 1, since the size of the difference isn't promised.
        EXPECT_EQ((order > 0) - (order < 0), sign) << or_null(left) << " and " << or_null(right);
    }
    EXPECT_EQ(tessary_tolower('Z') + tessary_toupper('a'), 'z' + 'A');
    // -60 is the byte 0xC4 as a signed char. It has to come back as it is, and not be used as an
    // index below 0.
    EXPECT_EQ(tessary_tolower(-60), -60);
}

TEST(Texts, NameResults)
{
    for (const auto &[result, name] : {std::pair(TESSARY_RESULT_OK, "TESSARY_RESULT_OK"), {TessaryResult{-4}, "NULL"}}) {
        char *text = nullptr;
        tessary_getResultName(result, &text);
        EXPECT_EQ(or_null(Text(text).get()), name);
    }
}
