#include "formats.h"

namespace stubgen {
namespace {

struct Value {
    char letter;
    const char *type; // in a slot
};

Value value_of(Kind kind)
{
    switch (kind) {
    case Kind::int32_:
    case Kind::uint32_:
    case Kind::enumeration: return {'n', "int32"};
    case Kind::int64_:
    case Kind::uint64_: return {'l', "int64"};
    case Kind::boolean_: return {'b', "boolean"};
    case Kind::float32_: return {'f', "float32"};
    case Kind::int8_:
    case Kind::uint8_:
    case Kind::byte: return {'i', "void *"};
    case Kind::text: return {'s', "void *"};
    case Kind::record: return {'{', "void *"};
    case Kind::session_handle: return {'n', "TessarySessionHandle *"};
    default: return {'v', "void *"};
    }
}

bool is_array(const Variable &variable) { return variable.shape == Shape::array || variable.shape == Shape::new_array; }

// On the way out: "%n", "%0#s", "%0*{", "%0n@0s". An output or a record that isn't copied only keeps its place.
std::string sent_token(const Variable &variable)
{
    if (variable.way == Way::out || variable.way == Way::out_new || variable.original) return "%O";
    const char letter = value_of(variable.kind).letter;
    if (variable.way == Way::in_out) {
        if (variable.shape != Shape::pointer || letter != 'n') throw Error(variable.place, "only a number can go both ways");
        return "%0*n";
    }
    if (variable.shape == Shape::pointer || variable.shape == Shape::pointer_to_pointer)
        throw Error(variable.place, "'" + variable.name + "' is an input behind a pointer; has it lost its mark?");
    std::string token = is_array(variable) ? "%0n@" : "%";
    if (letter == 's') token += variable.credential ? "0#" : "0";
    if (letter == '{') token += "0*";
    return token + letter;
}

// The same with "8", which asks for new storage. In an array it belongs to the elements.
std::string rebuilt_token(std::string token)
{
    if (token == "%O") return token;
    if (token == "%0*n") return "%08n";
    const std::size_t element = token.find('@') == token.npos ? 1 : token.find('@') + 1;
    return token.insert(token.find_first_not_of("0#", element), 1, '8');
}

std::string received_token(const Variable &variable, bool own_storage)
{
    const std::string letter(1, value_of(variable.kind).letter);
    const std::string text = variable.credential ? "0#" : "0";
    switch (variable.shape) {
    case Shape::buffer: return "%" + text + (own_storage ? "8s" : "s");
    case Shape::pointer: return letter == "s" ? "%" + text + "8s" : letter == "{" ? "%08*{" : "%0" + letter;
    case Shape::array: return "%0n@" + (letter != "s" ? letter : text + (own_storage ? "8*s" : "s"));
    case Shape::new_array:
        if (letter == "s") return "%0n@" + text + "8*s";
        return letter == "{" && !variable.record_values ? "%0n@08**{" : "%0n@8" + letter;
    default: return "%0" + letter; // the caller's own record or session
    }
}

std::string slot(int index) { return "a[" + std::to_string(index) + "]"; }
std::string read_as(int index, const char *type) { return slot(index) + ".as<" + type + ">()"; }
std::string storage(int index) { return slot(index) + ".where()"; }
std::string session_number(int index) { return read_as(index, "TessarySessionHandle *") + "->session_id"; }

const std::string unused = "unused.where()"; // in place of what the call doesn't take from its copy

void add(Format &format, const std::string &token, const std::string &argument)
{
    format.text += token;
    format.arguments += ", " + argument;
}

void add(Format &format, const std::string &token, const Variable &variable, const std::string &argument,
         const std::string &count)
{
    add(format, token, argument);
    if (token == "%O") return;
    if (is_array(variable)) format.arguments += ", 1, " + count;
    if (variable.record) format.arguments += ", g_" + variable.type + "_fmt, g_" + variable.type + "_offsets";
}

bool runs_in_session(const Operation &operation)
{
    return operation.carrier >= 0 && operation.parameters[operation.carrier].kind == Kind::session_handle;
}

// Calls visit(index, parameter, the parameter's count) for all that the formats tell of.
template <class Visitor>
void visit_in_wire_order(const Operation &operation, Visitor visit)
{
    for (int i = static_cast<int>(operation.parameters.size()); i-- > 0;) {
        const Variable &parameter = operation.parameters[i];
        if (i == operation.carrier || parameter.kind == Kind::ticket) continue;
        visit(i, parameter, parameter.count_index < 0 ? nullptr : &operation.parameters[parameter.count_index]);
    }
}

Format reply(const Operation &operation, bool own_storage)
{
    Format format;
    if (operation.returns != "void") add(format, "%n", "result");
    visit_in_wire_order(operation, [&](int i, const Variable &variable, const Variable *) {
        if (variable.way == Way::in) return;
        // The decoder takes the address of a pointer to the caller's array. Texts get an array of their own first.
        const bool in_place = variable.shape == Shape::array && variable.kind != Kind::text;
        std::string token = received_token(variable, own_storage);
        // Here an answer that isn't there is refused.
        if (own_storage && variable.required && !is_array(variable)) token.erase(1, 1);
        add(format, token, variable, in_place ? storage(i) : read_as(i, "void *"), read_as(variable.count_index, "void *"));
    });
    return format;
}

// FNV-1a with 128 bits.
std::string fingerprint(const std::string &text)
{
    using Number = unsigned __int128;
    constexpr Number prime = Number{0x1000000} << 64 | 0x13b;
    Number hash = Number{0x6c62272e07bb0142} << 64 | 0x62b821756295c58d;
    for (const unsigned char c : text) hash = (hash ^ c) * prime;
    std::string digits;
    for (int shift = 124; shift >= 0; shift -= 4) digits += "0123456789abcdef"[static_cast<int>(hash >> shift) & 15];
    return digits;
}

} // namespace

Format request(const Operation &operation)
{
    Format format;
    visit_in_wire_order(operation, [&](int i, const Variable &variable, const Variable *count) {
        const bool is_value = variable.shape == Shape::value && variable.way == Way::in;
        const bool is_session = is_value && variable.kind == Kind::session_handle;
        // Only a private copy meets a negative count. It keeps the count, and no element.
        const std::string length = count && count->way == Way::in_out ? "count_behind(" + slot(variable.count_index) + ")"
                                                                      : read_as(variable.count_index, "int32");
        add(format, sent_token(variable), variable,
            is_session ? session_number(i) : read_as(i, is_value ? value_of(variable.kind).type : "void *"),
            "std::max(0, " + length + ")");
    });
    if (runs_in_session(operation)) add(format, "%n", session_number(operation.carrier));
    return format;
}

Format rebuild(const Operation &operation)
{
    Format format;
    visit_in_wire_order(operation, [&](int i, const Variable &variable, const Variable *) {
        const std::string token = rebuilt_token(sent_token(variable));
        const bool is_replaced = variable.way == Way::in && !variable.original && variable.kind != Kind::session_handle;
        const std::string place = is_replaced ? storage(i) : unused;
        add(format, token, variable, token == "%O" ? place + ", " + place : place, "nullptr"); // a count has its own token
    });
    if (runs_in_session(operation)) add(format, "%8n", unused);
    return format;
}

Format reply(const Operation &operation) { return reply(operation, false); }
Format received(const Operation &operation) { return reply(operation, true); }

Format layout(const Record &record)
{
    const auto offset = [&](const std::string &field) { return "offsetof(" + record.name + ", " + field + ")"; };
    Format format{"", "sizeof(" + record.name + ")"};
    for (auto field = record.fields.rbegin(); field != record.fields.rend(); ++field) {
        add(format, sent_token(*field), offset(field->name));
        if (is_array(*field)) format.arguments += ", 1, " + offset(field->count);
        if (field->record) format.arguments += ", int64(g_" + field->type + "_fmt), int64(g_" + field->type + "_offsets)";
    }
    return format;
}

std::string call_fingerprint(const Operation &operation) { return fingerprint(operation.name); }
std::string interface_fingerprint(const Operation &operation)
{
    return fingerprint(operation.family + ' ' + operation.name + ' ' + request(operation).text + ' ' + reply(operation).text);
}

bool needs_copy(const Operation &operation)
{
    return operation.carrier >= 0 && std::ranges::any_of(operation.parameters, [](const Variable &variable) {
               const bool is_behind_pointer = is_array(variable) || variable.kind == Kind::text || variable.kind == Kind::record;
               return variable.way == Way::in && !variable.original && is_behind_pointer;
           });
}

} // namespace stubgen
