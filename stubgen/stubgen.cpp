// stubgen OUTDIR HEADER...
// Reads the marked headers and writes the layers of every operation that they declare.
#include <filesystem>
#include <fstream>
#include <iostream>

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

void run(const std::filesystem::path &out, const std::vector<std::string> &headers)
{
    Model model;
    for (const std::string &header : headers) read_header(header, model);
    resolve(model);
    std::filesystem::create_directories(out);
    for (const File &file : write(model)) update(out / file.name, file.text);
}

} // namespace
} // namespace stubgen

int main(int count, char **arguments)
{
    if (count < 3) {
        std::cerr << "usage: stubgen OUTDIR HEADER...\n";
        return 1;
    }
    try {
        stubgen::run(arguments[1], {arguments + 2, arguments + count});
        return 0;
    } catch (const std::exception &error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
