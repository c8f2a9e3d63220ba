// The names and descriptions of enumeration values.
#include <algorithm>

#include "services/frame.h"

namespace zorp10 {

const EnumType::Value *find(const EnumType &type, int32 value)
{
    const auto found = std::ranges::find(type.values, value, &EnumType::Value::value);
    return found == type.values.end() ? nullptr : &*found;
}

} // namespace zorp10
