// Applications have these records in memory of their own. With another size the library would reach beyond those of a program
// that was built before, so until the SOVERSION is raised they stay as they were released. released_calls_test holds their
// fields.
#include <cstddef>

#include <zorp10/attr.h>

namespace zorp10 {

template <class Record>
constexpr bool has_released_size(std::size_t size)
{
    return sizeof(void *) != 8 || sizeof(Record) == size; // the sizes are those with 64-bit pointers
}

static_assert(has_released_size<TessaryServerHandle>(80));
static_assert(has_released_size<TessarySessionHandle>(16));
static_assert(has_released_size<TessaryNBTicket>(16));
static_assert(has_released_size<TessaryAttributes>(40));
static_assert(has_released_size<TessaryKey>(48));
static_assert(has_released_size<TessaryValue>(32));

} // namespace zorp10
