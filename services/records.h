// What can be done with any record whose fields are known: show it, copy it, release it.
#pragma once

#include "services/frame.h"

namespace zorp10 {

// Writes the record's fields to the call trace; nested records too with detail bit 16. NULL writes nothing.
void dump_record(const RecordType &type, std::FILE *to, int32 indent, const void *record, int32 detail);

// A copy on the library heap that shares nothing with its source but the fields marked original. NULL for NULL, and when
// the heap has no room.
void *copy_record(const RecordType &type, const void *source);
// The same for a record, not NULL, without the rest of its list.
void *copy_node(const RecordType &type, const void *source);

// Releases the record with everything it owns, or only what it owns. NULL is harmless.
void release_record(const RecordType &type, void *record);
void release_contents(const RecordType &type, void *record);

// The values of a record's fields or of an operation's parameters, which the trace writes alike.
class Values {
public:
    Values(const RecordType &type, const void *record)
        : items_(type.fields), base_(static_cast<const char *>(record)), in_record_(true)
    {
    }
    Values(const Operation &operation, const Slot *arguments)
        : items_(operation.parameters), base_(reinterpret_cast<const char *>(arguments)), in_record_(false)
    {
    }

    const void *place(const Item &item) const
    {
        return base_ + (in_record_ ? item.offset : (&item - items_.data()) * std::ptrdiff_t{sizeof(Slot)});
    }
    int64 number(int8 index) const; // what a count or bound says: 0 behind a NULL pointer

    // The value lines of one of them.
    void write(std::FILE *to, const Item &item, int32 detail) const;

private:
    void write_absent(std::FILE *to, const Item &item) const;
    void write_elements(std::FILE *to, const Item &item, const void *array, int32 detail) const;

    std::span<const Item> items_;
    const char *base_;
    bool in_record_;
};

} // namespace zorp10
