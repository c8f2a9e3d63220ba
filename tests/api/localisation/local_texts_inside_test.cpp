// Conversions and widths, which need no server.
#include <zorp10/locl.h>

#include "api/localisation/width.h"
#include "api/localisation/width_tables.h"
#include "server_test.h"

using namespace std::string_literals;

namespace {

std::string converted(decltype(LOCL_UTF8_to_UCS2) *convert, const std::string &text)
{
    const std::vector input(text.begin(), text.end()); // with nothing behind it
    char *output = nullptr;
    int32 size = -1;
    EXPECT_EQ(convert(input.data(), static_cast<int32>(input.size()), &output, &size), TESSARY_RESULT_OK);
    EXPECT_EQ(std::string(output + size, 32), std::string(32, '\0'));
    const std::string result(output, output + size);
    tessary_free(output);
    return result;
}

int32 width(const std::u32string &text, int32 count = -1)
{
    const std::string unaligned = "." + std::string(reinterpret_cast<const char *>(text.c_str()), 4 * (text.size() + 1));
    int32 columns = -2;
    EXPECT_EQ(LOCL_wcswidth(unaligned.data() + 1, count, &columns), TESSARY_RESULT_OK);
    return columns;
}

TEST(Conversions, BringEveryUnitBack)
{
    EXPECT_EQ(converted(LOCL_UTF8_to_UCS2, "Aé€\uFEFF"), "\0A\0\xE9\x20\xAC\xFE\xFF"s);
    EXPECT_EQ(converted(LOCL_UCS2_to_UTF8, "\0\x7F\0\x80\x07\xFF\x08\0\0\0"s), "\x7F\u0080\u07FF\u0800\0"s);
    std::string all;
    for (int unit = 0; unit <= 0xFFFF; ++unit) all += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
    EXPECT_TRUE(converted(LOCL_UTF8_to_UCS2, converted(LOCL_UCS2_to_UTF8, all)) == all);
}

TEST(Conversions, TakeWhatIsMalformed)
{
    const std::pair<std::string, std::string> cases[] = {
        {"\xF0\x9F\x98\x80", "\xF6\0"s},   {"\xC0\x80", "\0\0"s}, {"\x80z", "\0\0\0z"s},
        {"\xF8wxyz", "\0\0\0w\0x\0y\0z"s}, {"\xFF", "\0\0"s},     {"A\xE2\x82", "\0A\0\0\0\0"s},
        {"\xF0\xC3\xA9", "\0\0\0\xE9"s},   {"\xC3i", "\0\xE9"s}};
    for (const auto &[utf8, ucs2] : cases) EXPECT_EQ(converted(LOCL_UTF8_to_UCS2, utf8), ucs2);
    EXPECT_EQ(converted(LOCL_UCS2_to_UTF8, "\xD8\x3D\xDE\0B"s), "\xED\xA0\xBD\xED\xB8\x80");
}

TEST(Conversions, ProduceNothingWithoutInputOrBeyondTheirLimits)
{
    for (const auto &[convert, limit] : {std::pair(&LOCL_UTF8_to_UCS2, 1073741807), {LOCL_UCS2_to_UTF8, 536870903}}) {
        for (const auto &[input, size] : {std::pair("ab", 0), {"ab", -1}, {nullptr, 2}, {"ab", limit + 1}, {"ab", INT32_MAX}}) {
            char own = 0, *output = &own;
            int32 output_size = 7;
            EXPECT_EQ(convert(input, size, &output, &output_size), TESSARY_RESULT_OK);
            EXPECT_EQ(output, nullptr);
            EXPECT_EQ(output_size, 0);
        }
        EXPECT_EQ(convert("ab", 2, nullptr, nullptr), TESSARY_RESULT_OK);
    }
}

TEST(Widths, OfCharacters)
{
    const std::pair<int32, std::u32string> cases[] = {
        {-1, {0x09, 0x1F, 0x7F, 0x9F, 0xFFFFFFFF}},
        {0, {0x300, 0x357, 0x35D, 0x6DE, 0x1160, 0x11FF, 0x1734, 0x200B, 0x302E, 0xFEFF, 0xE01EF}},
        {1, {0x20, 0xA0, 0xA1, 0xAD, 0x358, 0x10FF, 0x180E, 0x1885, 0x303F, 0xFF61, 0x1F600, 0x2FFFE, 0xE01F0, 0x110000}},
        {2, {0x1100, 0x115F, 0x2329, 0x303E, 0x3040, 0x4E00, 0xD7A3, 0xFF60, 0x20000, 0x3FFFD}}};
    for (const auto &[expected, characters] : cases)
        for (const char32_t character : characters) EXPECT_EQ(width({character}), expected) << std::hex << uint32{character};
    static_assert(std::size(zorp10::combining) == 123 && std::size(zorp10::ambiguous) == 156);
}

TEST(Widths, OfTexts)
{
    EXPECT_EQ(width(U"e\u0301\u4E00z"), 4);
    EXPECT_EQ(width(U"ab\tc"), -1);
    EXPECT_EQ(width(U"ab\tc", 2), 2);
    EXPECT_EQ(width(U"ab\0\tc"s, 5), 2);
    EXPECT_EQ(width(U"ab", 0), 0);
    EXPECT_EQ(zorp10::east_asian_string_width(reinterpret_cast<const char *>(U"a\u00A1\u0301\u2614\u4E00"), 9), 7);

    int32 columns = 0;
    EXPECT_EQ(LOCL_wcswidth(nullptr, 1, &columns), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(LOCL_wcswidth("", 0, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST(Widths, AreTracedNoFurtherThanTheTextGoes)
{
    const printserver::ScratchFolder folder;
    for (const auto &[count, bytes] : {std::pair(1000, 12), {10, 10}, {2, 2}}) {
        const std::string file = folder / std::to_string(count);
        trpc_tessary_global_set_dumpfile(file.c_str());
        EXPECT_EQ(width(U"ab", count), 2);
        trpc_tessary_global_set_dumpfile(nullptr);
        EXPECT_THAT(contents(file), testing::HasSubstr("input_string[" + std::to_string(bytes - 1) + "] = "));
        EXPECT_THAT(contents(file), testing::Not(testing::HasSubstr("input_string[" + std::to_string(bytes) + "] = ")));
    }
}

} // namespace
