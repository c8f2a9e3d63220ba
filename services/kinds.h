// What a parameter of an operation or a field of a record can be. The build tool writes its tables in these terms.
#pragma once

#include <cstdint>

namespace zorp10 {

enum class Kind : std::uint8_t {
    int32_,
    uint32_,
    enumeration,
    int64_,
    uint64_,
    boolean_,
    float32_,
    int8_, // this one and the next two only in arrays
    uint8_,
    byte,          // char
    text,          // char *
    record,        // a pointer to a record; in an array with record_values the records themselves
    server_handle, // this and what follows can't be sent to a server as it is
    session_handle,
    ticket,
    opaque,   // void *
    callback, // and an input that points to a handle pointer: not printable
};

enum class Shape : std::uint8_t {
    value,
    pointer,            // to one value: int32 *, char **, TessaryKey **
    pointer_to_pointer, // TessaryDiscoveredQuarn ***
    buffer,             // the caller's text buffer
    array,              // the caller's array
    new_array,          // a pointer to an array that the library allocates
};

enum class Way : std::uint8_t { in, out, in_out, out_new };

} // namespace zorp10
