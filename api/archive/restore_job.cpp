// Restoring one job, whether or not it is a container or belongs to one.
#include "api/archive/directory.h"
#include "api/archive/encodings.h"
#include "api/archive/progress.h"
#include "api/jobs/single_job.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

TessaryResult upload(Session &transfers, const std::string &directory, const std::string &to, bool utf8_path,
                     TessaryNBTicket *ticket)
{
    auto listing = list_directory(directory);
    if (!listing) return TESSARY_RESULT_ITEM_NOT_FOUND;
    if (!listing->whole) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH; // the job would lack files, and nobody would know
    std::erase_if(listing->entries, [](const DirectoryEntry &entry) { return entry.kind != DirectoryEntry::Kind::file; });

    int64 total = 0;
    for (const DirectoryEntry &file : listing->entries) total += file.size;
    ByteProgress progress(ticket, total);
    for (const DirectoryEntry &file : listing->entries) {
        if (file.name == child_list_file) continue;
        const std::string local = directory + file.name;
        const std::string remote = to + file.name;
        const TessaryResult result = progress.transfer(file.size, [&](TessaryNBTicket *inner) {
            return FT_putFileEx(transfers, local.c_str(), utf8_path, remote.c_str(), inner);
        });
        if (failed(result)) return result;
    }
    return TESSARY_RESULT_OK;
}

TessaryResult unarchive(TessarySessionHandle *session, bool from_client, const std::string &path_on_server, char **job_id)
{
    forbid_repetition();
    return trpc_physical_JOBM_unarchiveFromPath(session, from_client, path_on_server.c_str(), job_id, nullptr);
}

TessaryResult restore_from_client(TessarySessionHandle *session, const std::string &directory, char **job_id, bool utf8_path,
                                  TessaryNBTicket *ticket)
{
    Session transfers(session->server_handle, FT_openSession, FT_closeSession);
    if (failed(transfers.result())) return transfers.result();
    const TemporaryDirectory temporary(transfers, TemporaryDirectory::AfterFailure::leave);
    if (failed(temporary.result())) return temporary.result();
    const TessaryResult uploaded = upload(transfers, directory, temporary.path(), utf8_path, ticket);
    return failed(uploaded) ? uploaded : unarchive(session, true, temporary.path(), job_id);
}

// What a job on the server says of its archive.
struct Whereabouts {
    Text path;
    Text on_client;
    const char *title_key = "title";
    Text title;

    TessaryResult read(TessarySessionHandle *session, const char *job_id)
    {
        const auto get = [&](const char *key, Text &value) {
            return JOBM_getJobAttribute(session, job_id, key, value.out(), nullptr);
        };
        const bool is_utf8 = speaks_utf8(session->server_handle);
        TessaryResult result = get(path_key, path);
        if (!failed(result)) result = get(on_client_key, on_client);
        if (!failed(result)) result = get(title_key, title);
        if (!is_utf8) return result;
        title_key = "utf8title";
        title = job_value(session, job_id, title_key).text;
        return result;
    }
};

} // namespace

TessaryResult trpc_blocking_JOBM_unarchiveFromPath_s(TessarySessionHandle *session, boolean unarchive_from_client,
                                                     const char *path, char **job_id, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_unarchiveFromPath2_s(session, unarchive_from_client, path, job_id, false, nbticket);
}

TessaryResult trpc_blocking_JOBM_unarchiveFromPath2_s(TessarySessionHandle *session, boolean unarchive_from_client,
                                                      const char *path, char **job_id, boolean utf8_path,
                                                      TessaryNBTicket *nbticket)
{
    clear(job_id);
    if (is_blank(path)) return TESSARY_RESULT_BAD_PARAM;
    return unarchive_from_client ? restore_from_client(session, with_slash(path), job_id, utf8_path, nbticket)
                                 : unarchive(session, false, with_slash(path), job_id);
}

TessaryResult trpc_blocking_JOBM_unarchiveJob_s(TessarySessionHandle *session, const char *job_id, char **new_job_id,
                                                TessaryNBTicket *nbticket)
{
    clear(new_job_id);
    if (!new_job_id) return TESSARY_RESULT_BAD_PARAM;
    Whereabouts archive;
    if (const TessaryResult read = archive.read(session, job_id); failed(read)) return read;
    if (!archive.on_client || says_no(archive.on_client.get())) {
        forbid_repetition();
        return run_step(nbticket, {.window = whole_progress}, [&](TessaryNBTicket *inner) {
            return trpc_physical_JOBM_unarchiveJob(session, job_id, new_job_id, inner);
        });
    }

    if (!archive.path || !is_archive_directory(archive.path.get())) return TESSARY_RESULT_ITEM_NOT_FOUND;
    const TessaryResult result = restore_from_client(session, with_slash(archive.path.get()), new_job_id, false, nbticket);
    // The job may have been renamed since it was archived.
    if (!failed(result) && !is_blank(*new_job_id))
        JOBM_setJobAttribute(session, *new_job_id, archive.title_key, archive.title.get(), nullptr);
    return result;
}
