// What a service answers, made of ordinary C++ values, and how it refuses. Outputs and fields are in the order of the headers,
// not that of the wire.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <ranges>

#include "values.h"

namespace printserver {

using zorpcore::Value;

template <class Range, class Show = std::identity>
Value column(const Range &range, Show show = {});

// Numbers, enumerations, texts, whatever has a to_value() of its own, and optionals and ranges of all these.
template <class Given>
Value to_value(Given &&given)
{
    using Type = std::remove_cvref_t<Given>;
    if constexpr (std::is_same_v<Type, Value>)
        return std::forward<Given>(given);
    else if constexpr (std::is_same_v<Type, std::nullopt_t>)
        return Value::none();
    else if constexpr (requires { given.to_value(); })
        return given.to_value();
    else if constexpr (requires { given.has_value(); })
        return given ? to_value(*given) : Value::none();
    else if constexpr (std::is_enum_v<Type>)
        return Value::of(static_cast<std::int32_t>(given));
    else if constexpr (std::is_unsigned_v<Type> && sizeof(Type) >= sizeof(std::int32_t))
        return Value::of(static_cast<std::make_signed_t<Type>>(given));
    else if constexpr (requires { Value::of(given); })
        return Value::of(given);
    else
        return column(given);
}

// An array of what show, a function or a member, makes of each element.
template <class Range, class Show>
Value column(const Range &range, Show show)
{
    std::vector<Value> values;
    for (const auto &element : range) values.push_back(to_value(std::invoke(show, element)));
    return Value::array(std::move(values));
}

template <class... Given>
std::vector<Value> to_values(Given &&...given)
{
    std::vector<Value> values;
    values.reserve(sizeof...(given));
    (values.push_back(to_value(std::forward<Given>(given))), ...);
    return values;
}

// All its fields, counts included, each with the width that it is declared with; a boolean is a bool.
template <class... Fields>
Value record(Fields &&...fields)
{
    std::vector<Value> values = to_values(std::forward<Fields>(fields)...);
    std::ranges::reverse(values);
    return Value::record(std::move(values));
}

// The count that goes with an array in a record.
std::int32_t count_of(const auto &range) { return static_cast<std::int32_t>(std::ranges::size(range)); }

// A linked list of any length. Show makes a record of each element, without the link that is its last field.
template <class Range, class Show>
Value linked_list(const Range &range, Show show)
{
    return Value::list(column(range, show).items);
}

inline const Value &field(const Value &record, std::size_t index) { return record.items.at(record.items.size() - 1 - index); }

inline std::optional<std::string> text_of(const Value &text)
{
    return text.kind == Value::Kind::absent ? std::nullopt : std::optional(text.text);
}

// Texts as the data of events have them: each with a NUL behind it.
std::string ended(const auto &...texts) { return ((std::string(texts) + '\0') + ...); }

struct Reply {
    std::int32_t result = 0;
    std::vector<Value> outputs{}; // none: all are absent
};

// Success with these outputs. Numbers get the width, and texts become the bytes or credentials, that the call declares.
// Leave out the counts of arrays: they are filled in, and an array is cut to the room that the caller has for it. Whoever
// gives the counts too has everything sent as it stands.
template <class... Outputs>
Reply reply(Outputs &&...outputs)
{
    return {0, to_values(std::forward<Outputs>(outputs)...)};
}

// Thrown from any depth of a service's work: the call answers this result, and no outputs.
struct Refused {
    std::int32_t result;
};

// What the map has under the key.
template <class Map>
auto &find_or_refuse(Map &map, const typename Map::key_type &key, std::int32_t result)
{
    const auto found = map.find(key);
    if (found == map.end()) throw Refused{result};
    return found->second;
}

} // namespace printserver
