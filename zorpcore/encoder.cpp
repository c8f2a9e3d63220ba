/*
 * Packs a variadic argument list into one message body on the core's heap, led by a format text.
 * Each token tells Encoder which arguments to take; a lone value is first put in memory, so that
 * arguments, array elements and record fields share one path into the ValueWriter. Unsendable
 * input clears ok_, which ends the walk, while lack of memory throws. Either way the caller gets
 * ZORPCORE_MALFORMED and a NULL buffer, otherwise the length and the memory itself.
 */
#include "formats.h"

#include <algorithm>
#include <utility>

namespace {

using namespace zorpcore;
using namespace zorpcore::formats;

// Bytes that grow on the core's heap.
class Block {
public:
    explicit Block(std::size_t limit = protocol::max_payload) : limit_(limit) {}
    Block(const Block &) = delete;
    // The swap leaves the old bytes to the other block's destructor. Each block keeps its own
    // limit.
    Block &operator=(Block &&other) noexcept
    {
        std::swap(bytes_, other.bytes_);
        std::swap(size_, other.size_);
        std::swap(room_, other.room_);
        return *this;
    }
    ~Block() { tessary_core_free(bytes_); }

    // The result holds until the next call, since growing may move the bytes.
    char *extend(std::size_t size)
    {
        if (size > room_ - size_) grow(size_ + size);
        size_ += size;
        return bytes_ + size_ - size;
    }
    char *data() { return bytes_; }
    std::size_t size() const { return size_; }
    // The size and room stay as they were, so nothing may be added afterwards.
    char *release() { return std::exchange(bytes_, nullptr); }

private:
    // From no room, 4 needed bytes give 260; when 300 are needed then, the room becomes 556. A
    // failed realloc leaves the old bytes in place for the destructor to free.
    void grow(std::size_t needed)
    {
        // A little more than needed, since a few numbers tend to follow a large buffer.
        const std::size_t room = std::min(std::max(2 * room_, needed + 256), limit_);
        auto *const grown = needed > limit_ ? nullptr : tessary_core_realloc(bytes_, static_cast<int32>(room));
        if (!grown) throw std::bad_alloc();
        bytes_ = static_cast<char *>(grown);
        room_ = room;
    }

    std::size_t limit_;
    char *bytes_ = nullptr;
    std::size_t size_ = 0;
    std::size_t room_ = 0;
};

class Encoder {
public:
    Encoder(Block &to, Cipher *cipher) : to_(to, cipher), private_copy_(!cipher) {}

    // False when something can't be sent.
    bool encode(const char *text, Arguments &arguments)
    {
        Format format(text);
        Token token;
        while (ok_ && format.next(token)) argument(token, arguments);
        return ok_ && format.finished();
    }

private:
    void argument(const Token &token, Arguments &arguments)
    {
        if (token.counted) {
            const auto *const elements = arguments.next<const char *>();
            // This int isn't used, but has to be taken, or the count would be read from its place.
            arguments.next<int>();
            const int count = arguments.next<int>();
            return array(token, elements, count, token.kind == Kind::record ? arguments.descriptor() : Descriptor{}, 0);
        }
        char place[8];
        if (token.stars || is_text(token) || token.kind == Kind::opaque || token.kind == Kind::out)
            put(place, arguments.next<const void *>());
        else if (token.kind == Kind::int64)
            put(place, arguments.next<int64>());
        else if (token.kind == Kind::float32)
            put(place, static_cast<float32>(arguments.next<double>()));
        else
            put(place, arguments.next<int>());
        value(token, place, token.kind == Kind::record ? arguments.descriptor() : Descriptor{}, 0);
    }

    // The value at a place in memory.
    void value(const Token &token, const char *place, const Descriptor &record, int depth)
    {
        // With two stars, the place holds the address of a pointer that holds the value's address.
        // NULL at either step makes the value absent.
        for (int i = 0; i < token.stars && place; ++i) place = at<const char *>(place);
        if (!place) return absent(token);
        switch (token.kind) {
        case Kind::text:
        case Kind::credential: return text(token, at<const char *>(place));
        case Kind::record: return fields(record, place, depth + 1);
        case Kind::out: return slot(at<const void *>(place));
        case Kind::opaque: ok_ = ok_ && private_copy_; break;
        case Kind::bytes: ok_ = false; break; // only in arrays
        default: break;
        }
        // A refused value may get here too. What it writes does no harm, as encode then returns
        // false and the body is dropped.
        to_.kind(token.kind);
        to_.raw({place, packed_size(token.kind)});
    }

    // A server may act on whether an output is wanted. A private copy leaves outputs as they are.
    void slot(const void *place) { to_.kind(place || private_copy_ ? Kind::out : Kind::absent); }

    void absent(const Token &token)
    {
        ok_ = ok_ && token.optional;
        to_.kind(Kind::absent);
    }

    void text(const Token &token, const char *text)
    {
        if (!text) return absent(token);
        const std::string_view view(text);
        if (token.kind == Kind::text)
            to_.block(Kind::text, view);
        else
            ok_ = to_.credential(view) && ok_;
    }

    // A NULL array is sent as absent even if its count is above zero, but a negative count fails
    // first.
    void array(const Token &token, const char *elements, int64 count, const Descriptor &record, int depth)
    {
        if (count < 0) ok_ = false;
        if (!ok_) return;
        if (!elements) return to_.kind(Kind::absent);
        const auto size = size_in_memory(token, record);
        const View all(elements, static_cast<std::size_t>(count) * size);
        if (token.kind == Kind::bytes) return to_.block(Kind::bytes, all);
        to_.array(static_cast<std::size_t>(count), is_packed(token) ? token.kind : Kind::absent);
        // Packed elements share one kind in the array's head, so three int32 follow as 12 plain
        // bytes. Others each carry their own kind.
        if (is_packed(token)) return to_.raw(all);
        for (std::size_t i = 0; ok_ && i < all.size(); i += size) value(token, elements + i, record, depth);
    }

    void fields(const Descriptor &record, const char *place, int depth)
    {
        // An argument's record has depth 1, and each record within adds one. This also stops
        // records that point back at themselves.
        if (depth > max_depth) ok_ = false;
        if (!ok_) return;
        to_.kind(Kind::record);
        Fields fields(record);
        Field field;
        while (ok_ && fields.next(field)) {
            if (field.token.counted)
                array(field.token, at<const char *>(place + field.offset), at<int32>(place + field.count_offset), field.record,
                      depth);
            else
                value(field.token, place + field.offset, field.record, depth);
        }
        to_.kind(record_end);
    }

    ValueWriter<Block> to_;
    bool private_copy_;
    bool ok_ = true;
};

int32 encode(int32 encrypted, zorpcore_cipher *out, char **buffer, const char *format, Arguments &arguments)
{
    *buffer = nullptr;
    Cipher *cipher = nullptr;
    if (!find_cipher(out, cipher)) return ZORPCORE_MALFORMED;
    try {
        Block body(size_limit(!cipher));
        // The head's bytes must come first, before Encoder appends any value.
        body.extend(body_head);
        if (!Encoder(body, cipher).encode(format, arguments) || !finish_body(body, cipher, encrypted)) return ZORPCORE_MALFORMED;
        const auto length = static_cast<int32>(body.size());
        *buffer = body.release();
        return length;
    } catch (const std::bad_alloc &) {
        return ZORPCORE_MALFORMED;
    }
}

} // namespace

int32 trpc_client_trpc_sprintf(int32, int32 encrypted, zorpcore_cipher *out, char **buffer, const char *format, ...)
{
    Arguments arguments;
    va_start(arguments.list, format);
    const int32 length = encode(encrypted, out, buffer, format, arguments);
    // Reached even when memory runs out, because encode catches that exception.
    va_end(arguments.list);
    return length;
}
