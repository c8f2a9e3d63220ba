// Restoring one job, whether or not it is a container or belongs to one.
#include "api/archive/directory.h"
#include "api/archive/encodings.h"
#include "api/archive/own_files.h"
#include "api/archive/progress.h"
#include "api/jobs/single_job.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

// Sends the job's files one after another into the server's directory "to", which must end with
// "/" as the local one does. The whole directory is checked before the first transfer, so an entry
// that is unfit from the start means that nothing is sent.
TessaryResult upload(Session &transfers, const std::string &directory, const std::string &to, bool utf8_path,
                     TessaryNBTicket *ticket)
{
    const JobFiles job = job_files_in(directory);
    if (failed(job.result)) return job.result;
    ByteProgress progress(ticket, job.total);
    for (const DirectoryEntry &file : job.files) {
        // Pinned anew, since the entry may have been swapped after the listing. The pin must last
        // until the transfer is over, because the local path may go through its descriptor.
        const PinnedEntry pinned(directory + file.name);
        if (failed(pinned.as_file())) return pinned.as_file();
        const std::string local = pinned.path();
        // Built from the entry's name, as the local path may be something like "/proc/self/fd/7".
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
    // Each successful call makes a job, so it mustn't simply be tried again.
    forbid_repetition();
    return ask(trpc_physical_JOBM_unarchiveFromPath, session, from_client, path_on_server.c_str(), job_id);
}

TessaryResult restore_from_client(TessarySessionHandle *session, const std::string &directory, char **job_id, bool utf8_path,
                                  TessaryNBTicket *ticket)
{
    Session transfers(session->server_handle, FT_openSession, FT_closeSession);
    if (failed(transfers.result())) return transfers.result();
    // Declared after the transfer session, so it is destroyed while that session still exists.
    TemporaryDirectory temporary(transfers, TemporaryDirectory::AfterFailure::leave);
    if (failed(temporary.result())) return temporary.result();
    const TessaryResult uploaded = upload(transfers, directory, temporary.path(), utf8_path, ticket);
    // The server is asked to read the directory only when every file has arrived; a partial upload
    // never becomes a job.
    return failed(uploaded) ? uploaded : temporary.note_reading(unarchive(session, true, temporary.path(), job_id));
}

// The server's word mustn't lead to anything else of the client's. Nor may a link that has been put into a container's directory.
TessaryResult restore_from_recorded(TessarySessionHandle *session, const char *path, char **job_id, TessaryNBTicket *ticket)
{
    if (!path) return TESSARY_RESULT_ITEM_NOT_FOUND;
    std::optional<PinnedEntry> child;
    // Only a path inside a container's directory is pinned. A link there gives
    // TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, a missing child TESSARY_RESULT_ITEM_NOT_FOUND.
    if (is_in_archive_directory(path) && failed(child.emplace(path).as_directory())) return child->as_directory();
    // Checks the recorded path, because the pinned one may be just a descriptor's number and say
    // nothing of the name.
    if (!is_archive_directory(path)) return TESSARY_RESULT_ITEM_NOT_FOUND;
    // The child's pin lives until the restore returns, so replacing the directory meanwhile
    // doesn't change what is sent.
    return restore_from_client(session, with_slash(child ? child->path() : path), job_id, false, ticket);
}

// What a job on the server says of its archive.
struct Whereabouts {
    Text path;
    Text on_client;
    // Also the key under which the title is set on the restored job, so it has to match the
    // encoding of the title held here.
    const char *title_key = "title"; // NULL: the server has refused to tell the title
    Text title;

    TessaryResult read(TessarySessionHandle *session, const char *job_id)
    {
        const auto get = [&](const char *key, Text &value) {
            return ask(JOBM_getJobAttribute, session, job_id, key, value.out());
        };
        const Utf8Texts utf8 = ask_for_utf8(session->server_handle);
        TessaryResult result = get(path_key, path);
        if (!failed(result)) result = get(on_client_key, on_client);
        // The plain title is read even if the UTF-8 one will replace it, and a failure of any of
        // these three ends the reading.
        if (!failed(result)) result = get(title_key, title);
        if (failed(result)) return result;

        if (utf8.are_sent) title_key = "utf8title";
        const TessaryResult newer = utf8.are_sent ? get(title_key, title) : utf8.result;
        // Without a key the restored job keeps the title from its archive. A refusal costs no more
        // than that, while an unknown result fails the reading, unless the archive is on the
        // server.
        if (failed(newer)) title_key = nullptr;
        return is_on_server() ? TESSARY_RESULT_OK : failure_if_unknown(newer);
    }

    // A missing attribute counts as on the server, as does "no"; "yes" means the client.
    bool is_on_server() const { return !on_client || says_no(on_client.get()); } // which has no use for the title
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
    // Comes before the first return, so that a failure doesn't leave an old ID with the caller.
    clear(job_id);
    if (is_blank(path)) return TESSARY_RESULT_BAD_PARAM;
    // The slash is needed because file names are appended as they are: "/tmp/job" becomes
    // "/tmp/job/", then "/tmp/job/00000000.000".
    return unarchive_from_client ? restore_from_client(session, with_slash(path), job_id, utf8_path, nbticket)
                                 : unarchive(session, false, with_slash(path), job_id);
}

TessaryResult trpc_blocking_JOBM_unarchiveJob_s(TessarySessionHandle *session, const char *job_id, char **new_job_id,
                                                TessaryNBTicket *nbticket)
{
    clear(new_job_id);
    // The ID is read again below to set the title, so unlike in the calls above it can't be left
    // out.
    if (!new_job_id) return TESSARY_RESULT_BAD_PARAM;
    Whereabouts archive;
    if (const TessaryResult read = archive.read(session, job_id); failed(read)) return read;
    // The server restores such an archive by the job's ID; the recorded path isn't used.
    if (archive.is_on_server()) {
        forbid_repetition();
        const WholeAnswers whole;
        return run_step(nbticket, {.window = whole_progress}, [&](TessaryNBTicket *inner) {
            return trpc_physical_JOBM_unarchiveJob(session, job_id, new_job_id, inner);
        });
    }

    const TessaryResult result = restore_from_recorded(session, archive.path.get(), new_job_id, nbticket);
    // Without an ID there is no job to rename, and without a key no title to give it.
    if (failed(result) || is_blank(*new_job_id) || !archive.title_key) return result;
    // The job may have been renamed since it was archived.
    return failure_if_unknown(JOBM_setJobAttribute(session, *new_job_id, archive.title_key, archive.title.get(), nullptr));
}
