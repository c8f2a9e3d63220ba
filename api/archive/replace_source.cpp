// A new job that differs from another in its source: the job is archived to the client, changed there, and restored.
#include <unistd.h>

#include "api/archive/directory.h"
#include "api/archive/preparation.h"
#include "api/archive/progress.h"
#include "api/archive/working_directory.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "services/call_terms.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

// Where the new job is put together. It is one call's alone, and starts empty. Nothing is touched that isn't ours.
class AssemblyDirectory {
public:
    explicit AssemblyDirectory(const std::string &path) : path_(with_slash(path)), directory_(path) {}
    ~AssemblyDirectory()
    {
        // nukedir leaves subdirectories, and then the directory itself stays as well.
        if (directory_.is_ours()) nukedir(path_.c_str());
    }
    AssemblyDirectory(const AssemblyDirectory &) = delete;
    AssemblyDirectory &operator=(const AssemblyDirectory &) = delete;

    const std::string &path() const { return path_; }

    TessaryResult make()
    {
        if (const TessaryResult made = directory_.make(); failed(made)) return made;
        // In a directory that isn't ours, nothing is removed and the call still succeeds.
        return !directory_.is_ours() || remove_leftovers() ? TESSARY_RESULT_OK : TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    }

private:
    // They would become files of the new job.
    bool remove_leftovers() const
    {
        const auto listing = list_directory(path_);
        // Stops at the first file that can't be removed, and make then fails. Subdirectories are
        // passed over, as nukedir does.
        return listing && std::ranges::all_of(listing->entries, [&](const DirectoryEntry &entry) {
                   return entry.kind == DirectoryEntry::Kind::directory || unlink((path_ + entry.name).c_str()) == 0;
               });
    }

    const std::string path_;
    WorkingDirectory directory_;
};

bool is_source(const Preparation::File &file) { return are_equal(file.name, source_file); }
// Files ending in ".00C" are fetched like the others, but have size 0 and so don't move the
// progress.
bool is_measured(const Preparation::File &file) { return !file.name || !std::string_view(file.name).ends_with(".00C"); }

TessaryResult fetch_all_but_source(Session &transfers, const Preparation &prepared, AssemblyDirectory &directory,
                                   TessaryNBTicket *ticket)
{
    // Without this, a list that never came would look like a job without files.
    if (!prepared.has_file_list()) return TESSARY_RESULT_PROTOCOL_ERROR;
    // Made only after the server has answered, so a refused request leaves no directory behind.
    if (const TessaryResult made = directory.make(); failed(made)) return made;
    std::vector<Preparation::File> files = prepared.files();
    // The old source is neither fetched nor measured; the caller puts the new one under the same
    // name once the rest is there.
    std::erase_if(files, is_source);
    const Measured measured = measure(transfers, files, is_measured);
    if (failed(measured.result)) return measured.result;

    ByteProgress progress(ticket, measured.total);
    for (const Preparation::File &file : files) {
        // The name is the server's and may be NULL or lead out of the directory. One unusable name
        // ends the whole step, as the job would lack that file.
        const auto path = path_in(directory.path(), file.name, "");
        if (!path) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
        TessaryResult result = ask(FT_getFile, transfers, file.on_server, path->c_str());
        // A cancel is noticed here, between two files, and not during a transfer.
        if (!failed(result)) result = progress.transferred(file.size);
        if (failed(result)) return result;
    }
    return TESSARY_RESULT_OK;
}

// No finalize follows that would do it. Without the job's own ending the path would be that of all jobs.
TessaryResult remove_prepared_files(TessarySessionHandle *session, Session &transfers, const char *job_id)
{
    Text ending;
    const TessaryResult result = JOBM_getJobAttribute(session, job_id, "PQM ID", ending.out(), nullptr);
    // An ending such as "12.ab" gives "/not-scsi0/jobmarch12.ab". One with a slash is refused,
    // since it could name a directory elsewhere.
    if (!is_blank(ending.get()) && !std::strchr(ending.get(), '/'))
        FT_rmrfdir(transfers, (std::string("/not-scsi0/jobmarch") + ending.get()).c_str(), nullptr);
    // This tells only whether the ending could be read; the result of the removal isn't part of
    // it.
    return result;
}

TessaryResult archive_without_source(TessarySessionHandle *session, Session &transfers, const char *job_id,
                                     AssemblyDirectory &directory, TessaryNBTicket *ticket)
{
    Preparation prepared;
    const TessaryResult requested = prepared.request(session, job_id, {.to_client = true, .folder = directory.path()});
    if (failed(requested)) return requested;
    const TessaryResult fetched = fetch_all_but_source(transfers, prepared, directory, ticket);
    // The server's prepared files are removed even if fetching failed, and the fetch's failure is
    // then the one reported. After a failed request this isn't reached.
    const TessaryResult result = first_failure(fetched, remove_prepared_files(session, transfers, job_id));
    transfers.close();
    // Written last, so it replaces a file of that name that came from the server.
    if (!failed(result)) write_file(directory.path() + description_file, prepared.description(prepared.title()));
    return result;
}

} // namespace

TessaryResult trpc_blocking_JOBM_duplicateAndReplaceSource(TessarySessionHandle *session, const char *job_id, const char *path,
                                                           char **new_job_id, TessaryNBTicket *nbticket)
{
    // Without a tmp_path the working place is in the current directory.
    return trpc_blocking_JOBM_duplicateAndReplaceSource2(session, job_id, path, nullptr, new_job_id, nbticket);
}

TessaryResult trpc_blocking_JOBM_duplicateAndReplaceSource2(TessarySessionHandle *session, const char *job_id, const char *path,
                                                            const char *tmp_path, char **new_job_id, TessaryNBTicket *nbticket)
{
    // The ID becomes part of a local path, and a slash in it would lead to another directory.
    if (is_blank(path) || is_blank(job_id) || std::strchr(job_id, '/')) return TESSARY_RESULT_BAD_PARAM;
    // Job "1234" without a tmp_path gives "./impose.1234"; with "/var/tmp" it gives
    // "/var/tmp/impose.1234".
    const std::string place = std::string(is_blank(tmp_path) ? "." : tmp_path) + "/impose." + job_id;
    // Jobs of different servers may have the same ID. Their files would get into one another's jobs.
    const Turn turn(place, patience_of(session->server_handle), nbticket);
    if (!turn) return TESSARY_RESULT_BUSY;
    Session transfers(session->server_handle, FT_openSession, FT_closeSession);
    if (failed(transfers.result())) return transfers.result();
    // Declared after the turn, so it is destroyed first. The other way round, the next call for
    // this place could start while its files are still being removed.
    AssemblyDirectory directory(place);
    if (const TessaryResult archived = archive_without_source(session, transfers, job_id, directory, nbticket); failed(archived))
        return archived;
    // Comes after the archive is complete, because making the directory removes the files in it.
    // An unreadable source and a copy that can't be written give the same result.
    if (!copy_file({session->server_handle, path, LocalEnd::Use::read}, directory.path() + source_file))
        return TESSARY_RESULT_ITEM_NOT_FOUND;

    // The restore makes a new job, so a repeated attempt could make a second one.
    forbid_repetition();
    Text job;
    const TessaryResult result = run_step(nbticket, {.window = Window{0, 49, fine_steps}}, [&](TessaryNBTicket *inner) {
        return JOBM_unarchiveFromPath_s(session, true, directory.path().c_str(), job.out(), inner);
    });
    // Handed over before the result is returned, so an ID that came along with a failure reaches
    // the caller too.
    job.hand_to(new_job_id);
    return result;
}
