// What a request or reply carries, value by value. Every value names its type on the wire, so it can be read without the
// call's format: that is how servers and tests look at it. The format-driven operations of zorpcore.h speak the same bytes.
//
// A body is: uint32 length of what follows, one byte 0 (plain) or 1 (the rest is sealed), then the values.
#pragma once

#include "cipher.h"

namespace zorpcore {

inline constexpr int max_depth = 64; // deeper nesting is refused; to the decoder of formats a list is one level

struct Value {
    enum class Kind : char {
        absent = '-',
        int32 = 'n',
        int64 = 'l',
        boolean = 'b',
        float32 = 'f',
        text = 's',
        credential = '#', // a text, sealed by itself
        bytes = 'i',
        out = 'O',    // the slot of an output; absent when the caller has no place for it
        opaque = 'v', // a pointer; only in private copies, which never leave the process
        array = '[',
        record = '{',
        list = '>' // only for writing: records without their link, which travel one within the other
    };

    Kind kind = Kind::absent;
    std::int64_t number = 0;  // int32, int64, boolean, opaque
    float real = 0;           // float32
    std::string text{};       // text, credential, bytes
    std::vector<Value> items{}; // array, record, list

    static Value none() { return {}; }
    static Value of(std::int32_t value) { return {.kind = Kind::int32, .number = value}; }
    static Value of(std::int64_t value) { return {.kind = Kind::int64, .number = value}; }
    static Value of(bool value) { return {.kind = Kind::boolean, .number = value}; }
    static Value of(float value) { return {.kind = Kind::float32, .real = value}; }
    static Value of(std::string_view value) { return {.kind = Kind::text, .text = std::string(value)}; }
    static Value of(const char *value) { return value ? of(std::string_view(value)) : none(); }
    static Value credential(std::string_view value) { return {.kind = Kind::credential, .text = std::string(value)}; }
    static Value bytes(View value) { return {.kind = Kind::bytes, .text = {value.begin(), value.end()}}; }
    static Value array(std::vector<Value> items) { return {.kind = Kind::array, .items = std::move(items)}; }
    static Value record(std::vector<Value> items) { return {.kind = Kind::record, .items = std::move(items)}; }
    static Value list(std::vector<Value> nodes) { return {.kind = Kind::list, .items = std::move(nodes)}; }
};

// A whole body. Without a cipher credentials stand as plain texts, as in a private copy. Empty on failure.
Bytes write_body(const std::vector<Value> &values, Cipher *out, bool sealed);
// Nothing for anything malformed, and for a body or credential that the cipher doesn't open. On the way back the cipher
// seals again what came sealed, which is what sealed tells.
std::optional<std::vector<Value>> read_body(View body, const Cipher *in, bool *sealed = nullptr);

} // namespace zorpcore
