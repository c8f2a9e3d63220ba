// What a body makes of the results of its steps.
#pragma once

#include <zorp10/common.h>

namespace zorp10 {

constexpr bool failed(TessaryResult result) { return result != TESSARY_RESULT_OK; }

// Of two steps that were both made.
constexpr TessaryResult first_failure(TessaryResult first, TessaryResult second) { return failed(first) ? first : second; }

} // namespace zorp10
