#include "copies.h"

#include "text.h"

namespace stubgen {
namespace {

using Parameters = std::vector<const Variable *>;

// The server handle and the ticket only serve the frame.
Parameters worked_on(const Operation &operation)
{
    Parameters all;
    for (const Variable &parameter : operation.parameters)
        if (parameter.kind != Kind::server_handle && parameter.kind != Kind::ticket) all.push_back(&parameter);
    return all;
}

bool is_one_record(const Variable &variable) { return variable.record && variable.shape == Shape::value; }

void check_copy(const Operation &operation, const Parameters &given)
{
    if (given.size() != 2 || !is_one_record(*given[1]) || given[0]->record != given[1]->record ||
        given[0]->shape != Shape::pointer)
        throw Error(operation.place, "'" + operation.name + "' needs a place for the copy and a record of the same type");
}

void check_release(const Operation &operation, const Parameters &given)
{
    const bool is_single = given.size() == 1 && is_one_record(*given[0]);
    const bool is_array = given.size() == 2 && given[0]->record && !given[0]->record_values &&
                          (given[0]->count == given[1]->name || given[0]->bound == given[1]->name);
    if (!is_single && !is_array)
        throw Error(operation.place, "'" + operation.name + "' needs a record, or an array of them with its count");
    // With copied inputs it would release the private copy, and the caller's record would stay.
    if (operation.runs_on_ticket() && !given[0]->original)
        throw Error(given[0]->place, "'" + given[0]->name + "' is released on a ticket, and so needs ZORP_ORIGINAL");
}

} // namespace

std::string supplied_body(const Operation &operation, const std::string &prototype)
{
    const Parameters given = worked_on(operation);
    (operation.supplied == "copy" ? check_copy : check_release)(operation, given);
    std::string variant, arguments;
    for (const std::string &mark : operation.variants) variant += "." + mark + " = true,";
    for (const Variable *parameter : given) arguments += ", " + parameter->name;
    return fill("@prototype@ { @return@@what@_body(record_@T@, {@variant@}@arguments@); }\n",
                {{"prototype", prototype},
                 {"return", when(operation.returns != "void", "return ")},
                 {"what", operation.supplied},
                 {"T", given[0]->type},
                 {"variant", variant},
                 {"arguments", arguments}});
}

} // namespace stubgen
