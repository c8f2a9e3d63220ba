// The files into which a service saves its records: their count, then a line for each. Clients only carry them to and fro.
#pragma once

#include <functional>
#include <iomanip>
#include <sstream>

#include "service.h"

namespace printserver {

// fields(record) gives a tuple of references to its texts and numbers. A pair or a tuple is its own fields.
template <class Records, class Fields = std::identity>
std::string pack(const Records &records, Fields fields = {})
{
    std::ostringstream file;
    const auto write = [&]<class Field>(const Field &field) {
        if constexpr (std::is_arithmetic_v<Field>)
            file << field << ' ';
        else
            file << std::quoted(field) << ' ';
    };
    file << records.size() << '\n';
    for (const auto &record : records) {
        std::apply([&](const auto &...field) { (write(field), ...); }, fields(record));
        file << '\n';
    }
    return file.str();
}

// A damaged file is refused.
template <class Record, class Fields = std::identity>
std::vector<Record> unpack(const std::string &packed, Fields fields = {})
{
    std::istringstream file(packed);
    const auto read = [&]<class Field>(Field &field) {
        if constexpr (std::is_arithmetic_v<Field>)
            file >> field;
        else
            file >> std::quoted(field);
    };
    std::vector<Record> records;
    std::size_t count = 0;
    file >> count;
    while (file && records.size() < count)
        std::apply([&](auto &...field) { (read(field), ...); }, fields(records.emplace_back()));
    return file ? records : throw Refused{TESSARY_RESULT_GENERAL_FAILURE};
}

} // namespace printserver
