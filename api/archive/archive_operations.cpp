// The operations that archive a job, and what they do about containers.
#include <unordered_map>

#include "api/archive/archive_job.h"
#include "api/archive/child_list.h"
#include "api/archive/container.h"
#include "api/archive/directory.h"
#include "api/jobs/single_job.h"
#include "api/shared/paths.h"
#include "api/shared/results.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

// Tells other clients that the container is being archived, as long as it lives.
class PendingMark {
public:
    // Keeps the pointer to the id and not a copy, so the text must outlive the mark. The result of
    // setting the attribute is ignored: archiving goes on without a mark.
    PendingMark(TessarySessionHandle *session, const char *job_id) : session_(session), job_id_(job_id)
    {
        JOBM_setJobAttribute(session_, job_id_, key, "archive", nullptr);
    }
    ~PendingMark() { clear_attribute(session_, job_id_, key); }
    PendingMark(const PendingMark &) = delete;
    PendingMark &operator=(const PendingMark &) = delete;

private:
    static constexpr char key[] = "container action pending";

    TessarySessionHandle *const session_;
    const char *const job_id_;
};

// The name is handed over even when the result is a failure, since an archive may exist by then.
// Callers can't take a name for a sign of success.
TessaryResult archive_one(TessarySessionHandle *session, const char *job_id, const ArchiveOrder &order, char **archive_name,
                          TessaryNBTicket *ticket)
{
    Archived archived = archive_job(session, job_id, order, ticket);
    if (archived.name) forbid_repetition(); // the next run wouldn't know that it has to release the name
    archived.name.hand_to(archive_name);
    return archived.result;
}

// A full archive takes the job away, and its container is to keep it.
TessaryResult archive_without_children(TessarySessionHandle *session, const char *job_id, ContainerContents &contents,
                                       const ArchiveOrder &order, char **archive_name, TessaryNBTicket *ticket)
{
    // Membership matters just for a full archive, so the question to the server is saved
    // otherwise.
    if (order.full)
        if (const TessaryResult read = read_membership(session, job_id, contents); failed(read)) return read;
    if (!order.full || !contents.is_child) return archive_one(session, job_id, order, archive_name, ticket);

    // Comes before the duplicate is made, as another run would make one more. The duplicate is
    // then archived and used up in place of the original, which stays in its container.
    forbid_repetition();
    char duplicate[job_id_size] = "";
    const TessaryResult duplicated = JOBM_duplicateJob(session, job_id, duplicate, nullptr);
    if (const TessaryResult made = with_duplicate(duplicated, duplicate, job_id); failed(made)) return made;
    return archive_one(session, duplicate, order, archive_name, ticket);
}

TessaryResult archive_container(TessarySessionHandle *session, const char *job_id, const ContainerContents &contents,
                                const ArchiveOrder &order, char **archive_name, TessaryNBTicket *ticket)
{
    // The child list is written last, when a full archive has already taken the jobs. A child that
    // can't be listed must therefore stop the operation before the first archive. On the server no
    // list is written, so nothing is checked.
    if (order.to_client && !std::ranges::all_of(contents.children, fits_child_list)) return TESSARY_RESULT_GENERAL_FAILURE;
    const PendingMark mark(session, job_id);
    ContainerProgress progress(ticket, contents);
    // This operation archives a single job without looking for children. The container itself can
    // go through it without starting over, and a child isn't duplicated first, though it belongs
    // to a container.
    const auto archive_into = [&](const std::string &folder, const char *job, char **name) {
        return progress.next_job([&](TessaryNBTicket *inner) {
            return JOBM_archiveJob2_s(session, job, order.save_thumbnail, order.save_raster, order.to_client, folder.c_str(),
                                      name, order.full, false, inner);
        });
    };

    // The container goes first because its archive is the folder for the children. A failure here
    // or at a child returns at once; archives already made stay.
    if (const TessaryResult result = archive_into(order.folder, job_id, archive_name); failed(result)) return result;
    // On the client, path "/a" and archive name "X" give "/a/X", and the children's directories
    // are made in there. On the server they all share the order's folder.
    const std::string folder = order.to_client ? with_slash(order.folder) + *archive_name : order.folder;
    ChildList list;
    // The keys are views of the strings in contents.children, which must stay unchanged while the
    // map lives.
    std::unordered_map<std::string_view, Text> names;
    for (const std::string &child : contents.children) {
        // A batch list may name a job twice. Its second archive would be made after its data has gone.
        const auto [name, is_new] = names.try_emplace(child);
        if (!is_new)
            progress.pass_over();
        else if (const TessaryResult result = archive_into(folder, child.c_str(), name->second.out()); failed(result))
            return result;
        // A repeated child gets its line again with the name from its first archive: children A,
        // B, A make two archives and three lines.
        if (order.to_client) list.push_back({child, name->second.get()});
    }
    if (!order.to_client) return TESSARY_RESULT_OK;
    const std::string directory = folder + '/';
    const TessaryResult written = write_child_list(directory, list);
    // When the archive isn't full, the list isn't forced to disk.
    if (failed(written) || !order.full) return written;
    // Both are arguments, so the directory is synced even if the file's sync fails. The file's
    // failure is the one reported first.
    return first_failure(sync_to_disk(directory + child_list_file), sync_to_disk(directory));
}

// A NULL path becomes an empty folder, which is_sound refuses. The values go in by position, so
// their order must follow the fields of ArchiveOrder.
ArchiveOrder order_of(boolean save_thumbnail, boolean save_raster, boolean to_client, const char *path, boolean full)
{
    return {save_thumbnail != 0, save_raster != 0, to_client != 0, path ? path : "", full != 0};
}

} // namespace

TessaryResult trpc_blocking_JOBM_archiveJob(TessarySessionHandle *session, const char *job_id, boolean save_thumbnail,
                                            boolean save_raster, boolean archive_to_client, const char *archive_path,
                                            char **archive_name, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_archiveJobEx(session, job_id, save_thumbnail, save_raster, archive_to_client, archive_path,
                                           archive_name, true, nbticket);
}

TessaryResult trpc_blocking_JOBM_archiveJobEx(TessarySessionHandle *session, const char *job_id, boolean save_thumbnail,
                                              boolean save_raster, boolean archive_to_client, const char *archive_path,
                                              char **archive_name, boolean full_archive, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_archiveJob2(session, job_id, save_thumbnail, save_raster, archive_to_client, archive_path,
                                          archive_name, full_archive, false, nbticket);
}

TessaryResult trpc_blocking_JOBM_archiveJob2(TessarySessionHandle *session, const char *job_id, boolean save_thumbnail,
                                             boolean save_raster, boolean archive_to_client, const char *archive_path,
                                             char **archive_name, boolean full_archive, boolean, TessaryNBTicket *nbticket)
{
    // Done ahead of the checks, so that an early failure leaves no stale name with the caller.
    clear(archive_name);
    const ArchiveOrder order = order_of(save_thumbnail, save_raster, archive_to_client, archive_path, full_archive);
    // The folder is checked before the server is asked for anything. The _s operation below leaves
    // that to archive_job.
    if (!archive_name || !is_sound(order)) return TESSARY_RESULT_BAD_PARAM;
    ContainerContents contents;
    if (const TessaryResult read = read_children(session, job_id, contents); failed(read)) return read;
    return contents.children.empty() ? archive_without_children(session, job_id, contents, order, archive_name, nbticket)
                                     : archive_container(session, job_id, contents, order, archive_name, nbticket);
}

TessaryResult trpc_blocking_JOBM_archiveJob2_s(TessarySessionHandle *session, const char *job_id, boolean save_thumbnail,
                                               boolean save_raster, boolean archive_to_client, const char *archive_path,
                                               char **archive_name, boolean full_archive, boolean utf8_path,
                                               TessaryNBTicket *nbticket)
{
    clear(archive_name);
    if (!archive_name) return TESSARY_RESULT_BAD_PARAM;
    ArchiveOrder order = order_of(save_thumbnail, save_raster, archive_to_client, archive_path, full_archive);
    // Not part of order_of, since this is the one operation here that lets the caller say so.
    order.utf8_path = utf8_path;
    return archive_one(session, job_id, order, archive_name, nbticket);
}
