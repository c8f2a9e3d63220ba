// Bytes as they cross the wire: little-endian numbers, and texts and blocks behind their 32-bit length.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace zorpcore {

using Bytes = std::vector<char>;
using View = std::span<const char>;

template <class Number>
    requires std::is_integral_v<Number>
void store(char *to, Number value)
{
    // Shifting is done on the unsigned type, so negative numbers keep their bits. The 32-bit value
    // 0x01020304 is stored as 04 03 02 01, whatever the byte order of the machine.
    const auto bits = static_cast<std::make_unsigned_t<Number>>(value);
    for (std::size_t i = 0; i < sizeof bits; ++i) to[i] = static_cast<char>(bits >> (8 * i));
}

template <class Number>
    requires std::is_integral_v<Number>
Number load(const char *from)
{
    std::make_unsigned_t<Number> bits = 0;
    // Without the step through unsigned char, a byte such as 0xff could be extended by its sign
    // and set all the higher bits.
    for (std::size_t i = 0; i < sizeof bits; ++i)
        bits = static_cast<decltype(bits)>(bits | static_cast<decltype(bits)>(static_cast<unsigned char>(from[i])) << (8 * i));
    return static_cast<Number>(bits);
}

class Writer {
public:
    // The writer keeps a reference and appends to the caller's bytes, which must outlive it.
    explicit Writer(Bytes &to) : to_(to) {}

    template <class Number>
    void number(Number value)
    {
        char bytes[sizeof value];
        store(bytes, value);
        raw({bytes, sizeof bytes});
    }
    // The view must not point into the vector written to, since growing may move its contents.
    void raw(View bytes) { to_.insert(to_.end(), bytes.begin(), bytes.end()); }
    void block(View bytes)
    {
        // The length has 32 bits, so a block must be shorter than 4 GiB.
        number(static_cast<std::uint32_t>(bytes.size()));
        raw(bytes);
    }

private:
    Bytes &to_;
};

// Reads what may be hostile: after the first read beyond the end nothing more is delivered and ok() stays false.
class Reader {
public:
    explicit Reader(View from) : from_(from) {}

    bool ok() const { return ok_; }
    // False after a failure as well, although nothing is left then: a reader that ran out hasn't
    // read its input properly to the end.
    bool at_end() const { return ok_ && from_.empty(); }
    std::size_t left() const { return from_.size(); }
    void fail()
    {
        ok_ = false;
        from_ = {};
    }

    template <class Number>
    Number number()
    {
        const View bytes = raw(sizeof(Number));
        return ok_ ? load<Number>(bytes.data()) : Number{};
    }
    View raw(std::size_t size)
    {
        // A size beyond the end fails the reader for good instead of delivering a part. The check
        // of ok_ then also covers a later read of zero bytes. What is returned points into the
        // input and lives no longer than it.
        if (size > from_.size()) fail();
        if (!ok_) return {};
        const View bytes = from_.first(size);
        from_ = from_.subspan(size);
        return bytes;
    }
    // If the length itself is cut off, number() gives 0 and raw(0) returns an empty view, with
    // ok() false.
    View block() { return raw(number<std::uint32_t>()); }
    std::string_view text()
    {
        const View bytes = block();
        return {bytes.data(), bytes.size()};
    }
    View rest() { return raw(left()); }

private:
    View from_;
    bool ok_ = true;
};

} // namespace zorpcore
