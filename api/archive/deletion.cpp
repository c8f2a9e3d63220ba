// Deleting archives.
#include <cerrno>

#include <sys/stat.h>

#include "api/archive/directory.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

bool is_gone(const char *path)
{
    struct stat status {};
    return lstat(without_slashes(path).c_str(), &status) != 0 && errno == ENOENT;
}

// Where a job says that its archive lies. That is the server's word, so it mustn't lead to anything else of the client's.
struct Location {
    Text path;
    bool on_server = false;

    TessaryResult read(TessarySessionHandle *session, const char *job_id)
    {
        Text on_client;
        TessaryResult result = ask(JOBM_getJobAttribute, session, job_id, path_key, path.out());
        if (!failed(result)) result = ask(JOBM_getJobAttribute, session, job_id, on_client_key, on_client.out());
        if (failed(result)) return result;
        on_server = says_no(on_client.get());
        return on_client && may_be_deleted() ? TESSARY_RESULT_OK : TESSARY_RESULT_ACTION_NOT_SUPPORTED;
    }

private:
    bool may_be_deleted() const
    {
        constexpr std::size_t shortest = 4;
        if (!path || std::strlen(path.get()) < shortest || without_slashes(path.get()).empty()) return false;
        return on_server || is_archive_directory(path.get()) || is_gone(path.get());
    }
};

TessaryResult remove_all_of(const std::string &path)
{
    return remove_tree(path) ? TESSARY_RESULT_OK : TESSARY_RESULT_SYSTEM_ERROR;
}

// The folder that all archives share stays.
TessaryResult remove_on_server(TessarySessionHandle *transfers, const char *path)
{
    const bool is_done = without_slashes(path) == server_folder || !failed(FT_rmrfdir(transfers, path, nullptr));
    return is_done ? TESSARY_RESULT_OK : TESSARY_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH;
}

TessaryResult remove_on_client(const char *path, int32 *syscode)
{
    *syscode = nukedir(path);
    return *syscode == 0 ? TESSARY_RESULT_OK : TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

} // namespace

TessaryResult trpc_blocking_JOBM_deleteLocalArchiveDir(TessarySessionHandle *session, const char *job_id, TessaryNBTicket *)
{
    Location archive;
    if (const TessaryResult read = archive.read(session, job_id); failed(read)) return read;
    return archive.on_server ? TESSARY_RESULT_ACTION_NOT_SUPPORTED : remove_all_of(archive.path.get());
}

TessaryResult trpc_blocking_JOBM_deleteClientArchivePath(const char *path, const char *archive, TessaryNBTicket *)
{
    const std::string joined = (is_blank(path) ? "" : with_slash(path)) + (archive ? archive : "");
    return joined.empty() ? TESSARY_RESULT_BAD_PARAM : remove_all_of(joined);
}

TessaryResult trpc_blocking_JOBM_deleteArchivePath(TessarySessionHandle *jobm_session, TessarySessionHandle *ft_session,
                                                   const char *job_id, char **archive_path, int32 *syscode, TessaryNBTicket *)
{
    clear(archive_path, syscode);
    if (!archive_path || !syscode) return TESSARY_RESULT_BAD_PARAM;
    Location archive;
    TessaryResult result = archive.read(jobm_session, job_id);
    if (!failed(result))
        result =
            archive.on_server ? remove_on_server(ft_session, archive.path.get()) : remove_on_client(archive.path.get(), syscode);
    if (archive.path) forbid_repetition(); // the next run wouldn't know that it has to release the path
    archive.path.hand_to(archive_path);
    return result;
}
