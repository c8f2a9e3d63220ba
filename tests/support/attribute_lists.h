// Between the library's attribute lists and those that tests can write down, compare and print.
#pragma once

#include <memory>

#include <zorp10/misc.h>

#include "attributes.h"

using printserver::Attributes;

// Nothing for NULL. A NULL key becomes an empty one.
std::optional<Attributes> attributes_of(const TessaryAttributes *list);

// A list on the library's heap, released with its owner: an input made from Attributes, or the place for an output.
class AttributeList {
public:
    AttributeList() = default;
    explicit AttributeList(const Attributes &attributes);
    ~AttributeList() { freeTessaryAttributes(list_); }
    AttributeList(const AttributeList &) = delete;

    operator TessaryAttributes *() const { return list_; }
    TessaryAttributes **out(); // releases what it held
    std::optional<Attributes> read() const { return attributes_of(list_); }

private:
    TessaryAttributes *list_ = nullptr;
};
