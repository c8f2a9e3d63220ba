// What the marked headers declare, and what follows from it.
#pragma once

#include <algorithm>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "services/kinds.h"

namespace stubgen {

struct Place {
    std::string file;
    int line = 0;
};

struct Error : std::runtime_error {
    Error(const Place &place, const std::string &message)
        : std::runtime_error(place.file + ":" + std::to_string(place.line) + ": " + message)
    {
    }
};

struct Enumeration {
    struct Value {
        std::string name;
        std::string number;
        std::string description; // as C string literals
    };
    Place place;
    std::string family;
    std::string name;
    std::string type; // as it is written where it is used: a tag without a typedef needs "enum" before it
    std::vector<Value> values;
};

struct Record;

using zorp10::Kind;
using zorp10::Shape;
using zorp10::Way;

// A parameter of an operation or a field of a record.
struct Variable {
    Place place;
    std::string name;
    std::string declaration; // as the trace prints it
    std::string prototype;   // as the compiler takes it
    std::string type;        // "char" of "char **name"
    int stars = 0;           // 2 of "char **name"
    bool function = false;

    Shape shape = Shape::value;
    Way way = Way::in;
    std::string count; // the names of its sisters
    std::string bound;
    std::string size;
    bool credential = false;
    bool masked = false;
    bool original = false;
    bool carrier = false;
    bool required = false;
    bool whole = false;
    bool wide = false;

    // Known once all headers are read.
    Kind kind = Kind::opaque;
    const Enumeration *enumeration = nullptr;
    const Record *record = nullptr;
    bool record_values = false;
    int count_index = -1;
    int bound_index = -1;
};

struct Record {
    Place place;
    std::string family;
    std::string name;
    std::vector<Variable> fields;
    bool crosses_wire = false;
};

struct Operation {
    enum class Body { remote, client, version, local, lookup };

    Place place;
    std::string family;
    std::string name;         // in the trace and on the wire
    std::string layer_prefix; // before the names of its functions
    std::string returns;
    Body body = Body::remote;
    std::set<std::string> marks;    // how it is called: "once", "push"
    std::string job_step = "none";  // what it does to a print job: "pushes"
    std::string lookup;             // what a lookup tells of an enumeration's value: "name" or "description"
    std::string supplied;           // what a body does that the frame supplies: "copy" or "release"
    std::set<std::string> variants; // where that one departs from the common answers: "one_node"
    std::vector<Variable> parameters;
    int carrier = -1;
    int other_session = -1;

    bool is_physical() const { return !layer_prefix.empty(); }
    bool runs_on_ticket() const { return body != Body::local && body != Body::lookup; }
};

struct Family {
    std::string name;
    std::string major;
    std::string minor;
};

struct Model {
    std::vector<std::string> headers; // as they are included
    std::vector<Family> families;
    std::vector<Enumeration> enumerations;
    std::vector<Record> records;
    std::vector<Record> handles; // and tickets: records that have a kind of their own
    std::vector<Operation> operations;
    std::vector<Operation> plain_functions; // those whose body the frame supplies; they have no layers
};

template <class Named>
auto find(Named &all, const std::string &name)
{
    const auto found = std::ranges::find(all, name, [](const auto &one) { return one.name; });
    return found == all.end() ? nullptr : &*found;
}

// Once all headers are read: finds the kind of every variable and the handle that carries each call.
void resolve(Model &model);

} // namespace stubgen
