// What a body makes of the results of its steps.
#pragma once

#include <zorp10/common.h>

namespace zorp10 {

constexpr bool failed(TessaryResult result) { return result != TESSARY_RESULT_OK; }

// The server may or may not have done the work.
constexpr bool is_unanswered(TessaryResult result)
{
    return result == TESSARY_RESULT_CONNECTION_FAILED || result == TESSARY_RESULT_TIMEOUT;
}

// The server lacks the call, or has it with another interface.
constexpr bool is_not_offered(TessaryResult result)
{
    return result == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE || result == TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE;
}

// Of a call whose output is needed: a success that hasn't brought it isn't one.
constexpr TessaryResult with_output(TessaryResult result, bool came)
{
    return failed(result) || came ? result : TESSARY_RESULT_PROTOCOL_ERROR;
}

// Of two steps that were both made.
constexpr TessaryResult first_failure(TessaryResult first, TessaryResult second) { return failed(first) ? first : second; }

} // namespace zorp10
