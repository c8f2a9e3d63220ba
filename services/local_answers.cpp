#include "services/frame.h"

namespace zorp10 {

Slot client_version(const Operation &operation, const Slot *arguments)
{
    if (auto *const major = arguments[0].as<int32 *>()) *major = operation.family->major;
    if (auto *const minor = arguments[1].as<int32 *>()) *minor = operation.family->minor;
    return {};
}

Slot clocked(const Operation &operation, const Slot *arguments)
{
    tessary_core_time(nullptr);
    return operation.blocking(arguments);
}

} // namespace zorp10
