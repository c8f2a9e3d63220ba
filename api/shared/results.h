// What a body makes of the results of its steps. Whether it may build on one is a matter of outcome.h.
#pragma once

#include <zorp10/common.h>

namespace zorp10 {

constexpr bool failed(TessaryResult result) { return result != TESSARY_RESULT_OK; }

// The server lacks the call, or has it with another interface.
constexpr bool is_not_offered(TessaryResult result)
{
    return result == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE || result == TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE;
}

// Of two steps that were both made.
constexpr TessaryResult first_failure(TessaryResult first, TessaryResult second) { return failed(first) ? first : second; }

} // namespace zorp10
