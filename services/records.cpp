#include "services/records.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>

namespace zorp10 {
namespace {

constexpr int64 shown_elements = 512; // of one array
constexpr int32 nested_records = 16;  // a detail bit
constexpr int32 nested_indent = 6;

template <class T = void *>
T load(const void *place)
{
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}
void store(void *place, const void *pointer) { std::memcpy(place, &pointer, sizeof pointer); }

// The field that chains records of one type to a list. Lists may be long, so they are walked rather than recursed into.
const Item *link_of(const RecordType &type)
{
    const Item &last = type.fields.back();
    return last.kind == Kind::record && last.shape == Shape::value && last.record == &type ? &last : nullptr;
}

// --- Trace lines.

const char *record_name(const Item &item)
{
    switch (item.kind) {
    case Kind::record: return item.record->name;
    case Kind::server_handle: return "TessaryServerHandle";
    case Kind::session_handle: return "TessarySessionHandle";
    case Kind::ticket: return "TessaryNBTicket";
    default: return nullptr;
    }
}

void write_name(std::FILE *to, const Item &item, const char *stars)
{
    std::fprintf(to, *stars || record_name(item) ? "    (%s%s)" : "    %s%s", stars, item.name);
}

void write_number(std::FILE *to, int32 value) { std::fprintf(to, "%d (0x%x)\n", value, value); }
void write_number(std::FILE *to, uint32 value) { std::fprintf(to, "%u (0x%x)\n", value, value); }
void write_number(std::FILE *to, int64 value) { std::fprintf(to, "%ld (0x%lx)\n", value, value); }
void write_number(std::FILE *to, uint64 value) { std::fprintf(to, "%lu (0x%lx)\n", value, value); }
void write_number(std::FILE *to, float32 value) // with a point, whatever locale the application has set
{
    std::array<char, 32> text{};
    std::to_chars(text.begin(), text.end(), value, std::chars_format::general, 6);
    std::fprintf(to, "%s\n", text.data());
}

void write_text(std::FILE *to, const Item &item, const char *text, int64 bound)
{
    int length = text && item.size > 0 ? item.size : -1; // a body may have left the caller's buffer as it was
    if (text && item.bound >= 0) length = static_cast<int>(std::clamp<int64>(bound, 0, INT_MAX));
    if (item.masked)
        std::fputs("\"********\"\n", to);
    else
        std::fprintf(to, "\"%.*s\"\n", length, text ? text : "(null)");
}

void write_enumerator(std::FILE *to, const Item &item, int32 value)
{
    const EnumType::Value *const known = find(*item.enumeration, value);
    std::fprintf(to, "%d (%s)\n", value, known ? known->name : "(null)");
}

void write_record(std::FILE *to, const Item &item, const void *record, int32 detail)
{
    std::fprintf(to, "%p <struct %s>\n", record, record_name(item));
    if (item.kind == Kind::ticket) {
        const int64 id = nb_ticket_id(static_cast<const TessaryNBTicket *>(record));
        std::fprintf(to, "%*s    nbt->ID=%ld (0x%lX)\n", nested_indent, "", id, id);
    } else if (item.kind == Kind::record && detail & nested_records) {
        dump_record(*item.record, to, nested_indent, record, detail);
    }
}

// What follows the name: one value, with everything behind it.
void write_value(std::FILE *to, const Item &item, const void *place, int32 detail, int64 bound = 0)
{
    std::fputs(" = ", to);
    switch (item.kind) {
    case Kind::int32_: return write_number(to, load<int32>(place));
    case Kind::uint32_: return write_number(to, load<uint32>(place));
    case Kind::int64_: return write_number(to, load<int64>(place));
    case Kind::uint64_: return write_number(to, load<uint64>(place));
    case Kind::int8_: return write_number(to, int32{load<int8>(place)});
    case Kind::uint8_:
    case Kind::boolean_: return write_number(to, uint32{load<uint8>(place)});
    case Kind::enumeration: return write_enumerator(to, item, load<int32>(place));
    case Kind::float32_: return write_number(to, load<float32>(place));
    case Kind::byte: {
        const auto value = load<uint8>(place);
        std::fprintf(to, "%c (%02x) (0x%d)\n", tessary_printable_char(value), value, value);
        return;
    }
    case Kind::text: return write_text(to, item, load<const char *>(place), bound);
    case Kind::opaque: std::fprintf(to, "%p\n", load(place)); return;
    case Kind::callback: std::fputs("<cannot print this data type (16)>\n", to); return;
    default: write_record(to, item, item.record_values ? place : load(place), detail);
    }
}

// Of the first bytes of a wide text, how many come before the end of its terminating character.
int64 within_wide_text(const void *text, int64 bytes)
{
    for (int64 at = 0; at < bytes; at += sizeof(int32))
        if (load<int32>(static_cast<const char *>(text) + at) == 0) return std::min<int64>(bytes, at + sizeof(int32));
    return bytes;
}

// --- Ownership.

bool owns(const Item &item)
{
    return !item.original && (item.kind == Kind::text || item.kind == Kind::record || item.kind == Kind::server_handle);
}

// Copies what the pointer at one place owns to another. False when the heap has no room.
bool copy_owned(const Item &item, void *to, const void *from)
{
    void *const source = load(from);
    void *copy = nullptr;
    if (item.kind == Kind::text)
        copy = tessary_core_strdup(static_cast<const char *>(source));
    else if (item.kind == Kind::record)
        copy = copy_record(*item.record, source);
    else if (source)
        tessary_duplicateTessaryServerHandle(reinterpret_cast<TessaryServerHandle **>(&copy),
                                             static_cast<TessaryServerHandle *>(source));
    store(to, copy);
    return copy || !source;
}

void release_owned(const Item &item, const void *place)
{
    void *const pointer = load(place);
    if (item.kind == Kind::text)
        tessary_core_free(pointer);
    else if (item.kind == Kind::record)
        release_record(*item.record, pointer);
    else if (pointer)
        tessary_freeTessaryServerHandle(static_cast<TessaryServerHandle *>(pointer));
}

bool copy_array(const Item &item, void *to, const void *from, int64 count)
{
    const char *const source = load<const char *>(from);
    if (!source || count <= 0) return true;
    const int32 size = width(item.kind);
    auto *const copy = static_cast<char *>(tessary_core_calloc(static_cast<int32>(count), size));
    store(to, copy);
    if (!copy) return false;
    if (!owns(item)) {
        std::memcpy(copy, source, static_cast<std::size_t>(count * size));
        return true;
    }
    for (int64 i = 0; i < count; ++i)
        if (!copy_owned(item, copy + i * size, source + i * size)) return false;
    return true;
}

} // namespace

int64 Values::number(int8 index) const
{
    if (index < 0) return 0;
    const Item &item = items_[static_cast<std::size_t>(index)];
    const void *at = place(item);
    if (item.shape == Shape::pointer && !(at = load(at))) return 0;
    return item.kind == Kind::int64_ ? load<int64>(at) : load<int32>(at);
}

void Values::write_absent(std::FILE *to, const Item &item) const
{
    if (!in_record_)
        std::fprintf(to, "    %s = NULL\n", item.name);
    else if (item.shape == Shape::value || item.kind == Kind::record)
        std::fprintf(to, "    s->%s = NULL\n", item.name);
}

void Values::write_elements(std::FILE *to, const Item &item, const void *array, int32 detail) const
{
    const int64 count = number(item.count);
    const bool given = item.shape == Shape::array;
    if (!array || (given && item.kind == Kind::record && count > 0 && !load(array))) {
        std::fprintf(to, "    *(%s%s) = NULL\n", in_record_ ? "s->" : "", item.name);
        return;
    }
    const int64 size = item.record_values ? item.record->size : width(item.kind);
    int64 shown = std::min(count, shown_elements);
    if (item.wide) shown = within_wide_text(array, shown);
    for (int64 i = 0; i < shown; ++i) {
        write_name(to, item, given || item.record_values ? "" : "*");
        std::fprintf(to, "[%d]", static_cast<int32>(i));
        write_value(to, item, static_cast<const char *>(array) + i * size, detail);
    }
    if (shown == shown_elements) std::fputs("    <stopped dumping large array after 512 elements>\n", to);
}

void Values::write(std::FILE *to, const Item &item, int32 detail) const
{
    const void *const at = place(item);
    const bool single = item.shape == Shape::value || item.shape == Shape::buffer || item.kind == Kind::callback;
    if (single && !record_name(item) && item.kind != Kind::opaque) {
        write_name(to, item, "");
        write_value(to, item, at, detail, number(item.bound));
        return;
    }
    const void *const pointer = load(at);
    if (!pointer) return write_absent(to, item);
    if (single) {
        write_name(to, item, "");
        write_value(to, item, at, detail);
    } else if (item.shape == Shape::array) {
        write_elements(to, item, pointer, detail);
    } else if (item.shape == Shape::new_array) {
        write_elements(to, item, load(pointer), detail);
    } else {
        // A list shows its first record, if it has one.
        const bool twice = item.shape == Shape::pointer_to_pointer;
        const void *const first = twice ? load(pointer) : pointer;
        if (!first || (item.bound >= 0 && number(item.bound) <= 0)) return;
        write_name(to, item, twice ? "**" : "*");
        write_value(to, item, first, detail);
    }
}

void dump_record(const RecordType &type, std::FILE *to, int32 indent, const void *record, int32 detail)
{
    const Item *const link = link_of(type);
    while (record) {
        const Values values(type, record);
        for (const Item &field : type.fields) {
            std::fprintf(to, "%*s  %s  (UNKNOWN_DIRECTION)\n", indent, "", field.declaration);
            values.write(to, field, &field == link ? detail & ~nested_records : detail);
        }
        record = link && detail & nested_records ? load(values.place(*link)) : nullptr;
        indent = nested_indent;
    }
}

void *copy_node(const RecordType &type, const void *source)
{
    auto *const copy = static_cast<char *>(tessary_core_malloc(type.size));
    if (!copy) return nullptr;
    std::memcpy(copy, source, static_cast<std::size_t>(type.size));
    for (const Item &field : type.fields)
        if (field.shape == Shape::array || owns(field)) store(copy + field.offset, nullptr);

    const Values values(type, source);
    const Item *const link = link_of(type);
    for (const Item &field : type.fields) {
        void *const to = copy + field.offset;
        const void *const from = values.place(field);
        bool copied = true;
        if (field.shape == Shape::array)
            copied = copy_array(field, to, from, values.number(field.count));
        else if (owns(field) && &field != link)
            copied = copy_owned(field, to, from);
        if (!copied) {
            release_record(type, copy);
            return nullptr;
        }
    }
    return copy;
}

void *copy_record(const RecordType &type, const void *source)
{
    const Item *const link = link_of(type);
    void *list = nullptr;
    void *end = &list;
    while (source) {
        void *const copy = copy_node(type, source);
        if (!copy) {
            release_record(type, list);
            return nullptr;
        }
        store(end, copy);
        if (!link) break;
        end = static_cast<char *>(copy) + link->offset;
        source = load(Values(type, source).place(*link));
    }
    return list;
}

void release_contents(const RecordType &type, void *record)
{
    if (!record) return;
    const Values values(type, record);
    for (const Item &field : type.fields) {
        void *const place = static_cast<char *>(record) + field.offset;
        if (field.shape == Shape::array) {
            auto *const array = load<char *>(place);
            const int64 count = array && owns(field) ? values.number(field.count) : 0;
            for (int64 i = 0; i < count; ++i) release_owned(field, array + i * width(field.kind));
            tessary_core_free(array);
        } else if (owns(field)) {
            release_owned(field, place);
        } else {
            continue;
        }
        store(place, nullptr);
    }
}

void release_record(const RecordType &type, void *record)
{
    const Item *const link = link_of(type);
    while (record) {
        void *next = nullptr;
        if (link) {
            void *const place = static_cast<char *>(record) + link->offset;
            next = load(place);
            store(place, nullptr);
        }
        release_contents(type, record);
        tessary_core_free(record);
        record = next;
    }
}

} // namespace zorp10
