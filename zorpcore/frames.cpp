#include "frames.h"

#include <algorithm>
#include <new>

namespace zorpcore {

using protocol::Header;
using protocol::Kind;

std::span<char> FrameReader::room()
{
    direct_ = frame_ && frame_->size - filled_ >= buffer_.size() / 4;
    if (direct_) {
        if (space_ - filled_ < buffer_.size() / 4) make_space(2 * space_);
        return {frame_->body.get() + filled_, space_ - filled_};
    }
    std::copy(buffer_.begin() + static_cast<std::ptrdiff_t>(begin_), buffer_.begin() + static_cast<std::ptrdiff_t>(end_),
              buffer_.begin());
    end_ -= begin_;
    begin_ = 0;
    return std::span(buffer_).subspan(end_);
}

void FrameReader::arrived(std::size_t size) { (direct_ ? filled_ : end_) += size; }

std::optional<Frame> FrameReader::next()
{
    if (!frame_ && !begin_frame()) return std::nullopt;
    const std::size_t size = std::min(end_ - begin_, frame_->size - filled_);
    if (size > 0) {
        if (filled_ + size > space_) make_space(filled_ + size);
        std::copy_n(buffer_.data() + begin_, size, frame_->body.get() + filled_);
        begin_ += size;
        filled_ += size;
    }
    if (filled_ < frame_->size) return std::nullopt;
    if (frame_->body) frame_->body.get()[filled_] = '\0';
    return std::exchange(frame_, std::nullopt);
}

bool FrameReader::begin_frame()
{
    const char *const from = buffer_.data() + begin_;
    const std::size_t there = end_ - begin_;
    if (there < Header::size) return false;
    const Header header = Header::read(from);
    if (header.length > protocol::max_payload) throw BadFrame("a frame is too long");
    if (!protocol::is_known(header.kind)) throw BadFrame("a frame of an unknown kind");

    // A reply's code stands in front of the body, which goes to the caller as it is.
    const std::size_t code_size = header.kind == Kind::reply ? sizeof(std::int32_t) : 0;
    if (header.length < code_size) throw BadFrame("a reply is too short");
    if (there < Header::size + code_size) return false;
    begin_ += Header::size + code_size;
    frame_ = Frame{.kind = header.kind,
                   .call = header.call,
                   .code = code_size ? load<std::int32_t>(from + Header::size) : 0,
                   .body = nullptr,
                   .size = header.length - code_size};
    filled_ = space_ = 0;
    return true;
}

void FrameReader::make_space(std::size_t wanted)
{
    constexpr std::size_t at_once = 1 << 20; // costs nothing until it is filled
    space_ = std::min(frame_->size, std::max(wanted, at_once));
    void *const block = tessary_core_realloc(frame_->body.get(), static_cast<int32>(space_ + 1));
    if (!block) throw std::bad_alloc();
    static_cast<void>(frame_->body.release());
    frame_->body.reset(static_cast<char *>(block));
}

} // namespace zorpcore
