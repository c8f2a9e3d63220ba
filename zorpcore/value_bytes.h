// Single values on the wire, for values.cpp, encoder.cpp and decoder.cpp alike. The layout is told at the top of values.cpp.
#pragma once

#include <bit>
#include <new>

#include "values.h"

namespace zorpcore {

static_assert(std::endian::native == std::endian::little, "packed arrays are copied as they stand in memory");

// The size of a kind whose values are packed when an array has nothing else; 0 for the others.
constexpr std::size_t packed_size(Value::Kind kind)
{
    switch (kind) {
    case Value::Kind::boolean: return 1;
    case Value::Kind::int32:
    case Value::Kind::float32: return 4;
    case Value::Kind::int64:
    case Value::Kind::opaque: return 8;
    default: return 0;
    }
}

// Ends the fields of a record.
inline constexpr auto record_end = static_cast<Value::Kind>('}');

// Output has extend(size), which makes room behind what is written so far, and throws std::bad_alloc when there is none.
template <class Output>
class ValueWriter {
public:
    ValueWriter(Output &to, Cipher *cipher) : to_(to), cipher_(cipher) {}

    void kind(Value::Kind kind) { *to_.extend(1) = static_cast<char>(kind); }
    template <class Number>
    void number(Value::Kind kind, Number value)
    {
        char *const room = to_.extend(1 + sizeof value);
        *room = static_cast<char>(kind);
        store(room + 1, value);
    }
    void raw(View bytes)
    {
        char *const room = to_.extend(bytes.size());
        if (!bytes.empty()) std::memcpy(room, bytes.data(), bytes.size());
    }
    void block(Value::Kind kind, View bytes)
    {
        number(kind, static_cast<std::uint32_t>(bytes.size()));
        raw(bytes);
    }
    bool credential(View text)
    {
        if (!cipher_) {
            block(Value::Kind::credential, text);
            return true;
        }
        const std::size_t size = text.size() + Cipher::overhead;
        number(Value::Kind::credential, static_cast<std::uint32_t>(size));
        return cipher_->seal(text, to_.extend(size));
    }
    // The elements follow: packed when they have a common kind, else as values of their own (Kind::absent).
    void array(std::size_t count, Value::Kind common)
    {
        number(Value::Kind::array, static_cast<std::uint32_t>(count));
        kind(common);
    }

private:
    Output &to_;
    Cipher *cipher_;
};

class ValueReader : public Reader {
public:
    struct Array {
        std::uint32_t count;
        Value::Kind common;
        View packed; // the elements, unless they are values of their own
    };

    using Reader::Reader;

    Value::Kind kind() { return static_cast<Value::Kind>(number<char>()); }
    // A text is what C takes for one, so it holds no NUL.
    std::string_view c_text()
    {
        const std::string_view text = Reader::text();
        if (text.find('\0') != text.npos) fail();
        return text;
    }
    // Never counts more elements than the rest can hold: each takes a byte or more.
    Array array()
    {
        Array array{number<std::uint32_t>(), kind(), {}};
        if (const std::size_t size = packed_size(array.common))
            array.packed = raw(array.count * size);
        else if (array.common != Value::Kind::absent || array.count > left())
            fail();
        if (!ok()) array.count = 0;
        return array;
    }
};

// The head of a body, which stands in front of its values.
inline constexpr std::size_t body_head = 5;

// Of a body, and of any block made from one. A private copy never travels, so only the heap limits it.
constexpr std::size_t size_limit(bool private_copy) { return private_copy ? INT32_MAX : protocol::max_payload; }

// Finishes a body: body holds its values behind room for the head.
template <class Output>
bool finish_body(Output &body, Cipher *cipher, bool sealed)
{
    if (sealed) {
        const View values{body.data() + body_head, body.size() - body_head};
        Output cover;
        char *const room = cover.extend(body.size() + Cipher::overhead);
        if (!cipher || !cipher->seal(values, room + body_head)) return false;
        body = std::move(cover);
    }
    if (body.size() > size_limit(!cipher)) return false;
    store(body.data(), static_cast<std::uint32_t>(body.size() - sizeof(std::uint32_t)));
    body.data()[body_head - 1] = sealed;
    return true;
}

// The values of a body that came sealed are kept in opened, which has to live as long as they are read.
std::optional<View> open_body(View body, const Cipher *cipher, Bytes &opened, bool &sealed);

} // namespace zorpcore
