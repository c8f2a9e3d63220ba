// Call formats: from a format and its C arguments to the values of a body, and back. The bytes are told in values.cpp.
//
// A format is a row of tokens: "%", modifiers, the letter of a kind of value; "%0n@" in front of them makes a counted array.
//   0  the value may be absent     8  it goes into new storage
//   #  the text is a credential    *  one pointer more leads to it
// A record's descriptor has a format too, and a table: the record's size, then for each token the field's offset; behind an
// array's also 1 and the offset of its count, and behind a record's the format and table of its type.

#include <algorithm>
#include <cstdarg>
#include <memory_resource>
#include <utility>

#include "cipher_state.h"
#include "value_bytes.h"

namespace {

using namespace zorpcore;
using Kind = Value::Kind;

struct Token {
    Kind kind{};
    bool counted = false;  // an array of such values
    bool optional = false; // "0"
    bool fresh = false;    // "8"
    int stars = 0;
};

class Format {
public:
    explicit Format(const char *text) : at_(text) {}

    // False at the end, and at what isn't a token: then the format isn't finished.
    bool next(Token &token)
    {
        if (*at_ != '%') return false;
        token = {};
        ++at_;
        if (at_[0] == '0' && at_[1] == 'n' && at_[2] == '@') {
            token.counted = true;
            at_ += 3;
        }
        token.optional = skip('0');
        const bool credential = skip('#');
        token.fresh = skip('8');
        while (skip('*')) ++token.stars;
        if (!*at_ || !std::strchr("nlbfsivO{", *at_)) return false;
        token.kind = credential ? Kind::credential : static_cast<Kind>(*at_);
        ++at_;
        return true;
    }
    bool finished() const { return !*at_; }

private:
    bool skip(char modifier)
    {
        if (*at_ != modifier) return false;
        ++at_;
        return true;
    }

    const char *at_;
};

bool is_text(const Token &token) { return token.kind == Kind::text || token.kind == Kind::credential; }

struct Descriptor {
    const char *format = nullptr;
    const int64 *table = nullptr;

    std::size_t size() const { return static_cast<std::size_t>(table[0]); }
};

// What a value of this kind takes in memory.
std::size_t size_in_memory(const Token &token, const Descriptor &record)
{
    if (token.stars || is_text(token)) return sizeof(void *);
    if (token.kind == Kind::record) return record.size();
    return token.kind == Kind::bytes ? 1 : packed_size(token.kind);
}

struct Field {
    Token token;
    int64 offset = 0;
    int64 count_offset = 0; // of an array
    Descriptor record;
};

class Fields {
public:
    explicit Fields(const Descriptor &record) : format_(record.format), at_(record.table + 1) {}

    bool next(Field &field)
    {
        if (!format_.next(field.token)) return false;
        field.offset = *at_++;
        if (field.token.counted) {
            field.count_offset = at_[1];
            at_ += 2;
        }
        if (field.token.kind == Kind::record) {
            field.record = {reinterpret_cast<const char *>(at_[0]), reinterpret_cast<const int64 *>(at_[1])};
            at_ += 2;
        }
        return true;
    }

private:
    Format format_;
    const int64 *at_;
};

// The variadic arguments behind a format.
struct Arguments {
    std::va_list list;

    template <class Type>
    Type next()
    {
        return va_arg(list, Type);
    }
    Descriptor descriptor()
    {
        const auto *const format = next<const char *>();
        return {format, next<const int64 *>()};
    }
};

template <class Type>
Type at(const char *place)
{
    Type value;
    std::memcpy(&value, place, sizeof value);
    return value;
}

template <class Type>
void put(void *place, Type value)
{
    std::memcpy(place, &value, sizeof value);
}

// Bytes that grow on the core's heap.
class Block {
public:
    Block() = default;
    Block(const Block &) = delete;
    Block &operator=(Block &&other) noexcept
    {
        std::swap(bytes_, other.bytes_);
        std::swap(size_, other.size_);
        std::swap(room_, other.room_);
        return *this;
    }
    ~Block() { tessary_core_free(bytes_); }

    char *extend(std::size_t size)
    {
        if (size > room_ - size_) grow(size_ + size);
        size_ += size;
        return bytes_ + size_ - size;
    }
    char *data() { return bytes_; }
    std::size_t size() const { return size_; }
    char *release() { return std::exchange(bytes_, nullptr); }

private:
    void grow(std::size_t needed)
    {
        // A little more than needed, since a few numbers tend to follow a large buffer.
        const std::size_t room = std::max(2 * room_, needed + 256);
        auto *const grown = needed > protocol::max_payload ? nullptr : tessary_core_realloc(bytes_, static_cast<int32>(room));
        if (!grown) throw std::bad_alloc();
        bytes_ = static_cast<char *>(grown);
        room_ = room;
    }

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
            arguments.next<int>();
            const int count = arguments.next<int>();
            array(token, elements, count, token.kind == Kind::record ? arguments.descriptor() : Descriptor{}, 0);
        } else if (token.stars || is_text(token) || token.kind == Kind::opaque || token.kind == Kind::out) {
            const auto *const pointer = arguments.next<const void *>();
            const Descriptor record = token.kind == Kind::record ? arguments.descriptor() : Descriptor{};
            value(token, reinterpret_cast<const char *>(&pointer), record, 0);
        } else if (token.kind == Kind::int64) {
            const auto number = arguments.next<int64>();
            value(token, reinterpret_cast<const char *>(&number), {}, 0);
        } else if (token.kind == Kind::float32) {
            const auto number = static_cast<float32>(arguments.next<double>());
            value(token, reinterpret_cast<const char *>(&number), {}, 0);
        } else {
            const auto number = arguments.next<int>();
            value(token, reinterpret_cast<const char *>(&number), {}, 0);
        }
    }

    // The value at a place in memory.
    void value(const Token &token, const char *place, const Descriptor &record, int depth)
    {
        for (int i = 0; i < token.stars && place; ++i) place = at<const char *>(place);
        if (!place) return absent(token);
        switch (token.kind) {
        case Kind::text:
        case Kind::credential: return text(token, at<const char *>(place));
        case Kind::record: return fields(record, place, depth + 1);
        case Kind::out: return to_.kind(Kind::out);
        case Kind::opaque: ok_ = ok_ && private_copy_; break;
        case Kind::bytes: ok_ = false; break; // only in arrays
        default: break;
        }
        to_.kind(token.kind);
        to_.raw({place, packed_size(token.kind)});
    }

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

    void array(const Token &token, const char *elements, int64 count, const Descriptor &record, int depth)
    {
        if (count < 0) ok_ = false;
        if (!ok_) return;
        if (!elements) return to_.kind(Kind::absent);
        const auto size = size_in_memory(token, record);
        const View all(elements, static_cast<std::size_t>(count) * size);
        if (token.kind == Kind::bytes) return to_.block(Kind::bytes, all);
        const bool packed = !token.stars && packed_size(token.kind);
        to_.array(static_cast<std::size_t>(count), packed ? token.kind : Kind::absent);
        if (packed) return to_.raw(all);
        for (std::size_t i = 0; ok_ && i < all.size(); i += size) value(token, elements + i, record, depth);
    }

    void fields(const Descriptor &record, const char *place, int depth)
    {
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

// Where decoded values go until the whole reply is known to fit, in room on the stack that suffices for most replies.
class Staging {
public:
    std::pmr::memory_resource *room() { return &room_; }

private:
    std::array<std::byte, 4096> bytes_;
    std::pmr::monotonic_buffer_resource room_{bytes_.data(), bytes_.size()};
};

// The blocks that a decoder has taken from the heap; they are released again unless somebody keeps them.
class Blocks {
public:
    explicit Blocks(std::pmr::memory_resource *room) : blocks_(room) { blocks_.reserve(64); }
    Blocks(const Blocks &) = delete;
    ~Blocks() { release(0); }

    char *take(std::size_t size)
    {
        blocks_.push_back(nullptr);
        blocks_.back() = size > protocol::max_payload ? nullptr : tessary_core_malloc(static_cast<int32>(size));
        if (!blocks_.back()) throw std::bad_alloc();
        return static_cast<char *>(blocks_.back());
    }
    std::size_t count() const { return blocks_.size(); }
    void release(std::size_t from)
    {
        for (std::size_t i = from; i < blocks_.size(); ++i) tessary_core_free(blocks_[i]);
        blocks_.resize(from);
    }
    std::span<void *const> all() const { return blocks_; }
    void keep() { blocks_.clear(); }

private:
    std::pmr::vector<void *> blocks_;
};

// Reads values into memory. What doesn't fit makes the reader fail; then nothing that was read is of use.
class Decoder {
public:
    Decoder(View values, const Cipher *cipher, Blocks &blocks, std::pmr::memory_resource *room)
        : from_(values), cipher_(cipher), blocks_(blocks), lengths_(room)
    {
    }

    bool at_end() const { return from_.at_end(); }

    // False when it is absent; a pointer is NULL then, and everything else stays as it was.
    bool value(const Token &token, char *place, const Descriptor &record, int depth)
    {
        const Kind kind = from_.kind();
        if (kind == Kind::absent && token.optional) {
            if (token.stars || is_text(token)) put<void *>(place, nullptr);
            return false;
        }
        if (kind != token.kind) {
            from_.fail();
            return false;
        }
        for (int star = token.stars; star > 0; --star) {
            char *const block = blocks_.take(star > 1 ? sizeof(void *) : size_in_memory({.kind = kind}, record));
            put(place, block);
            place = block;
        }
        switch (kind) {
        case Kind::text: put(place, text(from_.c_text())); break;
        case Kind::credential: put(place, cipher_ ? open(from_.block()) : text(from_.c_text())); break;
        case Kind::record: fields(record, place, depth + 1); break;
        case Kind::out: break;
        case Kind::opaque:
            if (cipher_) from_.fail(); // a pointer from outside
            [[fallthrough]];
        default: copy(place, from_.raw(packed_size(kind)));
        }
        return true;
    }

    // The array's elements, packed ones as they stand in the reply.
    ValueReader::Array elements(const Token &token)
    {
        const Kind kind = from_.kind();
        if (kind == Kind::absent) return {};
        if (token.kind == Kind::bytes && kind == Kind::bytes) {
            const View bytes = from_.block();
            return {static_cast<std::uint32_t>(bytes.size()), kind, bytes};
        }
        const Kind common = !token.stars && packed_size(token.kind) ? token.kind : Kind::absent;
        if (kind != Kind::array || token.kind == Kind::bytes) from_.fail();
        const ValueReader::Array array = from_.array();
        if (array.count && array.common != common) from_.fail();
        return array;
    }

    // An array in new storage, NULL when it has no elements. Gives its length.
    std::uint32_t new_array(const Token &token, char *place, const Descriptor &record, int depth)
    {
        const ValueReader::Array array = elements(token);
        put<void *>(place, nullptr);
        if (!from_.ok() || !array.count) return 0;
        const std::size_t size = size_in_memory(token, record);
        if (array.common == Kind::absent && array.count > from_.left() / least_bytes(token, record)) from_.fail();
        if (!from_.ok()) return 0;
        char *const block = blocks_.take(array.count * size);
        put(place, block);
        copy(block, array.packed);
        if (array.packed.empty())
            for (std::size_t i = 0; from_.ok() && i < array.count; ++i) value(token, block + i * size, record, depth);
        return array.count;
    }

private:
    static void copy(char *to, View bytes)
    {
        if (!bytes.empty()) std::memcpy(to, bytes.data(), bytes.size());
    }

    // The fewest bytes that an element takes. Records side by side need their memory even when they are empty.
    static std::size_t least_bytes(const Token &token, const Descriptor &record)
    {
        if (token.stars || token.kind != Kind::record) return 1;
        return 2 + static_cast<std::size_t>(std::ranges::count(std::string_view(record.format), '%'));
    }

    char *text(std::string_view text)
    {
        char *const block = blocks_.take(text.size() + 1);
        copy(block, text);
        block[text.size()] = 0;
        return block;
    }

    char *open(View sealed)
    {
        if (sealed.size() < Cipher::overhead) {
            from_.fail();
            return nullptr;
        }
        const std::size_t size = sealed.size() - Cipher::overhead;
        char *const block = blocks_.take(size + 1);
        if (!cipher_->open(sealed, block) || std::memchr(block, 0, size)) from_.fail();
        block[size] = 0;
        return block;
    }

    void fields(const Descriptor &record, char *place, int depth)
    {
        if (depth > max_depth) from_.fail();
        if (!from_.ok()) return;
        std::memset(place, 0, record.size());
        const std::size_t first = lengths_.size();
        Fields fields(record);
        Field field;
        while (from_.ok() && fields.next(field)) {
            if (!field.token.counted)
                value(field.token, place + field.offset, field.record, depth);
            else if (const auto length = new_array(field.token, place + field.offset, field.record, depth))
                lengths_.push_back({field.count_offset, length});
        }
        if (from_.kind() != record_end) from_.fail();
        // A record may lack an array whatever its count, but those that it has must have that length.
        for (std::size_t i = first; i < lengths_.size(); ++i)
            if (at<int32>(place + lengths_[i].count_offset) != static_cast<int64>(lengths_[i].length)) from_.fail();
        lengths_.resize(first);
    }

    struct Length {
        int64 count_offset;
        std::uint32_t length;
    };

    ValueReader from_;
    const Cipher *cipher_;
    Blocks &blocks_;
    std::pmr::vector<Length> lengths_; // of the arrays in the records that are being read
};

// Where the values of one reply or private copy are to go. They are staged, and delivered when all of them fit.
class Outputs {
public:
    explicit Outputs(bool rebuild) : rebuild_(rebuild), blocks_(staging_.room()), outputs_(staging_.room())
    {
        outputs_.reserve(16);
    }

    bool collect(const char *text, Arguments &arguments)
    {
        Format format(text);
        Token token;
        bool fits = true;
        while (format.next(token)) {
            // How long a caller's text buffer is isn't told here, so texts only go into new storage.
            if (is_text(token) && !token.fresh) fits = false;
            collect(token, arguments);
        }
        return fits && format.finished();
    }

    bool read(const char *buffer, bool encrypted, const Cipher *cipher)
    {
        if (!buffer) return false;
        const View body(buffer, sizeof(std::uint32_t) + load<std::uint32_t>(buffer));
        bool sealed = false;
        const auto values = open_body(body, cipher, opened_, sealed);
        if (!values || (encrypted && !sealed)) return false;
        Decoder decoder(*values, cipher, blocks_, staging_.room());
        for (Output &output : outputs_) stage(output, decoder);
        return decoder.at_end() && counts_agree();
    }

    // For a rebuild, lists what deliver will hand out.
    void list(void **allocations) const
    {
        if (blocks_.all().empty()) return;
        if (!*allocations) *allocations = new Allocations;
        auto &all = *static_cast<Allocations *>(*allocations);
        all.insert(all.end(), blocks_.all().begin(), blocks_.all().end());
    }

    void deliver()
    {
        for (const Output &output : outputs_)
            if (output.there && output.target) deliver(output);
        blocks_.keep();
    }

    void refuse() const
    {
        if (result_) *result_ = TESSARY_RESULT_PROTOCOL_ERROR;
        for (const Output &output : outputs_)
            if (output.target && output.token.fresh && output.is_pointer()) put<void *>(output.target, nullptr);
    }

    using Allocations = std::vector<void *>;

private:
    struct Output {
        Token token;
        Descriptor record{};
        void *target = nullptr;
        int32 *count = nullptr; // of an array
        bool there = false;
        std::uint32_t length = 0;    // of an array
        std::array<char, 8> value{}; // as it goes to the target; of a caller's array the elements' place in the reply

        bool is_pointer() const { return token.counted || token.stars || is_text(token); }
        bool in_callers_array() const { return token.counted && !token.fresh; }
        bool in_callers_record() const { return token.kind == Kind::record && !token.counted && !token.fresh; }
    };

    void collect(Token token, Arguments &arguments)
    {
        Output output;
        output.target = arguments.next<void *>();
        if (token.kind == Kind::out) {
            arguments.next<void *>();
            output.target = nullptr;
        }
        if (token.counted) {
            arguments.next<int>();
            output.count = arguments.next<int32 *>();
        }
        if (token.kind == Kind::record) output.record = arguments.descriptor();
        if (outputs_.empty() && token.kind == Kind::int32 && !token.optional && !token.fresh)
            result_ = static_cast<int32 *>(output.target);

        // From here on the stars are the pointers between the place and the value. Arrays of pointers to records come with
        // one star in a rebuild and two in a reply, texts with none and one.
        const bool single_record = token.kind == Kind::record && !token.counted;
        const bool new_number = token.fresh && token.optional && packed_size(token.kind) && !token.counted;
        if (token.counted || is_text(token)) token.stars = token.kind == Kind::record && token.stars;
        if (new_number || (single_record && !token.stars)) token.stars = 1;
        output.token = token;
        outputs_.push_back(output);
    }

    // As its result says, once that is staged. Such a reply may lack all the rest.
    bool call_failed() const { return result_ && at<int32>(outputs_.front().value.data()) != TESSARY_RESULT_OK; }

    void stage(Output &output, Decoder &decoder)
    {
        const std::size_t before = blocks_.count();
        char *const place = output.value.data();
        if (call_failed()) output.token.optional = true;
        if (output.in_callers_array()) {
            const ValueReader::Array array = decoder.elements(output.token);
            output.length = array.count;
            output.there = true;
            put(place, array.packed.data());
        } else if (output.token.counted) {
            output.length = decoder.new_array(output.token, place, output.record, 0);
            output.there = true;
        } else {
            output.there = decoder.value(output.token, place, output.record, 0) || output.token.fresh;
        }
        if (!output.target) blocks_.release(before);
    }

    // An array has the length that its count says, also a negative one, which some calls return. Where no token tells the
    // count, the array does.
    bool counts_agree()
    {
        const std::size_t size = outputs_.size();
        for (std::size_t i = 0; i < size; ++i) {
            const Output array = outputs_[i];
            // A private copy may have a NULL array beside any count, as its caller had.
            if (!array.count || (rebuild_ && !array.length)) continue;
            if (const Output *const count = count_of(array)) {
                if (std::max<int64>(at<int32>(count->value.data()), 0) != array.length) return false;
            } else {
                Output told{.token = {.kind = Kind::int32}, .target = array.count, .there = true};
                put(told.value.data(), array.length);
                outputs_.push_back(told);
            }
        }
        for (Output &output : outputs_)
            if (output.in_callers_array()) limit(output);
        return true;
    }

    Output *count_of(const Output &array)
    {
        for (Output &output : outputs_)
            if (output.target == array.count && output.there && output.token.kind == Kind::int32 && !output.is_pointer())
                return &output;
        return nullptr;
    }

    // A caller's array has room for as many elements as its count says on entry.
    void limit(Output &array)
    {
        const bool room = array.count && array.target && at<void *>(static_cast<char *>(array.target));
        array.length = std::min(array.length, static_cast<std::uint32_t>(room ? std::max(*array.count, 0) : 0));
        if (!array.count) return;
        char *const count = count_of(array)->value.data();
        put(count, std::min(at<int32>(count), static_cast<int32>(array.length)));
    }

    void deliver(const Output &output) const
    {
        const char *const value = output.value.data();
        if (output.in_callers_array()) {
            if (output.length)
                std::memcpy(at<void *>(static_cast<char *>(output.target)), at<const char *>(value),
                            output.length * size_in_memory(output.token, {}));
        } else if (output.in_callers_record()) {
            std::memcpy(output.target, at<const void *>(value), output.record.size());
            tessary_core_free(at<void *>(value));
        } else {
            std::memcpy(output.target, value, output.is_pointer() ? sizeof(void *) : packed_size(output.token.kind));
        }
    }

    bool rebuild_;
    int32 *result_ = nullptr;
    Bytes opened_;
    Staging staging_;
    Blocks blocks_;
    std::pmr::vector<Output> outputs_;
};

// Without a state the cipher is NULL. A state without a cipher can't be used: credentials would go out readable.
bool find_cipher(zorpcore_cipher *state, Cipher *&cipher)
{
    cipher = state ? static_cast<CipherState *>(state)->cipher.get() : nullptr;
    return !state || cipher;
}

int32 encode(int32 encrypted, zorpcore_cipher *out, char **buffer, const char *format, Arguments &arguments)
{
    *buffer = nullptr;
    Cipher *cipher = nullptr;
    if (!find_cipher(out, cipher)) return ZORPCORE_MALFORMED;
    try {
        Block body;
        body.extend(body_head);
        if (!Encoder(body, cipher).encode(format, arguments) || !finish_body(body, cipher, encrypted)) return ZORPCORE_MALFORMED;
        const auto length = static_cast<int32>(body.size());
        *buffer = body.release();
        return length;
    } catch (const std::bad_alloc &) {
        return ZORPCORE_MALFORMED;
    }
}

int32 decode(void **allocations, int32 encrypted, zorpcore_cipher *in, const char *buffer, const char *format,
             Arguments &arguments)
{
    Outputs outputs(allocations);
    Cipher *cipher = nullptr;
    try {
        if (outputs.collect(format, arguments) && find_cipher(in, cipher) && outputs.read(buffer, encrypted, cipher)) {
            if (allocations) outputs.list(allocations);
            outputs.deliver();
            return 0;
        }
    } catch (const std::bad_alloc &) {
    }
    outputs.refuse();
    return ZORPCORE_MALFORMED;
}

} // namespace

int32 trpc_client_trpc_sprintf(int32, int32 encrypted, zorpcore_cipher *out, char **buffer, const char *format, ...)
{
    Arguments arguments;
    va_start(arguments.list, format);
    const int32 length = encode(encrypted, out, buffer, format, arguments);
    va_end(arguments.list);
    return length;
}

int32 trpc_client_trpc_sscanf(int32, int32 encrypted, zorpcore_cipher *in, const char *buffer, const char *format, ...)
{
    Arguments arguments;
    va_start(arguments.list, format);
    const int32 code = decode(nullptr, encrypted, in, buffer, format, arguments);
    va_end(arguments.list);
    return code;
}

int32 trpc_client_trpc_sscanf_with_alloc_tail(void **allocations, int32, int32 encrypted, zorpcore_cipher *in, const char *buffer,
                                              const char *format, ...)
{
    Arguments arguments;
    va_start(arguments.list, format);
    const int32 code = decode(allocations, encrypted, in, buffer, format, arguments);
    va_end(arguments.list);
    return code;
}

void trpc_client_trpc_sscanf_free_allocs(void **allocations)
{
    const std::unique_ptr<Outputs::Allocations> all(static_cast<Outputs::Allocations *>(std::exchange(*allocations, nullptr)));
    if (!all) return;
    for (void *const block : *all) tessary_core_free(block);
}
