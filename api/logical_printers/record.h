// A logical printer's record, and the path keys that lead into it. At each level the text before the first '/' names the first
// entry with that key, and the rest goes on in the entry's nested list. An empty component is a key like any other.
#pragma once

#include "api/shared/attributes.h"

namespace zorp10::lp {

struct Record {
    using List = Owned<TessaryAttributes, freeTessaryAttributes>;

    List list;

    // One remote call, without trace or repetition. After result 0 there is a list.
    TessaryResult read(TessarySessionHandle *session, const char *name);
};

std::optional<Attribute> entry_at(const TessaryAttributes *list, std::string_view path);

// NULL: there is no such entry, or it has none.
const char *value_at(const TessaryAttributes *list, std::string_view path);
const TessaryAttributes *nested_at(const TessaryAttributes *list, std::string_view path);

// The entry at a path, to be changed. What is missing of the path is added to the ends of its lists, with nothing but its key.
// Throws for a path that is deeper than a record can be.
class Leaf {
public:
    Leaf(TessaryAttributes &root, std::string_view path);

    // Each leaves the rest of the entry as it is.
    Leaf &set_value(const char *value); // a copy, or none
    Leaf &set_nested(AttributeList nested);
    Leaf &set_locked(bool locked);

private:
    TessaryAttributes *list_;
    int32 index_;
};

// At every level an empty list becomes NULL, and any other has all four arrays.
AttributeList deep_copy(const TessaryAttributes *list);

constexpr const char *yes_or_no(bool yes) { return yes ? "yes" : "no"; }

// Any other spelling means no, and so does a missing entry or value.
bool says_yes(const TessaryAttributes *list, std::string_view path);

} // namespace zorp10::lp
