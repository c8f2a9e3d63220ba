// Small conversions of texts and bytes.
#include <array>
#include <cstdio>
#include <cstring>
#include <limits>

#include "layers.h"
#include "services/call.h"

namespace {

using Table = std::array<uint8, 128>; // for the bytes from 128 on; the others stay as they are

// clang-format off
constexpr Table macroman_to_ansi{
    196, 197, 199, 201, 209, 214, 220, 225, 224, 226, 228, 227, 229, 231, 233, 232,
    234, 235, 237, 236, 238, 239, 241, 243, 242, 244, 246, 245, 250, 249, 251, 252,
    134, 176, 162, 163, 167, 183, 182, 223, 174, 169, 153, 180, 168, 183, 198, 216,
    183, 177, 183, 183, 165, 181, 160, 183, 183, 183, 183, 183, 183, 183, 230, 248,
    191, 161, 172, 183, 183, 183, 183, 171, 187, 133, 183, 192, 195, 213, 198, 230,
    173, 151, 147, 148, 145, 146, 247, 183, 255, 217,  47, 128, 171, 187, 222, 223,
    161, 183, 184, 227, 228, 194, 202, 193, 203, 200, 205, 206, 207, 204, 211, 212,
    240, 210, 218, 219, 217, 245,  94, 126, 175, 249, 183, 176, 184, 168, 184, 255};

constexpr Table ansi_to_macroman{
    219, 129, 226, 196, 253, 201, 134, 135, 246, 137, 138, 220, 206, 141, 142, 143,
    144, 212, 213,  34,  34, 225, 208, 209, 247, 170, 154, 221, 207, 157, 158, 217,
    202, 224, 162, 163, 219, 180, 166, 164, 172, 169, 170, 171, 194, 208, 168, 209,
    161, 177, 178, 179, 171, 181, 186, 248, 252, 185, 188, 187, 188, 189, 190, 191,
    203, 231, 229, 204, 128, 129, 174, 130, 233, 131, 230, 232, 237, 234, 235, 236,
    208, 132, 241, 238, 239, 205, 133, 120, 175, 244, 242, 243, 134, 221, 222, 167,
    136, 135, 137, 139, 138, 140, 190, 141, 143, 142, 144, 145, 147, 146, 148, 149,
    240, 150, 152, 151, 153, 155, 154, 214, 191, 157, 156, 158, 159, 253, 254, 216};
// clang-format on

void convert(const Table &table, char *text, int64 size)
{
    for (int64 i = 0; text && i < size; ++i)
        if (const auto byte = static_cast<uint8>(text[i]); byte >= 128) text[i] = static_cast<char>(table[byte - 128]);
}

} // namespace

int32 tessary_tolower(int32 character) { return character >= 'A' && character <= 'Z' ? character + 32 : character; }

int32 tessary_toupper(int32 character) { return character >= 'a' && character <= 'z' ? character - 32 : character; }

int32 nullok_strcasecmp(const char *left, const char *right)
{
    if (!left || !right) return (left ? 0 : 1) - (right ? 0 : 1);
    for (;; ++left, ++right) {
        const int32 difference = tessary_tolower(static_cast<uint8>(*left)) - tessary_tolower(static_cast<uint8>(*right));
        if (difference != 0 || !*left) return difference;
    }
}

void trpc_blocking_tessary_macromanToAnsi(char *buf, int64 size) { convert(macroman_to_ansi, buf, size); }

void trpc_blocking_tessary_ansiToMacroman(char *buf, int64 size) { convert(ansi_to_macroman, buf, size); }

void trpc_blocking_tessary_hexify(char **result, const uint8 *source, int32 length)
{
    if (!result) return;
    *result = nullptr;
    constexpr int32 longest = (std::numeric_limits<int32>::max() - 1) / 2; // the heap counts in int32
    if (!source || length <= 0 || length > longest) return;
    auto *text = static_cast<char *>(tessary_core_calloc(2 * length + 1, 1));
    for (int32 i = 0; text && i < length; ++i) {
        text[2 * i] = "0123456789ABCDEF"[source[i] >> 4];
        text[2 * i + 1] = "0123456789ABCDEF"[source[i] & 15];
    }
    *result = text;
}

void trpc_blocking_tessary_unhexify(uint8 **result, int32 *length, const char *source)
{
    if (!result) return;
    *result = nullptr;
    if (length) *length = 0;
    const std::size_t count = source ? std::strlen(source) / 2 : 0;
    if (count == 0 || count > std::numeric_limits<int32>::max()) return;
    zorp10::CoreBlock bytes(static_cast<char *>(tessary_core_calloc(static_cast<int32>(count), 1)));
    if (!bytes) return;
    for (std::size_t i = 0; i < count; ++i) {
        const char pair[] = {source[2 * i], source[2 * i + 1], '\0'};
        unsigned value = 0;
        if (std::sscanf(pair, "%X", &value) != 1) return;
        bytes.get()[i] = static_cast<char>(value);
    }
    *result = reinterpret_cast<uint8 *>(bytes.release());
    if (length) *length = static_cast<int32>(count);
}

void trpc_blocking_tessary_getResultName(TessaryResult err, char **resultName)
{
    if (resultName) *resultName = tessary_core_strdup(trpc_enum_TessaryResult_get_name(err));
}
