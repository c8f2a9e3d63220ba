// Which connection belongs to which server handle.
#pragma once

#include <cstdint>

namespace zorpcore {

void signal_break(std::int32_t connection); // tells the connect call that re-establishes it

} // namespace zorpcore
