/*
 * Archives one job in two stages: the copy is made first, and then the server is told to conclude.
 * On the server the copy is a single request; on the client it means asking for a file list,
 * making a directory, and downloading into it. Up to the end of the copy a failure leaves no
 * client directory behind. Once the conclusion begins, the directory stays whatever happens, and
 * its name and path go back to the caller with the result. An Archiving object holds the state of
 * one such run and is used once.
 */
#include "api/archive/archive_job.h"

#include <cerrno>

#include "api/archive/directory.h"
#include "api/archive/encodings.h"
#include "api/archive/progress.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "services/call.h"

namespace zorp10::archive {
namespace {

bool needs_workaround(TessaryServerHandle *server)
{
    tshx *const record = tessary_get_tshx(server);
    // A server without a record is treated like one that needs the workaround.
    return !record || read(record->archive_workaround);
}

class Archiving {
public:
    Archiving(TessarySessionHandle *session, const char *job_id, const ArchiveOrder &order, TessaryNBTicket *ticket)
        : session_(session), job_id_(job_id), order_(order), ticket_(ticket)
    {
    }

    Archived run()
    {
        const Utf8Texts utf8 = ask_for_utf8(session_->server_handle);
        // If the caller's path is already UTF-8, an empty set of converters goes along in place of
        // the server's.
        TessaryResult result = order_.to_client ? copy_to_client(order_.utf8_path ? Utf8Texts() : utf8) : copy_on_server();
        if (!failed(result)) result = conclude();
        return {result, std::move(prepared_.archive_name), std::move(directory_)};
    }

private:
    TessaryResult copy_on_server()
    {
        // Comes before the request, since a repeated request could archive the job a second time.
        // The copy to the client does without this until conclude, because a failed attempt there
        // removes its directory.
        forbid_repetition();
        const TessaryResult result = run_step(ticket_, {.window = whole_progress}, [&](TessaryNBTicket *inner) {
            return prepared_.request(session_, job_id_, order_, inner);
        });
        return with_output(result, prepared_.is_answered());
    }

    TessaryResult copy_to_client(const Utf8Texts &utf8)
    {
        if (const TessaryResult prepared = prepared_.request(session_, job_id_, order_); failed(prepared)) return prepared;
        if (!prepared_.has_file_list()) return TESSARY_RESULT_PROTOCOL_ERROR;
        Text converted;
        const TessaryResult titled = title_in_utf8(session_->server_handle, prepared_.title(), utf8, converted);
        if (failed(titled)) return titled;
        Session transfers(session_->server_handle, FT_openSession, FT_closeSession);
        if (failed(transfers.result())) return transfers.result();
        return make_directory(transfers, converted ? converted.get() : prepared_.title());
    }

    // Leaves a whole directory, or none.
    TessaryResult make_directory(Session &transfers, const char *title)
    {
        // The server's name for the archive gives way to that of the directory made here, which is
        // set at the end. After a failure in between there is no name to hand out.
        prepared_.archive_name.reset();
        std::vector<Preparation::File> files = prepared_.files();
        NewDirectory archive;
        // Each round makes the folder anew and then the directory in it. Only ENOENT, the folder
        // gone between the two steps, leads to another round, and after 100 rounds the error
        // stands.
        int attempts_left = 100; // a folder that other processes use too is removed by each that finds it empty
        do {
            if (const TessaryResult made = order_.make_folder ? order_.make_folder() : TESSARY_RESULT_OK; failed(made))
                return made;
            archive = make_archive_directory(order_.folder, title);
        } while (archive.error == ENOENT && order_.make_folder && --attempts_left > 0);
        if (archive.error) return files.empty() ? TESSARY_RESULT_SYSTEM_ERROR : TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
        std::string directory = order_.folder + archive.name + '/';
        // Stands before the first download, so that each early return from here on removes the
        // directory. Only keep() ends that.
        DirectoryGuard guard(directory);

        TessaryResult result = download(transfers, files, directory);
        transfers.close();
        if (!failed(result)) result = write_file(directory + description_file, prepared_.description(title));
        // Written after the files and the description, so a directory that has the marker has the
        // rest as well.
        if (!failed(result)) result = write_file(directory + completion_marker, "");
        if (!failed(result) && order_.full) result = secure(directory, files);
        if (!failed(result)) result = failure_if_in_vain(session_->server_handle);
        if (failed(result)) return result;

        // The name is made while the guard still holds: if memory runs out here, the directory
        // goes too.
        prepared_.archive_name = new_text(archive.name);
        guard.keep();
        directory_ = std::move(directory);
        return TESSARY_RESULT_OK;
    }

    TessaryResult download(Session &transfers, std::vector<Preparation::File> &files, const std::string &directory)
    {
        // The sizes have to be known before the first transfer, because each file's share of the
        // progress is its size against the total.
        const Measured measured = measure(transfers, files);
        if (failed(measured.result)) return measured.result;
        ByteProgress progress(ticket_, measured.total, order_.progress_end);
        const WholeAnswers whole; // the copies may become the only ones
        for (const Preparation::File &file : files) {
            const auto path = path_in(directory, file.name, "");
            if (!path) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
            const TessaryResult result = progress.transfer(file.size, [&](TessaryNBTicket *inner) {
                return FT_getFileEx(transfers, file.on_server, path->c_str(), order_.utf8_path, inner);
            });
            if (failed(result)) return result;
        }
        return TESSARY_RESULT_OK;
    }

    // A power failure mustn't take the archive when the server has dropped the job. A slow disk may need minutes, so a cancel
    // still counts.
    TessaryResult secure(const std::string &directory, const std::vector<Preparation::File> &files) const
    {
        // Files come first, then the directory that names them, then the folder that names the
        // directory. For "/a/X/" the last two are "/a/X/" and "/a/".
        std::vector<std::string> paths{directory + description_file, directory + completion_marker};
        for (const Preparation::File &file : files) paths.push_back(directory + file.name);
        paths.insert(paths.end(), {directory, order_.folder});
        for (const std::string &path : paths) {
            if (const TessaryResult synced = sync_to_disk(path); failed(synced)) return synced;
            // Still ahead of keep(), so a cancel here gives up the directory while the server has
            // its job.
            if (nb_is_canceled(ticket_)) return TESSARY_RESULT_CANCELED;
        }
        return TESSARY_RESULT_OK;
    }

    // From here on the archive may be the job's only copy, so nothing removes it, and no second one is made. The caller gets
    // its name whatever happens.
    TessaryResult conclude()
    try {
        forbid_repetition();
        const std::string &path = order_.to_client ? directory_ : order_.folder;
        // Tested before finalize, as the workaround finalizes in its own way. An archive that
        // isn't full skips finalize, and just its path is recorded.
        if (order_.full && order_.to_client && needs_workaround(session_->server_handle)) return conclude_with_workaround();
        const TessaryResult finalized = order_.full ? finalize(order_.to_client, path) : TESSARY_RESULT_OK;
        return failed(finalized) ? finalized : record_utf8_path(session_, job_id_, path);
    } catch (const std::bad_alloc &) {
        // Turned into a result, because an exception would take the name and the directory past
        // the caller, who needs both.
        return TESSARY_RESULT_SYSTEM_ERROR;
    }

    // Such a server can't be trusted with a job that is on the client alone. It keeps an archive too, and the client itself
    // writes down where its own lies.
    TessaryResult conclude_with_workaround()
    {
        // Passes false although the path is the client's: the server is not to count the job as
        // moved to the client.
        if (const TessaryResult finalized = finalize(false, directory_); failed(finalized)) return finalized;
        const TessaryResult removed =
            trpc_blocking_JOBM_performActionForSingleJob(session_, TESSARY_JOBACTION_REMOVE_RASTER, job_id_, nullptr);
        // A second object, so that the server's answer doesn't overwrite the client's archive name
        // in prepared_.
        Preparation on_server;
        TessaryResult result = on_server.request(session_, job_id_, {.folder = server_folder});
        result = with_output(result, on_server.is_answered());
        if (!failed(result)) result = JOBM_setJobAttribute(session_, job_id_, on_client_key, "yes", nullptr);
        if (failed(result)) return result;
        const TessaryResult recorded = record_utf8_path(session_, job_id_, directory_);
        // A known failure ends here. After an unknown one the path is still written below, and the
        // unknown result is returned in the end.
        if (failed(recorded) && !is_unknown(recorded)) return recorded;
        // Whatever has become of those two steps, the job needs the way to its archive.
        result = JOBM_setJobAttribute(session_, job_id_, path_key, directory_.c_str(), nullptr);
        return first_failure(first_failure(recorded, result), failure_if_unknown(removed));
    }

    TessaryResult finalize(bool to_client, const std::string &path)
    {
        return trpc_physical_JOBM_finalizeArchive(session_, job_id_, to_client, path.c_str(), nullptr);
    }

    TessarySessionHandle *const session_;
    const char *const job_id_;
    const ArchiveOrder &order_;
    TessaryNBTicket *const ticket_;
    Preparation prepared_;
    std::string directory_;
};

} // namespace

bool is_sound(const ArchiveOrder &order)
{
    return !order.folder.empty() && (!order.to_client || has_room_for_archive(with_slash(order.folder)));
}

Archived archive_job(TessarySessionHandle *session, const char *job_id, ArchiveOrder order, TessaryNBTicket *ticket)
{
    if (!is_sound(order)) return {TESSARY_RESULT_BAD_PARAM};
    // The later steps join folder and name without a separator, so the slash must be there before
    // run. The order is this function's own copy, which Archiving refers to until run returns.
    order.folder = with_slash(order.folder);
    return Archiving(session, job_id, order, ticket).run();
}

} // namespace zorp10::archive
