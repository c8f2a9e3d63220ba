#include "writer.h"

#include <set>

#include "formats.h"
#include "tables.h"
#include "text.h"

namespace stubgen {
namespace {

const std::string notice = "// Written by stubgen from the marked headers.\n";

std::string lower(std::string text)
{
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
    return text;
}

// What write makes of all that belong to a family.
template <class Declared, class Write>
std::string all_of(const Family &family, const std::vector<Declared> &declared, Write write)
{
    std::string text;
    for (const Declared &one : declared)
        if (one.family == family.name) text += write(one);
    return text;
}

// The lookup that a family's trace has for itself.
std::string private_lookup(const Family &family, const Enumeration &enumeration)
{
    return fill("char *trpc_blocking_trpcPRIV_@family@_enum_@T@_get_name(@type@ enum_value)",
                {{"family", lower(family.name)}, {"T", enumeration.name}, {"type", enumeration.type}});
}

// A family names results, its own enumerations and those of the families whose enumerations its operations take.
std::vector<const Enumeration *> named_by(const Family &family, const Model &model)
{
    std::set<std::string> families{"COMMON", family.name};
    for (const Operation &operation : model.operations)
        for (const Variable &parameter : operation.parameters)
            if (operation.family == family.name && parameter.enumeration) families.insert(parameter.enumeration->family);
    std::vector<const Enumeration *> named;
    for (const Enumeration &enumeration : model.enumerations)
        if (families.contains(enumeration.family)) named.push_back(&enumeration);
    return named;
}

std::string dump(const Record &record)
{
    return fill("void trpc_dump_struct_@T@(FILE *to, int32 indent, @T@ *record, char *prefix, int32 detail)",
                {{"T", record.name}});
}

std::string family_source(const Model &model, const Family &family)
{
    std::string lookups;
    for (const Enumeration *enumeration : named_by(family, model))
        lookups += private_lookup(family, *enumeration) + " { return name_of(enum_" + enumeration->name + ", enum_value); }\n";
    const auto tables_of = [](const auto &one) { return tables(one); };
    const auto dump_of = [](const Record &record) {
        return dump(record) + " { dump_record(record_" + record.name + ", to, indent, record, detail); }\n";
    };
    return notice + fill(R"(#include "layers.h"
#include "services/copies.h"

#pragma GCC diagnostic ignored "-Wunused-parameter" // all call expressions of a kind take the same

namespace zorp10 {
using enum Kind;
using enum Shape;
using enum Way;

static const Family family = {@major@, @minor@, trpc_blocking_trpcPRIV_@family@_enum_TessaryResult_get_name};

@enumerations@@records@@operations@} // namespace zorp10

using namespace zorp10;

@functions@@plain_functions@
@lookups@
@dumps@)",
                         {{"family", lower(family.name)},
                          {"major", family.major},
                          {"minor", family.minor},
                          {"enumerations", all_of(family, model.enumerations, tables_of)},
                          {"records", all_of(family, model.records, tables_of)},
                          {"operations", all_of(family, model.operations, tables_of)},
                          {"functions", all_of(family, model.operations, functions)},
                          {"plain_functions", all_of(family, model.plain_functions, plain_function)},
                          {"lookups", lookups},
                          {"dumps", all_of(family, model.records, dump_of)}});
}

std::string layers_header(const Model &model)
{
    std::string includes, layers, lookups, dumps, types;
    for (const std::string &header : model.headers) includes += "#include \"" + header + "\"\n";
    for (const Operation &operation : model.operations) layers += prototypes(operation);
    for (const Family &family : model.families)
        for (const Enumeration *enumeration : named_by(family, model)) lookups += private_lookup(family, *enumeration) + ";\n";
    for (const Enumeration &enumeration : model.enumerations) types += "extern const EnumType enum_" + enumeration.name + ";\n";
    for (const Record &record : model.records) {
        dumps += dump(record) + ";\n";
        types += "extern const RecordType record_" + record.name + ";\n";
        types += fill("inline const RecordType &type_of(const @T@ *) { return record_@T@; }\n", {{"T", record.name}});
        if (record.crosses_wire)
            types += fill("extern char g_@T@_fmt[];\nextern const int64 g_@T@_offsets[];\n", {{"T", record.name}});
    }
    return notice + fill(R"(// All layers of all operations, and the tables of all types.
#pragma once

#include <cstddef>

@includes@#include "services/records.h"

ZORP_BEGIN

@layers@
@lookups@
@dumps@
ZORP_END

namespace zorp10 {

@types@
} // namespace zorp10
)",
                         {{"includes", includes}, {"layers", layers}, {"lookups", lookups}, {"dumps", dumps}, {"types", types}});
}

std::string truth(bool value) { return value ? "true" : "false"; }

// Adds those that have a place in the call's request. Gives their number.
int add_parameters(const Operation &operation, std::string &rows)
{
    int added = 0;
    for (int i = 0; i < std::ssize(operation.parameters); ++i) {
        const Variable &one = operation.parameters[i];
        if (i == operation.carrier || one.kind == Kind::ticket) continue;
        const Variable *const count = one.count_index < 0 ? nullptr : &operation.parameters[one.count_index];
        rows += fill("    {\"@name@\", @output@, \"@count@\", @room@},\n",
                     {{"name", one.name},
                      {"output", truth(one.way != Way::in)},
                      {"count", count ? count->name : ""},
                      {"room", truth(one.shape == Shape::array && count && count->way == Way::in_out)}});
        ++added;
    }
    return added;
}

std::string as_declared(const std::vector<Variable> &variables)
{
    std::string text;
    for (const Variable &variable : variables) text += when(!text.empty(), ", ") + variable.declaration;
    return text;
}

std::string declarations(const std::vector<Operation> &operations)
{
    std::string lines;
    for (const Operation &one : operations)
        lines += "    \"" + one.returns + ' ' + one.layer_prefix + one.name + '(' + as_declared(one.parameters) + ")\",\n";
    return lines;
}

std::string record_entries(const Model &model)
{
    std::string entries;
    const auto add = [&](const Record &record) {
        const std::string format = record.crosses_wire ? layout(record).text : "";
        entries += "    {\"" + record.name + "\", \"" + format + "\", \"" + as_declared(record.fields) + "\"},\n";
    };
    std::ranges::for_each(model.handles, add);
    std::ranges::for_each(model.records, add);
    return entries;
}

std::string value_entries(const Model &model)
{
    std::string entries;
    for (const Enumeration &enumeration : model.enumerations)
        for (const auto &value : enumeration.values) entries += "    {\"" + value.name + "\", " + value.number + "},\n";
    return entries;
}

std::string catalogue_source(const Model &model)
{
    std::string entries, parameters;
    int first = 0;
    for (const Operation &operation : model.operations) {
        if (operation.body != Operation::Body::remote) continue;
        const Family &family = *find(model.families, operation.family);
        const int added = add_parameters(operation, parameters);
        const bool in_session = operation.carrier >= 0 && operation.parameters[operation.carrier].kind == Kind::session_handle;
        entries += fill(R"(    {"@name@", "@call@", "@interface@", "@request@", "@reply@", @major@, @minor@,
     {parameters + @first@, @added@}, @session@, @verdict@, @one_way@},
)",
                        {{"name", operation.name},
                         {"call", call_fingerprint(operation)},
                         {"interface", interface_fingerprint(operation)},
                         {"request", request(operation).text},
                         {"reply", reply(operation).text},
                         {"major", family.major},
                         {"minor", family.minor},
                         {"first", std::to_string(first)},
                         {"added", std::to_string(added)},
                         {"session", truth(in_session)},
                         {"verdict", truth(operation.marks.contains("verdict"))},
                         {"one_way", truth(operation.marks.contains("push"))}});
        first += added;
    }
    return notice + fill(R"(#include "catalogue.h"

namespace printserver {

static constexpr Parameter parameters[] = {
@parameters@};

static constexpr CatalogueEntry entries[] = {
@entries@};
const std::span<const CatalogueEntry> catalogue = entries;

static constexpr RecordEntry record_entries[] = {
@records@};
const std::span<const RecordEntry> record_catalogue = record_entries;

static constexpr EnumerationValue value_entries[] = {
@values@};
const std::span<const EnumerationValue> value_catalogue = value_entries;

static constexpr const char *all_declarations[] = {
@declarations@};
const std::span<const char *const> declarations = all_declarations;

} // namespace printserver
)",
                         {{"parameters", parameters},
                          {"entries", entries},
                          {"records", record_entries(model)},
                          {"values", value_entries(model)},
                          {"declarations", declarations(model.operations) + declarations(model.plain_functions)}});
}

} // namespace

std::vector<File> write(const Model &model)
{
    std::vector<File> files{{"layers.h", layers_header(model)}, {"catalogue.cpp", catalogue_source(model)}};
    for (const Family &family : model.families)
        files.push_back({"trpc_client_" + lower(family.name) + ".cpp", family_source(model, family)});
    return files;
}

} // namespace stubgen
