/*
 * Packs a call's arguments into one heap block and takes them out again on the other side. Both
 * functions walk operation.parameters in the same order with the same sizes, so a change to the
 * layout has to be made in both. The block itself is freed once unpack is done, while the private
 * copy lives on in the result.
 */
#include "services/argument_block.h"

namespace zorp10 {
namespace {

constexpr std::size_t head = sizeof(int32) + sizeof(Caller *);
constexpr std::size_t tail = sizeof(char *) + sizeof(int32);

// Anything but a plain value travels as its address.
std::size_t size_of(const Item &item) { return item.shape == Shape::value ? width(item.kind) : sizeof(void *); }

} // namespace

ArgumentBlock pack(const Operation &operation, const Slot *arguments, const Caller *caller, char *copy, int32 call_id)
{
    // With 8-byte pointers, one pointer argument makes 12 + 8 + 12 = 32 bytes.
    std::size_t length = head + tail;
    for (const Item &item : operation.parameters) length += size_of(item);
    ArgumentBlock block(static_cast<char *>(std::malloc(length)));
    if (!block) return block;

    const auto total = static_cast<int32>(length);
    std::memcpy(block.get(), &total, sizeof total);
    std::memcpy(block.get() + sizeof total, &caller, sizeof caller);
    char *to = block.get() + head;
    for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
        const std::size_t size = size_of(operation.parameters[i]);
        // Without padding the target may be unaligned, hence memcpy instead of an assignment.
        std::memcpy(to, arguments[i].where(), size);
        to += size;
    }
    std::memcpy(to, &copy, sizeof copy);
    std::memcpy(to + sizeof copy, &call_id, sizeof call_id);
    return block;
}

void unpack(const Operation &operation, ArgumentBlock block, Arguments &to)
{
    std::memcpy(&to.caller, block.get() + sizeof(int32), sizeof to.caller);
    const char *from = block.get() + head;
    for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
        const std::size_t size = size_of(operation.parameters[i]);
        std::memcpy(to.values[i].where(), from, size);
        from += size;
    }
    char *copy;
    std::memcpy(&copy, from, sizeof copy);
    // From here on the result owns the copy.
    to.copy.reset(copy);
    std::memcpy(&to.call_id, from + sizeof copy, sizeof to.call_id);

    int32 length;
    std::memcpy(&length, block.get(), sizeof length);
    if (const auto end = static_cast<int32>(from + tail - block.get()); end != length)
        tessary_trace1(__FILE__, __LINE__, "ERROR: pseudostack overflow (%d != %d) for %s\n", end, length, operation.name);
}

} // namespace zorp10
