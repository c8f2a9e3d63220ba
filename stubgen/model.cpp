#include "model.h"

#include <map>

namespace stubgen {
namespace {

const std::map<std::string, Kind> simple_types = {
    {"int32", Kind::int32_},     {"uint32", Kind::uint32_},   {"int64", Kind::int64_}, {"uint64", Kind::uint64_},
    {"boolean", Kind::boolean_}, {"float32", Kind::float32_}, {"int8", Kind::int8_},   {"uint8", Kind::uint8_}};
const std::map<std::string, Kind> pointer_types = {{"char", Kind::text},
                                                   {"void", Kind::opaque},
                                                   {"TessaryServerHandle", Kind::server_handle},
                                                   {"TessarySessionHandle", Kind::session_handle},
                                                   {"TessaryNBTicket", Kind::ticket}};

class Resolver {
public:
    Resolver(const Model &model, std::vector<Variable> &sisters) : model_(model), sisters_(sisters) {}

    void resolve()
    {
        for (Variable &variable : sisters_) {
            const int level = kind_and_level(variable);
            if (!is_array(variable))
                variable.shape = shape(variable, level);
            else if (level != 0)
                fail(variable, "an array can't have such elements");
            variable.count_index = index_of(variable, variable.count);
            variable.bound_index = index_of(variable, variable.bound);
        }
        for (const Variable &variable : sisters_) check_marks(variable);
    }

private:
    static bool is_array(const Variable &variable)
    {
        return variable.shape == Shape::array || variable.shape == Shape::new_array;
    }
    [[noreturn]] static void fail(const Variable &variable, const std::string &message)
    {
        throw Error(variable.place, "'" + variable.name + "': " + message);
    }

    // The level tells how many pointers lead to the value: 0 for a text (char *) or a record (TessaryAttributes *).
    int kind_and_level(Variable &variable) const
    {
        if (variable.function) {
            variable.kind = Kind::callback;
            return 0;
        }
        if (const auto found = simple_types.find(variable.type); found != simple_types.end()) {
            variable.kind = found->second;
            return variable.stars;
        }
        if ((variable.enumeration = find(model_.enumerations, variable.type))) {
            variable.kind = Kind::enumeration;
            return variable.stars;
        }
        if (const auto found = pointer_types.find(variable.type); found != pointer_types.end()) {
            variable.kind = found->second;
        } else {
            variable.record = find(model_.records, variable.type);
            variable.kind = Kind::record;
            if (!variable.record) fail(variable, "unknown type '" + variable.type + "'");
        }
        const bool bare = variable.stars == 0 && is_array(variable);
        if (bare && variable.kind == Kind::text) variable.kind = Kind::byte;
        if (bare && variable.kind == Kind::record) variable.record_values = true;
        return bare ? 0 : variable.stars - 1;
    }

    static Shape shape(Variable &variable, int level)
    {
        const bool is_list = variable.kind == Kind::server_handle && level == 1 && variable.way == Way::in;
        if (is_list) variable.kind = Kind::callback; // nothing that could be shown or copied either
        const bool only_in_arrays = variable.kind == Kind::int8_ || variable.kind == Kind::uint8_;
        const int deepest = variable.kind == Kind::record ? 2 : variable.kind == Kind::opaque ? 0 : 1;
        if (only_in_arrays || level < 0 || level > deepest)
            fail(variable, "'" + variable.declaration + "' is nothing that a call can take");
        if (is_list) return Shape::value;
        if (level > 0) return level == 2 ? Shape::pointer_to_pointer : Shape::pointer;
        return variable.kind == Kind::text && variable.way != Way::in ? Shape::buffer : Shape::value;
    }

    // A mark that would be without effect is a promise that nobody keeps.
    void check_marks(const Variable &variable) const
    {
        const bool is_callers_array = variable.shape == Shape::array;
        const bool is_filled = variable.way == Way::out && (is_callers_array || variable.shape == Shape::buffer);
        const bool takes_text = is_filled && variable.kind == Kind::text;
        if (variable.credential && variable.kind != Kind::text) fail(variable, "only a text can be enciphered");
        if (takes_text && variable.size.empty()) fail(variable, "a text buffer needs ZORP_SIZE");
        if (variable.whole && !takes_text) fail(variable, "only a caller's text buffer can be ZORP_WHOLE");
        if (variable.wide && variable.kind != Kind::byte) fail(variable, "only an array of bytes can be ZORP_WIDE");
        if (is_filled && is_callers_array && sisters_[variable.count_index].way != Way::in_out)
            fail(variable, "the count of an array that is filled must go both ways");

        // The ticket goes both ways.
        const bool is_output = variable.way != Way::in && variable.kind != Kind::server_handle;
        const bool can_be_required = is_array(variable) ? is_callers_array : is_output || variable.function;
        if (variable.required && !can_be_required) fail(variable, "ZORP_REQUIRED means nothing here");
    }

    int index_of(const Variable &variable, const std::string &sister) const
    {
        if (sister.empty()) return -1;
        const Variable *const found = find(sisters_, sister);
        if (!found) fail(variable, "there is no '" + sister + "'");
        return static_cast<int>(found - sisters_.data());
    }

    const Model &model_;
    std::vector<Variable> &sisters_;
};

// The first parameter says where a call runs, unless one of two sessions is marked.
void find_carrier(Operation &operation)
{
    const auto marked = std::ranges::find(operation.parameters, true, &Variable::carrier);
    if (marked != operation.parameters.end()) {
        operation.carrier = static_cast<int>(marked - operation.parameters.begin());
        operation.other_session = 0;
    } else if (!operation.parameters.empty()) {
        const Kind first = operation.parameters[0].kind;
        if (first == Kind::server_handle || first == Kind::session_handle) operation.carrier = 0;
    }
}

// What the frame relies on.
void check(const Operation &operation)
{
    const auto &parameters = operation.parameters;
    if (operation.runs_on_ticket() && (parameters.empty() || parameters.back().kind != Kind::ticket))
        throw Error(operation.place, "'" + operation.name + "' needs ZORP_TICKET at its end");
    if (operation.body != Operation::Body::remote) return;
    if (operation.carrier < 0) throw Error(operation.place, "'" + operation.name + "' needs a handle that carries the call");
    for (const Variable &parameter : parameters) {
        const bool is_sent = parameter.kind <= Kind::record || parameter.kind == Kind::session_handle;
        const bool stays = parameter.kind == Kind::ticket || &parameter == &parameters[operation.carrier];
        if (parameter.original || !(is_sent || stays))
            throw Error(parameter.place, "'" + parameter.name + "' can't be sent to a server");
    }
}

bool can_cross_wire(const Variable &field) { return field.kind <= Kind::record && (!field.record || field.record->crosses_wire); }

// Records hold each other, so each is taken to cross the wire until one of its fields can't.
void find_wire_records(std::vector<Record> &records)
{
    for (Record &record : records) record.crosses_wire = true;
    for (bool changed = true; changed;) {
        changed = false;
        for (Record &record : records)
            if (record.crosses_wire && !std::ranges::all_of(record.fields, can_cross_wire)) {
                record.crosses_wire = false;
                changed = true;
            }
    }
}

} // namespace

void resolve(Model &model)
{
    const auto is_handle = [](const Record &record) { return pointer_types.contains(record.name); };
    std::ranges::copy_if(model.records, std::back_inserter(model.handles), is_handle);
    std::erase_if(model.records, is_handle);
    for (Record &record : model.records) Resolver(model, record.fields).resolve();
    find_wire_records(model.records);
    for (Operation &function : model.plain_functions) Resolver(model, function.parameters).resolve();
    for (Operation &operation : model.operations) {
        if (!find(model.families, operation.family))
            throw Error(operation.place, "no operation tells the version of the family " + operation.family);
        Resolver(model, operation.parameters).resolve();
        find_carrier(operation);
        check(operation);
    }
}

} // namespace stubgen
