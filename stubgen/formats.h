// The call formats, and the arguments that belong to their tokens. Values stand in reverse declared order, without the
// handle that carries the call and without tickets; a session's number comes last.
#pragma once

#include "model.h"

namespace stubgen {

struct Format {
    std::string text;
    std::string arguments; // each with a comma before it
};

Format request(const Operation &operation); // also of the private copy of the inputs
Format rebuild(const Operation &operation); // of the inputs from that copy
Format reply(const Operation &operation);
// The same reply as the library reads it: texts for a caller's buffers carry no size, so they get storage of their own.
Format received(const Operation &operation);
Format layout(const Record &record); // with the table of offsets as its arguments

// Whether a caller could change an input before the call is through.
bool needs_copy(const Operation &operation);

// By these a client and a server compare a call and its interface: 32 hexadecimal digits each.
std::string call_fingerprint(const Operation &operation);
std::string interface_fingerprint(const Operation &operation);

} // namespace stubgen
