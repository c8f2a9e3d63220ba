#include "tables.h"

#include "copies.h"
#include "formats.h"
#include "text.h"

namespace stubgen {
namespace {

using Body = Operation::Body;

const char *name_of(Kind kind)
{
    static const char *const names[] = {"int32_",        "uint32_",        "enumeration", "int64_", "uint64_", "boolean_",
                                        "float32_",      "int8_",          "uint8_",      "byte",   "text",    "record",
                                        "server_handle", "session_handle", "ticket",      "opaque", "callback"};
    return names[static_cast<int>(kind)];
}
const char *name_of(Shape shape)
{
    static const char *const names[] = {"value", "pointer", "pointer_to_pointer", "buffer", "array", "new_array"};
    return names[static_cast<int>(shape)];
}
const char *name_of(Way way)
{
    static const char *const names[] = {"in", "out", "in_out", "out_new"};
    return names[static_cast<int>(way)];
}
const char *name_of(Body body)
{
    static const char *const names[] = {"remote", "client", "version", "local", "local"};
    return names[static_cast<int>(body)];
}

const char *returns_of(const Operation &operation)
{
    for (const auto &[type, name] : {std::pair{"void", "nothing"},
                                     {"TessaryResult", "result"},
                                     {"int32", "number"},
                                     {"void *", "pointer"},
                                     {"char *", "text"}})
        if (operation.returns == type) return name;
    throw Error(operation.place, "an operation can't return '" + operation.returns + "'");
}

std::string items(const std::string &array, const std::vector<Variable> &variables, const std::string &record = "")
{
    std::string text = "static const Item " + array + "[] = {\n";
    for (const Variable &variable : variables) {
        text += fill(R"(    {.name = "@name@", .declaration = "@declaration@", .kind = @kind@, .shape = @shape@, .way = @way@)",
                     {{"name", variable.name},
                      {"declaration", variable.declaration},
                      {"kind", name_of(variable.kind)},
                      {"shape", name_of(variable.shape)},
                      {"way", name_of(variable.way)}});
        text += when(variable.enumeration, ", .enumeration = &enum_" + variable.type);
        text += when(variable.record, ", .record = &record_" + variable.type);
        text += when(!record.empty(), ", .offset = offsetof(" + record + ", " + variable.name + ")");
        text += when(variable.count_index >= 0, ", .count = " + std::to_string(variable.count_index));
        text += when(variable.bound_index >= 0, ", .bound = " + std::to_string(variable.bound_index));
        text += when(!variable.size.empty(), ", .size = " + variable.size);
        text += when(variable.record_values, ", .record_values = true");
        text += when(variable.required, ", .required = true");
        text += when(variable.whole, ", .whole = true");
        text += when(variable.wide, ", .wide = true");
        text += when(variable.masked, ", .masked = true");
        text += when(variable.original, ", .original = true");
        text += "},\n";
    }
    return text + "};\n";
}

std::string layer(const Operation &operation, const char *prefix) { return operation.layer_prefix + prefix + operation.name; }
std::string outer(const Operation &operation) { return layer(operation, ""); }
std::string nonblocking(const Operation &operation) { return layer(operation, "trpc_nonblocking_"); }
std::string retry(const Operation &operation) { return layer(operation, "trpc_retry_trpc_blocking_"); }
std::string blocking(const Operation &operation) { return layer(operation, "trpc_blocking_"); }

std::string prototype(const Operation &operation, const std::string &function)
{
    std::string parameters;
    for (const Variable &parameter : operation.parameters) parameters += when(!parameters.empty(), ", ") + parameter.prototype;
    return operation.returns + ' ' + function + '(' + parameters + ')';
}
std::string nonblocking_prototype(const Operation &operation)
{
    return "TessaryResult " + nonblocking(operation) + "(void *block)";
}

// What a call sends, and a private copy of its inputs keeps.
std::string encoder(const Operation &operation)
{
    const Format sent = request(operation);
    return fill(R"(
    .encode = [](const Wire &wire, char **request, const Slot *a) {
        return trpc_client_trpc_sprintf(wire.version, wire.encrypted, wire.out, request, "@request@"@arguments@); },)",
                {{"request", sent.text}, {"arguments", sent.arguments}});
}

std::string decoder(const Operation &operation)
{
    const Format read = received(operation);
    return fill(R"(
    .decode = [](const Wire &wire, const char *reply, int32 *result, const Slot *a) {
        return trpc_client_trpc_sscanf(wire.version, wire.encrypted, wire.in, reply, "@reply@"@arguments@); },)",
                {{"reply", read.text}, {"arguments", read.arguments}});
}

std::string rebuilder(const Operation &operation)
{
    const Format back = rebuild(operation);
    return fill(R"(
    .rebuild_inputs = [](void **allocations, const char *copy, Slot *a) {
        [[maybe_unused]] Slot unused;
        return trpc_client_trpc_sscanf_with_alloc_tail(allocations, private_copy.version, private_copy.encrypted, private_copy.in,
                                                       copy, "@rebuild@"@arguments@); },)",
                {{"rebuild", back.text}, {"arguments", back.arguments}});
}

std::string fingerprints(const Operation &operation)
{
    return fill(R"(
    .call_fingerprint = "@call@",
    .interface_fingerprint = "@interface@",)",
                {{"call", call_fingerprint(operation)}, {"interface", interface_fingerprint(operation)}});
}

// How the arguments get to a server or into a private copy, and back.
std::string encoding(const Operation &operation)
{
    const bool is_remote = operation.body == Body::remote;
    const bool is_copied = operation.runs_on_ticket() && needs_copy(operation);
    std::string text = is_remote ? fingerprints(operation) : "";
    if (is_remote && !operation.is_physical()) text += "\n    .in_process = Call<&" + operation.name + ">::in_process,";
    if (is_remote || is_copied) text += encoder(operation);
    if (is_remote) text += decoder(operation);
    if (is_copied) text += rebuilder(operation);
    return text;
}

// A function that hands its arguments to a layer of the frame.
std::string entry(const Operation &operation, const std::string &function, const char *frame_layer)
{
    std::string arguments;
    for (const Variable &parameter : operation.parameters) arguments += ", " + parameter.name;
    return fill("@prototype@ { return enter<@returns@>(@layer@, op_@X@@arguments@); }\n",
                {{"prototype", prototype(operation, function)},
                 {"returns", operation.returns},
                 {"layer", frame_layer},
                 {"X", outer(operation)},
                 {"arguments", arguments}});
}

// Nothing for a body that is written by hand: the linker misses one that isn't.
std::string body(const Operation &operation)
{
    const std::string begin = prototype(operation, blocking(operation));
    if (operation.body == Body::remote) return entry(operation, blocking(operation), "remote_call");
    if (operation.body == Body::version) return entry(operation, blocking(operation), "client_version");
    if (operation.body == Body::lookup)
        return begin + " { return " + operation.lookup + "_of(enum_" + operation.parameters[0].type + ", enum_value); }\n";
    if (!operation.supplied.empty()) return supplied_body(operation, begin);
    return "";
}

} // namespace

std::string tables(const Enumeration &enumeration)
{
    std::string values;
    for (const auto &value : enumeration.values)
        values += "    {" + value.number + ", \"" + value.name + "\", " + value.description + "},\n";
    return fill(R"(static const EnumType::Value values_@T@[] = {
@values@};
constinit const EnumType enum_@T@ = {values_@T@};

)",
                {{"T", enumeration.name}, {"values", values}});
}

std::string tables(const Record &record)
{
    std::string descriptor;
    if (record.crosses_wire) {
        const Format format = layout(record);
        descriptor = fill("char g_@T@_fmt[] = \"@format@\";\nconst int64 g_@T@_offsets[] = {@offsets@};\n",
                          {{"T", record.name}, {"format", format.text}, {"offsets", format.arguments}});
    }
    return descriptor + items("fields_" + record.name, record.fields, record.name) +
           fill("constinit const RecordType record_@T@ = {\"@T@\", sizeof(@T@), fields_@T@};\n\n", {{"T", record.name}});
}

std::string tables(const Operation &operation)
{
    std::string marks;
    for (const std::string &mark : operation.marks) marks += " ." + mark + " = true,";
    std::string ticket_layers;
    if (operation.runs_on_ticket())
        ticket_layers = "\n    .nonblocking = " + nonblocking(operation) + ", .retry = Call<&" + retry(operation) + ">::with,";

    const bool has_parameters = !operation.parameters.empty();
    return when(has_parameters, items("items_" + outer(operation), operation.parameters)) +
           fill(R"(static constinit const Operation op_@X@ = {
    .name = "@name@", .family = &family, .parameters = @parameters@,
    .body = Operation::Body::@body@, .returns = Operation::Returns::@returns@,@marks@
    .carrier = @carrier@, .other_session = @other_session@, .job = JobStep::@job@,@ticket_layers@
    .blocking = Call<&@blocking@>::with,@encoding@
};

)",
                {{"X", outer(operation)},
                 {"name", operation.name},
                 {"parameters", has_parameters ? "items_" + outer(operation) : "{}"},
                 {"body", name_of(operation.body)},
                 {"returns", returns_of(operation)},
                 {"marks", marks},
                 {"carrier", std::to_string(operation.carrier)},
                 {"other_session", std::to_string(operation.other_session)},
                 {"job", operation.job_step},
                 {"ticket_layers", ticket_layers},
                 {"blocking", blocking(operation)},
                 {"encoding", encoding(operation)}});
}

std::string functions(const Operation &operation)
{
    if (!operation.runs_on_ticket())
        return entry(operation, outer(operation), "local_layer") + entry(operation, retry(operation), "clocked") +
               body(operation);
    return entry(operation, outer(operation), "public_layer") + nonblocking_prototype(operation) +
           " { return nonblocking_layer(op_" + outer(operation) + ", block); }\n" +
           entry(operation, retry(operation), "retry_layer") + body(operation);
}

std::string plain_function(const Operation &function) { return supplied_body(function, prototype(function, function.name)); }

std::string prototypes(const Operation &operation)
{
    return when(operation.runs_on_ticket(), nonblocking_prototype(operation) + ";\n") + prototype(operation, retry(operation)) +
           ";\n" + prototype(operation, blocking(operation)) + ";\n";
}

} // namespace stubgen
