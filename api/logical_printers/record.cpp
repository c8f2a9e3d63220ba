#include "api/logical_printers/record.h"

#include <stdexcept>

#include "api/shared/outcome.h"
#include "api/shared/texts.h"

namespace zorp10::lp {
namespace {

// No deeper record could be sent, and releasing one takes stack for every level.
constexpr std::ptrdiff_t most_levels = 64;

// Takes the first component off a path that has several.
std::optional<std::string_view> take_level(std::string_view &path)
{
    const std::size_t slash = path.find('/');
    if (slash == path.npos) return std::nullopt;
    return std::exchange(path, path.substr(slash + 1)).substr(0, slash);
}

template <class T>
void make_room(T *&array, int32 used, int32 wanted)
{
    if (array && wanted == used) return;
    T *const wider = allocate<T>(static_cast<std::size_t>(wanted));
    std::ranges::copy(elements(array, used), wider);
    dispose(std::exchange(array, wider));
}

// The index of the key's entry. Afterwards the list has all four arrays, which one from a server may lack. It can be released
// wherever the heap gives out.
int32 find_or_add(TessaryAttributes &list, std::string_view key)
{
    const std::optional<Attribute> found = first_entry(&list, key);
    const int32 used = list.num_attributes = Entries(&list).size();
    const int32 wanted = found ? used : used + 1;
    make_room(list.keys, used, wanted);
    make_room(list.values, used, wanted);
    make_room(list.locked, used, wanted);
    make_room(list.subattrs, used, wanted);
    if (found) return found->index;
    list.keys[used] = new_text(key).release();
    return list.num_attributes++;
}

} // namespace

// A missing record is not an empty one: written back, that would wipe all settings.
TessaryResult Record::read(TessarySessionHandle *session, const char *name)
{
    const TessaryResult result = trpc_blocking_LP_getAttributes(session, name, list.out(), nullptr);
    return with_output(result, list.get());
}

std::optional<Attribute> entry_at(const TessaryAttributes *list, std::string_view path)
{
    while (const auto key = take_level(path)) {
        const std::optional<Attribute> level = first_entry(list, *key);
        if (!level) return std::nullopt;
        list = level->nested;
    }
    return first_entry(list, path);
}

const char *value_at(const TessaryAttributes *list, std::string_view path)
{
    return entry_at(list, path).value_or(Attribute{}).value;
}

const TessaryAttributes *nested_at(const TessaryAttributes *list, std::string_view path)
{
    return entry_at(list, path).value_or(Attribute{}).nested;
}

Leaf::Leaf(TessaryAttributes &root, std::string_view path) : list_(&root)
{
    if (std::ranges::count(path, '/') >= most_levels) throw std::length_error("its path key is too deep");
    while (const auto key = take_level(path)) {
        const int32 level = find_or_add(*list_, *key);
        TessaryAttributes *&nested = list_->subattrs[level];
        if (!nested) nested = new_record<TessaryAttributes>().release();
        list_ = nested;
    }
    index_ = find_or_add(*list_, path);
}

Leaf &Leaf::set_value(const char *value)
{
    dispose(std::exchange(list_->values[index_], copy_of(value).release()));
    return *this;
}

Leaf &Leaf::set_nested(AttributeList nested)
{
    dispose(std::exchange(list_->subattrs[index_], nested.release()));
    return *this;
}

Leaf &Leaf::set_locked(bool locked)
{
    list_->locked[index_] = locked;
    return *this;
}

AttributeList deep_copy(const TessaryAttributes *list)
{
    ListBuilder entries;
    for (const Attribute entry : Entries(list)) entries.add(entry.key, entry.value, false, deep_copy(entry.nested));
    AttributeList copy = entries.finish_unless_empty();
    if (copy) std::ranges::copy(elements(list->locked, copy->num_attributes), copy->locked); // the bytes, not just their truth
    return copy;
}

bool says_yes(const TessaryAttributes *list, std::string_view path) { return are_equal(value_at(list, path), yes_or_no(true)); }

} // namespace zorp10::lp
