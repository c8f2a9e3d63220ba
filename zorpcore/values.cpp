// A body: uint32 length of what follows, one byte 0 or 1, the values. After 1 the values are sealed as one message.
//
// A value is one byte for its kind (the letters of Value::Kind), then
//   -  absent             nothing
//   n  int32              4 bytes
//   l  int64              8 bytes
//   b  boolean            1 byte
//   f  float32            4 bytes
//   s  text               uint32 length, the text without a NUL
//   #  credential         uint32 length, the text sealed as one message; plain in a private copy
//   i  bytes              uint32 length, the bytes
//   O  output's slot      nothing
//   v  opaque             8 bytes
//   [  array              uint32 count, one byte: n, l, b, f or v, and the elements follow packed, without their kinds;
//                         or -, and each element is a value of its own
//   {  record             the fields, each a value of its own, and a }
// A list is a record whose first field is the next record, or absent at its end.
// Numbers are little-endian. An array's element is never an array. Every token of a call format has its value, so a reply
// that has nothing to deliver carries absent ones.
#include "value_bytes.h"

#include <algorithm>

namespace zorpcore {

namespace {

// Values take far more memory than their bytes, so a body may not have more of them than this.
constexpr std::size_t max_values = 1u << 20;

class Body {
public:
    char *extend(std::size_t size)
    {
        bytes_.resize(bytes_.size() + size);
        return bytes_.data() + bytes_.size() - size;
    }
    char *data() { return bytes_.data(); }
    std::size_t size() const { return bytes_.size(); }
    Bytes take() { return std::move(bytes_); }

private:
    Bytes bytes_;
};

using BodyWriter = ValueWriter<Body>;

Value::Kind common_kind(const std::vector<Value> &items)
{
    const auto differs = [&](const Value &item) { return item.kind != items.front().kind; };
    if (items.empty() || !packed_size(items.front().kind) || std::ranges::any_of(items, differs)) return Value::Kind::absent;
    return items.front().kind;
}

void write_packed(const Value &value, BodyWriter &to)
{
    char bytes[8];
    if (value.kind == Value::Kind::float32)
        store(bytes, std::bit_cast<std::uint32_t>(value.real));
    else
        store(bytes, value.number);
    to.raw({bytes, packed_size(value.kind)});
}

bool write(const Value &value, BodyWriter &to);

bool write_items(const Value &value, BodyWriter &to)
{
    return std::ranges::all_of(value.items, [&](const Value &item) { return write(item, to); });
}

bool finish_record(const Value &record, BodyWriter &to)
{
    if (!write_items(record, to)) return false;
    to.kind(record_end);
    return true;
}

bool write(const Value &value, BodyWriter &to)
{
    switch (value.kind) {
    case Value::Kind::text:
    case Value::Kind::bytes: to.block(value.kind, value.text); return true;
    case Value::Kind::credential: return to.credential(value.text);
    case Value::Kind::record: to.kind(value.kind); return finish_record(value, to);
    case Value::Kind::list:
        for (std::size_t i = 0; i < value.items.size(); ++i) to.kind(Value::Kind::record);
        to.kind(Value::Kind::absent);
        return std::all_of(value.items.rbegin(), value.items.rend(), [&](const Value &node) { return finish_record(node, to); });
    case Value::Kind::array: {
        const Value::Kind common = common_kind(value.items);
        to.array(value.items.size(), common);
        if (common == Value::Kind::absent) return write_items(value, to);
        for (const Value &item : value.items) write_packed(item, to);
        return true;
    }
    default:
        to.kind(value.kind);
        if (packed_size(value.kind)) write_packed(value, to);
        return true;
    }
}

// Reads a whole body's values. What is malformed makes the reader fail; the values are then of no use.
class BodyReader {
public:
    BodyReader(View values, const Cipher *cipher) : from_(values), cipher_(cipher) {}

    std::optional<std::vector<Value>> read()
    {
        std::vector<Value> values;
        while (from_.ok() && !from_.at_end()) values.push_back(value(0));
        if (!from_.ok()) return std::nullopt;
        return values;
    }

private:
    Value value(int depth) { return value(from_.kind(), depth); }

    Value value(Value::Kind kind, int depth)
    {
        count(1);
        switch (kind) {
        case Value::Kind::absent:
        case Value::Kind::out: return {.kind = kind};
        case Value::Kind::text: return {.kind = kind, .text = std::string(from_.c_text())};
        case Value::Kind::bytes: return {.kind = kind, .text = std::string(from_.text())};
        case Value::Kind::credential: return Value::credential(credential());
        case Value::Kind::array: return Value::array(elements(depth));
        case Value::Kind::record: return Value::record(fields(depth + 1));
        default: return packed(kind, from_.raw(packed_size(kind)));
        }
    }

    Value packed(Value::Kind kind, View bytes)
    {
        if (bytes.empty()) from_.fail(); // an unknown kind, or the end
        switch (bytes.size()) {
        case 1: return {.kind = kind, .number = static_cast<unsigned char>(bytes[0])};
        case 4:
            if (kind == Value::Kind::float32) return Value::of(std::bit_cast<float>(load<std::uint32_t>(bytes.data())));
            return {.kind = kind, .number = load<std::int32_t>(bytes.data())};
        case 8: return {.kind = kind, .number = load<std::int64_t>(bytes.data())};
        default: return {};
        }
    }

    std::string credential()
    {
        if (!cipher_) return std::string(from_.c_text());
        const auto text = cipher_->open(from_.block());
        if (!text || std::ranges::count(*text, '\0')) {
            from_.fail();
            return {};
        }
        return {text->begin(), text->end()};
    }

    std::vector<Value> elements(int depth)
    {
        const ValueReader::Array array = from_.array();
        std::vector<Value> items;
        if (array.common == Value::Kind::absent) {
            while (from_.ok() && items.size() < array.count) {
                const Value::Kind kind = from_.kind();
                if (kind == Value::Kind::array) from_.fail();
                items.push_back(value(kind, depth));
            }
            return items;
        }
        count(array.count);
        const std::size_t size = packed_size(array.common);
        for (std::size_t at = 0; from_.ok() && at < array.packed.size(); at += size)
            items.push_back(packed(array.common, array.packed.subspan(at, size)));
        return items;
    }

    std::vector<Value> fields(int depth)
    {
        if (depth > max_depth) from_.fail();
        std::vector<Value> items;
        for (Value::Kind kind = from_.kind(); from_.ok() && kind != record_end; kind = from_.kind())
            items.push_back(value(kind, depth));
        return items;
    }

    void count(std::size_t more)
    {
        values_ += more;
        if (values_ > max_values) from_.fail();
    }

    ValueReader from_;
    const Cipher *cipher_;
    std::size_t values_ = 0;
};

} // namespace

std::optional<View> open_body(View body, const Cipher *cipher, Bytes &opened, bool &sealed)
{
    Reader from(body);
    const auto length = from.number<std::uint32_t>();
    const auto cover = from.number<std::uint8_t>();
    if (!from.ok() || length != body.size() - sizeof length || cover > 1) return std::nullopt;
    sealed = cover;
    if (!sealed) return from.rest();
    auto plain = cipher ? cipher->open(from.rest()) : std::nullopt;
    if (!plain) return std::nullopt;
    opened = std::move(*plain);
    return opened;
}

Bytes write_body(const std::vector<Value> &values, Cipher *out, bool sealed)
{
    Body body;
    body.extend(body_head);
    BodyWriter writer(body, out);
    if (!std::ranges::all_of(values, [&](const Value &value) { return write(value, writer); })) return {};
    if (!finish_body(body, out, sealed)) return {};
    return body.take();
}

std::optional<std::vector<Value>> read_body(View body, const Cipher *in, bool *sealed)
{
    Bytes opened;
    bool came_sealed = false;
    const auto values = open_body(body, in, opened, came_sealed);
    if (sealed) *sealed = came_sealed;
    if (!values) return std::nullopt;
    return BodyReader(*values, in).read();
}

} // namespace zorpcore
