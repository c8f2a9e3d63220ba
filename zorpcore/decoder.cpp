#include "formats.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

namespace {

using namespace zorpcore;
using namespace zorpcore::formats;

// The blocks that a decoder has taken from the heap; they are released again unless it keeps them.
class Blocks {
public:
    Blocks(std::pmr::memory_resource *room, std::size_t largest) : blocks_(room), largest_(largest) { blocks_.reserve(64); }
    Blocks(const Blocks &) = delete;
    ~Blocks() { release(0); }

    char *take(std::size_t size)
    {
        blocks_.push_back(nullptr);
        blocks_.back() = size > largest_ ? nullptr : tessary_core_malloc(static_cast<int32>(size));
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
    std::size_t largest_;
};

// Reads values into memory. What doesn't fit makes the reader fail; then nothing that was read is of use.
class Decoder {
public:
    Decoder(View values, const Cipher *cipher, Blocks &blocks, std::pmr::memory_resource *room)
        : from_(values), cipher_(cipher), blocks_(blocks), lengths_(room)
    {
    }

    bool at_end() const { return from_.at_end(); }
    bool next_is_absent() const { return ValueReader(from_).kind() == Kind::absent; }

    // False when it is absent; a pointer is NULL then, a record all zeros, and everything else stays as it was.
    bool value(const Token &token, char *place, const Descriptor &record, int depth)
    {
        const Kind kind = from_.kind();
        if (kind == Kind::absent && token.optional) {
            if (token.stars || is_text(token) || token.kind == Kind::record) std::memset(place, 0, size_in_memory(token, record));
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
        case Kind::record: whole_record(record, place, depth + 1); break;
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
        const Kind common = is_packed(token) ? token.kind : Kind::absent;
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
        const bool packed = array.common != Kind::absent;
        const std::size_t least = packed ? 0 : least_bytes(token, record);
        if (array.count * least > from_.left() - std::min(from_.left(), promised_)) from_.fail();
        if (!from_.ok()) return 0;
        char *const block = blocks_.take(array.count * size);
        put(place, block);
        if (packed) {
            copy(block, array.packed);
            return array.count;
        }
        promised_ += array.count * least;
        for (std::size_t i = 0; from_.ok() && i < array.count; ++i) {
            promised_ -= least;
            value(token, block + i * size, record, depth);
        }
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
        if (token.stars || token.optional || token.kind != Kind::record) return 1;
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

    void whole_record(const Descriptor &record, char *place, int depth)
    {
        if (depth > max_depth) from_.fail();
        Fields behind_first(record);
        if (Field first; behind_first.next(first) && is_link(first, record))
            list(record, first.offset, behind_first, place, depth);
        else
            fill(record, Fields(record), place, depth);
    }

    static bool is_link(const Field &field, const Descriptor &record)
    {
        const Token &token = field.token;
        return token.kind == Kind::record && token.optional && token.stars == 1 && !token.counted &&
               field.record.table == record.table;
    }

    // A list travels node within node, each link ahead of the other fields. So all its nodes begin at once, and then end from
    // the last to the first. However long it is, it is one level of nesting, and a node gets memory only when its fields are due.
    void list(const Descriptor &record, int64 link, const Fields &others, char *head, int depth)
    {
        std::size_t nodes = 1;
        Kind kind;
        while ((kind = from_.kind()) == Kind::record) ++nodes;
        if (kind != Kind::absent) from_.fail();
        for (char *next = nullptr; from_.ok() && nodes > 0; --nodes) {
            char *const node = nodes > 1 ? blocks_.take(record.size()) : head;
            fill(record, others, node, depth);
            put(node + link, std::exchange(next, node));
        }
    }

    // Reads these fields and the record's end.
    void fill(const Descriptor &record, Fields fields, char *place, int depth)
    {
        if (!from_.ok()) return;
        std::memset(place, 0, record.size());
        const std::size_t first = lengths_.size();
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
    std::size_t promised_ = 0;         // bytes that the elements still to come take at least, so no array counts on them twice
};

// What had a place and didn't come.
struct Lacks {
    bool number = false;
    bool count = false; // such a number that counts an array
};

// Where the values of one reply or private copy are to go. They are staged, and delivered when all of them fit.
class Outputs {
public:
    explicit Outputs(bool rebuild) : rebuild_(rebuild), blocks_(&room_, size_limit(rebuild)), outputs_(&room_)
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
            add(token, arguments);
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
        Decoder decoder(*values, cipher, blocks_, &room_);
        for (Output &output : outputs_) stage(output, decoder);
        return decoder.at_end() && counts_agree();
    }

    Lacks lacks() const
    {
        Lacks lacks;
        for (const Output &number : outputs_) {
            if (number.there || !number.target || number.is_pointer() || number.token.kind == Kind::record) continue;
            const auto is_counted = [&](const Output &array) { return array.count == number.target; };
            if (std::ranges::any_of(outputs_, [&](const Output &array) { return is_counted(array) && array.sent; })) continue;
            lacks.number = true;
            if (std::ranges::any_of(outputs_, is_counted)) lacks.count = true;
        }
        return lacks;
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
        bool sent = false;           // an array, which is there as an empty one otherwise
        std::uint32_t length = 0;    // of an array
        std::array<char, 8> value{}; // as it goes to the target; of a caller's array the elements' place in the reply

        bool is_pointer() const { return token.counted || token.stars || is_text(token); }
        bool in_callers_array() const { return token.counted && !token.fresh; }
        bool in_callers_record() const { return token.kind == Kind::record && !token.counted && !token.fresh; }
    };

    // How many pointers stand between the place and the value. The stars tell it only in part: an array of pointers to
    // records has one in a rebuild and two in a reply, and a caller's own record, which has none, is staged as a new one.
    static int pointers(const Token &token)
    {
        if (is_text(token)) return 0;
        if (token.kind == Kind::record) return token.counted ? token.stars > 0 : std::max(token.stars, 1);
        return token.fresh && token.optional && !token.counted;
    }

    void add(Token token, Arguments &arguments)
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

        token.stars = pointers(token);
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
        output.sent = output.token.counted && !decoder.next_is_absent();
        if (output.in_callers_array()) {
            const ValueReader::Array array = decoder.elements(output.token);
            output.length = array.count;
            output.there = true;
            put(place, array.packed.data());
        } else if (output.token.counted) {
            output.length = decoder.new_array(output.token, place, output.record, 0);
            output.there = true;
        } else {
            output.there =
                decoder.value(output.token, place, output.record, 0) || output.token.fresh || output.in_callers_record();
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
                if (!array.length && (!array.target || call_failed())) continue; // not asked for, or refused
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

    // A caller's array has room for as many elements as its count says on entry. Then the count tells how many are in it,
    // so it can't be negative.
    void limit(Output &array)
    {
        const bool room = array.count && array.target && at<void *>(static_cast<char *>(array.target));
        array.length = std::min(array.length, static_cast<std::uint32_t>(room ? std::max(*array.count, 0) : 0));
        if (Output *const count = count_of(array))
            put(count->value.data(), std::clamp(at<int32>(count->value.data()), 0, static_cast<int32>(array.length)));
    }

    void deliver(const Output &output) const
    {
        const char *const value = output.value.data();
        if (output.in_callers_array()) {
            if (output.length)
                std::memcpy(at<void *>(static_cast<char *>(output.target)), at<const char *>(value),
                            output.length * size_in_memory(output.token, {}));
        } else if (output.in_callers_record()) {
            void *const record = at<void *>(value);
            if (record)
                std::memcpy(output.target, record, output.record.size());
            else
                std::memset(output.target, 0, output.record.size());
            tessary_core_free(record);
        } else {
            std::memcpy(output.target, value, output.is_pointer() ? sizeof(void *) : packed_size(output.token.kind));
        }
    }

    bool rebuild_;
    int32 *result_ = nullptr;
    Bytes opened_;
    // What is known only until the reply is delivered; the stack has room for nearly all of them.
    std::array<std::byte, 4096> stack_;
    std::pmr::monotonic_buffer_resource room_{stack_.data(), stack_.size()};
    Blocks blocks_;
    std::pmr::vector<Output> outputs_;
};

thread_local Lacks lacked;

int32 decode(void **allocations, int32 encrypted, zorpcore_cipher *in, const char *buffer, const char *format,
             Arguments &arguments)
{
    Outputs outputs(allocations);
    Cipher *cipher = nullptr;
    try {
        if (outputs.collect(format, arguments) && find_cipher(in, cipher) && outputs.read(buffer, encrypted, cipher)) {
            if (allocations) outputs.list(allocations);
            outputs.deliver();
            lacked = outputs.lacks();
            return 0;
        }
    } catch (const std::bad_alloc &) {
    }
    outputs.refuse();
    return ZORPCORE_MALFORMED;
}

} // namespace

int32 trpc_client_trpc_sscanf(int32, int32 encrypted, zorpcore_cipher *in, const char *buffer, const char *format, ...)
{
    Arguments arguments;
    va_start(arguments.list, format);
    const int32 code = decode(nullptr, encrypted, in, buffer, format, arguments);
    va_end(arguments.list);
    return code;
}

int32 trpc_client_trpc_sscanf_lacked_number(void) { return lacked.number; }
int32 trpc_client_trpc_sscanf_lacked_count(void) { return lacked.count; }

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
