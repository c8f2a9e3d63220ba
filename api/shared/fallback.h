// Older servers lack the newer calls.
#pragma once

#include <zorp10/common.h>

namespace zorp10 {
namespace fallback_detail {

template <class Output>
int32 before(Output &output)
{
    if constexpr (requires { output.reset(); })
        return 0;
    else
        return output ? *output : 0;
}

template <class Output>
void undo(Output &output, int32 count)
{
    if constexpr (requires { output.reset(); })
        output.reset();
    else if (output)
        *output = count;
}

} // namespace fallback_detail

// Makes the newer call, and the older one when the server doesn't have that; a call with another interface is a failure. Even
// that answer may bring outputs, so these are undone in between, in the order given: owners are emptied, and counts that go both
// ways, given by their address, are put back. An array goes before its count.
template <class Newer, class Older, class... Outputs>
TessaryResult with_fallback(Newer newer, Older older, Outputs &&...outputs)
{
    const int32 counts[] = {fallback_detail::before(outputs)..., 0};
    const TessaryResult result = newer();
    if (result != TESSARY_RESULT_FUNCTION_NOT_AVAILABLE) return result;
    [[maybe_unused]] const int32 *count = counts;
    (fallback_detail::undo(outputs, *count++), ...);
    return older();
}

} // namespace zorp10
