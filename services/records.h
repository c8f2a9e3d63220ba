// What can be done with any record whose fields are known: show it, copy it, release it.
#pragma once

#include "services/frame.h"

namespace zorp10 {

// Writes the record's fields to the call trace; nested records too with detail bit 16. NULL writes nothing.
void dump_record(const RecordType &type, std::FILE *to, int32 indent, const void *record, int32 detail);

// A copy on the library heap that shares nothing with its source. NULL for NULL, and when the heap has no room.
void *copy_record(const RecordType &type, const void *source);

// Releases the record with everything it owns, or only what it owns. NULL is harmless.
void release_record(const RecordType &type, void *record);
void release_contents(const RecordType &type, void *record);

} // namespace zorp10
