#include "request.h"

#include <cstdio>
#include <map>
#include <stdexcept>

namespace printserver {

namespace {

using Kind = Value::Kind;

// Makes a number or a text the kind of number or text that its token in the reply's format stands for.
void fit(Value &value, std::string_view token)
{
    const Kind declared = token.find('#') != token.npos ? Kind::credential : static_cast<Kind>(token.back());
    const auto both_among = [&](std::initializer_list<Kind> kinds) {
        return std::ranges::count(kinds, value.kind) && std::ranges::count(kinds, declared);
    };
    if (both_among({Kind::int32, Kind::int64, Kind::boolean}) || both_among({Kind::text, Kind::credential, Kind::bytes}))
        value.kind = declared;
    if (value.kind == Kind::array)
        for (Value &element : value.items) fit(element, token);
}

std::size_t length(const Value &array) { return array.kind == Kind::array ? array.items.size() : array.text.size(); }

void cut(Value &array, std::int64_t room)
{
    const auto most = static_cast<std::size_t>(std::max<std::int64_t>(room, 0));
    if (array.items.size() > most) array.items.resize(most);
    if (array.text.size() > most) array.text.resize(most);
}

} // namespace

bool Request::takes(std::string_view parameter) const
{
    return std::ranges::count(entry_.parameters, parameter, &Parameter::name) > 0;
}

const Value &Request::operator[](std::string_view parameter) const
{
    const auto found = std::ranges::find(entry_.parameters, parameter, &Parameter::name);
    if (found == entry_.parameters.end()) mistake("has no parameter " + std::string(parameter));
    return call_.arguments.at(static_cast<std::size_t>(entry_.parameters.end() - found - 1));
}

std::vector<std::string> Request::texts(std::string_view parameter) const
{
    std::vector<std::string> all;
    for (const Value &element : (*this)[parameter].items) all.push_back(element.text);
    return all;
}

std::vector<Value> Request::with_counts(std::vector<Value> given) const
{
    auto outputs = entry_.parameters | std::views::filter(&Parameter::output);
    const auto is_count = [&](const Parameter &output) {
        return std::ranges::count(outputs, output.name, &Parameter::count) > 0;
    };
    const auto declared = std::ranges::distance(outputs);
    if (given.empty()) given.resize(static_cast<std::size_t>(declared));
    if (std::ssize(given) == declared) return given;
    if (std::ssize(given) != declared - std::ranges::count_if(outputs, is_count)) mistake("has another number of outputs");

    std::map<std::string_view, std::size_t> counts;
    auto next = given.begin();
    for (const Parameter &output : outputs) {
        if (is_count(output)) continue;
        if (output.in_room) cut(*next, number(output.count));
        counts[output.count] = std::max(counts[output.count], length(*next++));
    }
    std::vector<Value> all;
    next = given.begin();
    for (const Parameter &output : outputs) all.push_back(is_count(output) ? to_value(counts[output.name]) : std::move(*next++));
    return all;
}

// The wire has the result, if the call returns one, and then the outputs from the last to the first.
Answer Request::answer(Reply reply) const
{
    std::vector<Value> values = with_counts(std::move(reply.outputs));
    std::string_view format = entry_.reply;
    for (Value &output : values) {
        const std::size_t token = format.rfind('%');
        fit(output, format.substr(token));
        format = format.substr(0, token);
    }
    if (!format.empty()) values.push_back(Value::of(reply.result));
    std::ranges::reverse(values);
    return Answer::with(std::move(values));
}

// The service's own fault. The client would only learn that its request is malformed.
void Request::mistake(const std::string &what) const
{
    std::fprintf(stderr, "print server: %s %s\n", entry_.name, what.c_str());
    throw std::logic_error(what);
}

} // namespace printserver
