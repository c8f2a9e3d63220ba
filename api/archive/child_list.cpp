#include "api/archive/child_list.h"

#include "api/archive/directory.h"
#include "api/shared/local_files.h"
#include "api/shared/paths.h"

namespace zorp10::archive {
namespace {

// The name may hold blanks, but mustn't lead out of the archive, also not where a NUL would cut it short.
std::optional<ChildLine> parse(std::string_view line)
{
    const std::size_t blank = line.find(' ');
    if (blank == 0 || blank == line.npos || line.find('\0') != line.npos) return std::nullopt;
    const std::string_view name = line.substr(blank + 1);
    if (!is_plain_name(name)) return std::nullopt;
    return ChildLine{std::string(line.substr(0, blank)), std::string(name)};
}

} // namespace

bool fits_child_list(std::string_view job_id) { return !job_id.empty() && job_id.find_first_of(" \n") == job_id.npos; }

TessaryResult write_child_list(const std::string &directory, const ChildList &children)
{
    std::string lines;
    for (const ChildLine &child : children) lines += child.job_id + ' ' + child.directory + '\n';
    return write_file(directory + child_list_file, lines, TESSARY_RESULT_FILE_NOT_FOUND);
}

std::optional<ChildList> read_child_list(const std::string &directory)
{
    const auto file = read_file(directory + child_list_file);
    if (!file) return std::nullopt;
    ChildList children;
    std::string_view rest = *file;
    for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
        auto child = parse(rest.substr(0, end));
        if (!child) break;
        children.push_back(std::move(*child));
    }
    return children;
}

} // namespace zorp10::archive
