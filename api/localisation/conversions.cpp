// Between UTF-8 and UCS-2 with its high bytes first. Neither direction refuses anything, and applications know what they get for
// malformed text, so no stricter converter can take their place.
#include <bit>

#include "api/shared/owned.h"

using namespace zorp10;

namespace {

// Takes the first character off the text. A byte that starts no complete sequence is a character 0. The bytes after a lead give
// their low six bits, whatever their high ones are.
uint32 take_character(std::string_view &utf8)
{
    const auto lead = static_cast<uint8>(utf8.front());
    utf8.remove_prefix(1);
    if (lead < 0x80) return lead;
    const auto following = static_cast<std::size_t>(std::countl_one(lead) - 1);
    if (following < 1 || following > 3 || following > utf8.size()) return 0;

    uint32 character = lead & (0x3FU >> following);
    for (const char byte : utf8.substr(0, following)) character = character << 6 | (byte & 0x3F);
    utf8.remove_prefix(following);
    return character;
}

// Both give the end of what they have written.
char *write_ucs2(std::string_view utf8, char *to)
{
    while (!utf8.empty()) {
        const uint32 character = take_character(utf8);
        *to++ = static_cast<char>(character >> 8);
        *to++ = static_cast<char>(character);
    }
    return to;
}

char *write_utf8(std::string_view ucs2, char *to)
{
    constexpr uint8 leads[] = {0x00, 0xC0, 0xE0};
    for (; ucs2.size() >= 2; ucs2.remove_prefix(2)) {
        const int32 unit = static_cast<uint8>(ucs2[0]) << 8 | static_cast<uint8>(ucs2[1]);
        int32 following = unit < 0x80 ? 0 : unit < 0x800 ? 1 : 2;
        *to++ = static_cast<char>(leads[following] | unit >> 6 * following);
        while (following-- > 0) *to++ = static_cast<char>(0x80 | (unit >> 6 * following & 0x3F));
    }
    return to;
}

struct Conversion {
    char *(*write)(std::string_view input, char *to);
    std::size_t room_per_byte;
};

// A conversion knows no failure. Without memory, or when an int32 can't tell its buffer's size, it produces nothing.
TessaryResult convert(const Conversion &conversion, const char *input, int32 input_size, char **output, int32 *output_size)
try {
    constexpr std::size_t zeros_behind = 32;
    clear(output, output_size);
    if (!output || !input || input_size < 1) return TESSARY_RESULT_OK;

    const std::string_view text(input, static_cast<std::size_t>(input_size));
    Text buffer(allocate<char>(text.size() * conversion.room_per_byte + zeros_behind));
    const char *const end = conversion.write(text, buffer.get());
    put(output_size, static_cast<int32>(end - buffer.get()));
    buffer.hand_to(output);
    return TESSARY_RESULT_OK;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_LOCL_UTF8_to_UCS2(const char *input_string, int32 input_size, char **output_string,
                                              int32 *output_size)
{
    return convert({.write = write_ucs2, .room_per_byte = 2}, input_string, input_size, output_string, output_size);
}

TessaryResult trpc_blocking_LOCL_UCS2_to_UTF8(const char *input_string, int32 input_size, char **output_string,
                                              int32 *output_size)
{
    return convert({.write = write_utf8, .room_per_byte = 4}, input_string, input_size, output_string, output_size);
}
