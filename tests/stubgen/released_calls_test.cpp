// Holds all calls, records and enumeration values against released_calls.txt, which has them as they were released. Other tests
// miss what a changed declaration does to its call, since they and their print server are built from the same headers.
#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>

#include <gtest/gtest.h>

#include "catalogue.h"

using namespace printserver;

namespace {

// Each of these lines starts with '#', so entries() skips them when the list is read back. The
// closing newline lets the '#' and the command that follow stand on a line of their own.
const char *const head =
    R"(# All operations, records and enumeration values as they were released, and how each remote call travels.
# released_calls_test holds the build to this list. With every release write it anew, so that it has what is new too:
)";

const char *const advice = R"(
Servers and programs in use know all this only as it was released. With another fingerprint a call gives -99 there. Parameters,
fields or values that have changed places are taken for each other, and so are records of two types. The version tells a server
what the library expects of it. Programs in use miss a call that is gone.

So leave these declarations (include/zorp10/, physical/) as they were, and declare a new operation, record or value for what has
to differ. For a change that can't harm a server or program in use, such as another name for a parameter, or a family's version
that is raised for new calls, write the list anew:
)";

// Used twice: as the last line of a failure message, and behind a '#' in the head of the written
// list. Without that sign its leading spaces would make entries() take it for part of an entry.
const char *const command = "    ZORP_WRITE_CALLS=1 build/bin/released_calls_test\n";

// Puts the whole build into the text form of the list. An entry starts in the first column and its
// details are indented by four spaces; entries() relies on that to tell where an entry begins.
std::string describe_all()
{
    std::ostringstream text;
    for (const CatalogueEntry &call : catalogue) {
        const std::string_view name = call.name;
        // The family is what stands before the first underscore: a call FT_write of version 1.2
        // gives "FT version = 1.2". The line comes again with each call of the family, and
        // entries() folds the repeats into one.
        text << name.substr(0, name.find('_')) << " version = " << call.major << '.' << call.minor << '\n';
        text << name << '(';
        for (const char *comma = ""; const Parameter &parameter : call.parameters) {
            text << comma << parameter.name;
            comma = ", ";
        }
        text << (call.one_way ? "), one way\n" : ")\n");
        text << "    request \"" << call.request << "\", reply \"" << call.reply << "\"\n";
        text << "    fingerprints " << call.call_fingerprint << ' ' << call.interface_fingerprint << '\n';
    }
    for (const RecordEntry &record : record_catalogue) {
        text << record.name << " {" << record.fields << "}\n";
        if (*record.format) text << "    format \"" << record.format << "\"\n";
    }
    for (const char *const declaration : declarations) text << declaration << '\n';
    for (const EnumerationValue &value : value_catalogue) text << value.name << " = " << value.number << '\n';
    return text.str();
}

// By what stands before the first of these signs. All further lines of an entry are indented.
std::map<std::string, std::string> entries(std::istream &&text)
{
    std::map<std::string, std::string> all;
    std::string name;
    for (std::string line; std::getline(text, line);) {
        if (line.starts_with('#')) continue;
        // "FT_write(" is filed under "FT_write", and "FT version = 1.2" under "FT version " with
        // its blank. A line with none of the signs is its own name. Clearing makes a repeated
        // heading replace the earlier entry instead of adding to it.
        if (!line.starts_with(' ')) all[name = line.substr(0, line.find_first_of("({="))].clear();
        all[name] += line + '\n';
    }
    return all;
}

// Goes through the released entries, so one that is new in the build passes until the list is
// written anew, while one that has vanished shows as "gone".
TEST(ReleasedCalls, StayAsTheyAre)
{
    const auto built = entries(std::istringstream(describe_all()));
    // Writing comes before the comparison, and the stream closes at the end of this block, so the
    // list read below is complete. The map puts the entries in order of name.
    if (std::getenv("ZORP_WRITE_CALLS")) {
        std::ofstream file(RELEASED_CALLS);
        file << head << '#' << command;
        for (const auto &[name, entry] : built) file << entry;
    }

    const auto released = entries(std::ifstream(RELEASED_CALLS));
    // A file that can't be opened yields no lines and so an empty map, with which the loop below
    // would find nothing to compare.
    ASSERT_FALSE(released.empty()) << "can't read " << RELEASED_CALLS;
    std::string changes;
    for (const auto &[name, entry] : released) {
        const auto found = built.find(name);
        const std::string now = found == built.end() ? "gone\n" : found->second;
        if (now != entry) changes += "\nwas " + entry + "is  " + now;
    }
    if (!changes.empty()) ADD_FAILURE() << changes << advice << command;
}

} // namespace
