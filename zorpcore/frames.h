// What arrives on a connection, taken apart into frames.
#pragma once

#include <memory>
#include <stdexcept>
#include <utility>

#include "protocol.h"
#include "zorpcore.h"

namespace zorpcore {

struct FreeBlock {
    void operator()(char *block) const { tessary_core_free(block); }
};
using HeapBlock = std::unique_ptr<char, FreeBlock>;

// The peer said something that it can't have meant.
struct BadFrame : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct Frame {
    protocol::Kind kind{};
    std::uint32_t call = 0;
    std::int32_t code = 0; // of a reply
    HeapBlock body;        // what follows, with a NUL behind it; NULL when nothing does
    std::size_t size = 0;  // of the body

    View view() const { return {body.get(), size}; }
};

// Small frames pass through a buffer, so that one read brings many of them. The body of a large one is read to where it
// stays, and its memory grows with what has arrived, not with what was announced.
class FrameReader {
public:
    std::span<char> room();         // for the bytes that come next
    void arrived(std::size_t size); // so many are there now
    std::optional<Frame> next();    // throws a BadFrame

private:
    bool begin_frame();
    void make_space(std::size_t wanted);

    Bytes buffer_ = Bytes(32 << 10);
    std::size_t begin_ = 0; // unread bytes of the buffer
    std::size_t end_ = 0;

    std::optional<Frame> frame_; // begun; while it is, the buffer is empty
    std::size_t filled_ = 0;     // of its body
    std::size_t space_ = 0;      // in its block
    bool direct_ = false;        // the room given was the body's own
};

} // namespace zorpcore
