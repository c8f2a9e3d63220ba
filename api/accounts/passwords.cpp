// Whether a new password is good enough.
#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <string_view>

#include "api/shared/owned.h"

namespace {

constexpr int32 fewest = 8;
constexpr int32 most = 15;

// In bytes, as the first one tells: by its leading ones, where the second bit counts as set.
std::size_t size_of_character(char first)
{
    const auto byte = static_cast<uint8>(first);
    return byte < 0x80 ? 1 : std::min(std::countl_one(static_cast<uint8>(byte | 0x40)), 6);
}

TessaryResult judge(std::string_view password)
{
    int32 characters = 0;
    bool repeated = true;
    std::string_view previous;
    while (!password.empty() && characters <= most) {
        const std::string_view character = password.substr(0, size_of_character(password[0]));
        if (characters++ > 0 && character != previous) repeated = false;
        previous = character;
        password.remove_prefix(character.size());
    }
    if (characters < fewest || characters > most) return TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL;
    return repeated ? TESSARY_RESULT_AUTH_PWD_REPETITIVE_FAIL : TESSARY_RESULT_OK;
}

} // namespace

// Judges a copy, so that nobody changes it meanwhile. The call trace shows that it is taken and released.
TessaryResult trpc_blocking_AUTH_analyzePassword(const char *password)
{
    if (!password) return TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL;
    const std::size_t length = ::strnlen(password, std::numeric_limits<int32>::max() - 1);
    const zorp10::Owned<char, tessary_free> copy(static_cast<char *>(tessary_malloc(static_cast<int32>(length + 1))));
    if (!copy) return TESSARY_RESULT_GENERAL_FAILURE;
    std::memcpy(copy.get(), password, length);
    return judge({copy.get(), length});
}

// A server without a rule takes every password.
TessaryResult trpc_blocking_AUTH_analyzePasswordEx(TessaryServerHandle *server_handle, const char *password, TessaryNBTicket *)
{
    const TessaryResult result = trpc_physical_AUTH_analyzePasswordEx(server_handle, password, nullptr);
    return result == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE ? TESSARY_RESULT_OK : result;
}
