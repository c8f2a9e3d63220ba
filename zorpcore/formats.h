// Call formats: a row of tokens that tells what a call's variadic arguments are. encoder.cpp turns arguments into the values
// of a body, decoder.cpp turns them back; the bytes are told in values.cpp.
//
// A token is "%", modifiers, and the letter of a kind of value; with "%0n@" in place of "%" it is a counted array.
//   0  the value may be absent     8  it goes into new storage
//   #  the text is a credential    *  one pointer more leads to it
// A record's descriptor has a format too, and a table: the record's size, then for each token the field's offset; behind an
// array's also 1 and the offset of its count, and behind a record's the format and table of its type.
#pragma once

#include <cstdarg>

#include "cipher_state.h"
#include "value_bytes.h"

namespace zorpcore::formats {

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

inline bool is_text(const Token &token) { return token.kind == Kind::text || token.kind == Kind::credential; }

// An array of such values is one block of them.
inline bool is_packed(const Token &token) { return !token.stars && packed_size(token.kind); }

struct Descriptor {
    const char *format = nullptr;
    const int64 *table = nullptr;

    std::size_t size() const { return static_cast<std::size_t>(table[0]); }
};

// What a value of this kind takes in memory.
inline std::size_t size_in_memory(const Token &token, const Descriptor &record)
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

// A connection's cipher, or none for a private copy. False for a state that has lost it: without it credentials would be
// readable.
inline bool find_cipher(zorpcore_cipher *state, Cipher *&cipher)
{
    cipher = state ? static_cast<CipherState *>(state)->cipher.get() : nullptr;
    return !state || cipher;
}

} // namespace zorpcore::formats
