#include "api/shared/local_files.h"

#include <algorithm>

#include <sys/stat.h>

#include "services/frame.h"

namespace zorp10 {

void note_first_use(const LocalFile &file)
{
    struct stat status {};
    if (fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode)) forbid_any_repetition();
}

std::optional<std::string> read_file(const std::string &path, std::size_t most)
{
    const LocalFile file = open_unbuffered(path.c_str(), "re");
    if (!file) return std::nullopt;
    struct stat status {};
    if (fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode)) return "";
    std::string bytes(std::min(static_cast<std::size_t>(status.st_size), most), '\0');
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
    if (std::ferror(file.get())) bytes.clear();
    return bytes;
}

} // namespace zorp10
