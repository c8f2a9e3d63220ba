/*
 * Joins only plain names to folders, and ties a server directory to an object's life: the
 * constructor creates it and settles path and result, and the destructor removes it if a path is
 * left.
 */
#include "api/shared/paths.h"

#include "api/shared/outcome.h"
#include "api/shared/texts.h"

namespace zorp10 {

bool is_plain_name(std::string_view name) { return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos; }

std::optional<std::string> path_in(std::string_view folder, const char *name, std::string_view separator)
{
    if (!name || !is_plain_name(name)) return std::nullopt;
    return std::string(folder).append(separator).append(name);
}

TemporaryDirectory::TemporaryDirectory(TessarySessionHandle *files, AfterFailure after_failure)
    : files_(files), result_(FT_mktmpdir(files, path_.out(), nullptr))
{
    const bool is_named = !is_blank(path_.get());
    // Dropping the path is what keeps the destructor from removing anything.
    if (!is_named || (failed(result_) && after_failure == AfterFailure::leave)) path_.reset();
    result_ = with_output(result_, is_named);
}

TemporaryDirectory::~TemporaryDirectory()
{
    if (path_ && !stays_) FT_rmrfdir(files_, path_.get(), nullptr);
}

TessaryResult TemporaryDirectory::note_reading(TessaryResult result)
{
    // The result noted last decides.
    stays_ = may_still_read(result);
    return result;
}

} // namespace zorp10
