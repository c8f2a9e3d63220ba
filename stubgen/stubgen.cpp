// stubgen OUTDIR OPEN_BODIES_FILE HEADER...
// Reads the marked headers and writes the layers of every operation that they declare.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "reader.h"
#include "writer.h"

namespace stubgen {
namespace {

// A file that stays the same keeps its time, so that nothing is built again for it.
void update(const std::filesystem::path &path, const std::string &text)
{
    if (std::filesystem::exists(path) && contents(path) == text) return;
    std::ofstream file(path);
    if (!(file << text).flush()) throw Error({path.string(), 1}, "can't be written");
}

// The operations whose bodies are still to be written, one a line.
void read_open_bodies(const std::string &path, Model &model)
{
    std::istringstream file(contents(path));
    std::string name;
    for (int line = 1; std::getline(file, name); ++line) {
        const auto found = std::ranges::find_if(model.operations, [&](const Operation &operation) {
            const bool by_hand = operation.body == Operation::Body::client || operation.body == Operation::Body::local;
            return by_hand && operation.supplied.empty() && operation.name == name;
        });
        if (found == model.operations.end())
            throw Error({path, line}, "'" + name + "' is no operation with a body written by hand");
        found->is_open = true;
    }
}

void run(const std::filesystem::path &out, const std::string &open_bodies, const std::vector<std::string> &headers)
{
    Model model;
    for (const std::string &header : headers) read_header(header, model);
    read_open_bodies(open_bodies, model);
    resolve(model);
    std::filesystem::create_directories(out);
    for (const File &file : write(model)) update(out / file.name, file.text);
}

} // namespace
} // namespace stubgen

int main(int count, char **arguments)
{
    if (count < 4) {
        std::cerr << "usage: stubgen OUTDIR OPEN_BODIES_FILE HEADER...\n";
        return 1;
    }
    try {
        stubgen::run(arguments[1], arguments[2], {arguments + 3, arguments + count});
        return 0;
    } catch (const std::exception &error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
