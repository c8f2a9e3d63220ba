// The whole font store, to and from an archive that the server writes and reads.
#include <string>

#include "api/shared/local_files.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/same_connection.h"
#include "api/shared/session.h"
#include "api/shared/step.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr char archive_name[] = "FONT1.DAT";
constexpr char staging_root[] = "/harddisk0/tmp/TRPCFONTARCH/";

// The server's folder through which a local archive passes, with the session that reaches it.
class StagingFolder {
public:
    // When it goes in the end: a backup removes every folder that it could use, a restore every one that it tried to make.
    enum class Removal { if_usable, if_it_was_missing };

    StagingFolder(TessarySessionHandle *fonts, Removal removal)
        : path_(staging_root + std::to_string(fonts->session_id)), files_(fonts->server_handle, FT_openSession, FT_closeSession),
          result_(files_.result())
    {
        if (failed(result_)) return;
        boolean was_there = false;
        const TessaryResult asked = ask(FT_fileExists, files_, path_.c_str(), &was_there);
        result_ = failure_if_unknown(asked);
        if (failed(result_)) return;
        const bool is_missing = failed(asked) || !was_there;
        if (is_missing) result_ = make();
        removes_ = removal == Removal::if_usable ? !failed(result_) : is_missing;
    }
    ~StagingFolder()
    {
        if (removes_) FT_rmrfdir(files_, path_.c_str(), nullptr);
    }

    TessaryResult result() const { return result_; }
    TessarySessionHandle *files() { return files_; }
    std::string archive() const { return path_ + "/" + archive_name; }

    // For the result of a restore, which is given back. The folder stays when the server may still be reading.
    TessaryResult note_reading(TessaryResult result)
    {
        if (may_still_read(result)) removes_ = false;
        return result;
    }

private:
    // A request whose reply was lost is repeated, and then refused because it has done its work.
    TessaryResult make()
    {
        TessarySessionHandle *const files = files_;
        const SameConnection connection(files->server_handle);
        const TessaryResult made = FT_mkdir(files, path_.c_str(), nullptr);
        return made == TESSARY_RESULT_ITEM_EXISTS && !connection.stands() ? TESSARY_RESULT_OK : made;
    }

    const std::string path_;
    Session files_;
    TessaryResult result_;
    bool removes_ = false;
};

// An empty local directory would become the root.
bool is_usable(const char *path, int32 is_local) { return path && (*path || !is_local); }

std::string local_archive(const std::string &directory) { return with_slash(directory) + archive_name; }

Step filling(float32 from, float32 to)
{
    return {Window{.from = from, .to = to, .refusals = Window::Refusals::to_standard_error}};
}

TessaryResult write_archive(TessarySessionHandle *fonts, int32 to_client, const std::string &archive, const Step &step,
                            TessaryNBTicket *ticket)
{
    return run_step(ticket, step,
                    [&](TessaryNBTicket *inner) { return trpc_physical_FONT_backup(fonts, to_client, archive.c_str(), inner); });
}

TessaryResult read_archive(TessarySessionHandle *fonts, int32 from_client, const std::string &archive, const Step &step,
                           TessaryNBTicket *ticket)
{
    return run_step(ticket, step, [&](TessaryNBTicket *inner) {
        to_standard_error("trpc_blocking_FT_restore: put font font file: %s\n", archive.c_str());
        return trpc_physical_FONT_restore(fonts, from_client, archive.c_str(), inner);
    });
}

} // namespace

TessaryResult trpc_blocking_FONT_backup(TessarySessionHandle *handle, int32 to_client, const char *path,
                                        TessaryNBTicket *nbticket)
{
    if (!is_usable(path, to_client)) return TESSARY_RESULT_BAD_PARAM;
    if (!to_client) return write_archive(handle, to_client, std::string(path) + archive_name, filling(0, 99), nbticket);

    StagingFolder staging(handle, StagingFolder::Removal::if_usable);
    if (failed(staging.result())) return staging.result();
    const std::string staged = staging.archive(), local = local_archive(path);
    if (const TessaryResult written = write_archive(handle, to_client, staged, filling(0, 9), nbticket); failed(written))
        return written;
    const WholeFiles whole;
    return run_step(nbticket, filling(9, 98),
                    [&](TessaryNBTicket *inner) { return FT_getFile(staging.files(), staged.c_str(), local.c_str(), inner); });
}

TessaryResult trpc_blocking_FONT_restore(TessarySessionHandle *handle, int32 from_client, const char *path,
                                         TessaryNBTicket *nbticket)
{
    if (!is_usable(path, from_client)) return TESSARY_RESULT_BAD_PARAM;
    if (!from_client) return read_archive(handle, from_client, std::string(path) + archive_name, filling(0, 99), nbticket);

    StagingFolder staging(handle, StagingFolder::Removal::if_it_was_missing);
    if (failed(staging.result())) return staging.result();
    const std::string staged = staging.archive(), local = local_archive(path);
    const TessaryResult uploaded = run_step(nbticket, filling(0, 89), [&](TessaryNBTicket *inner) {
        return FT_putFile(staging.files(), local.c_str(), staged.c_str(), inner);
    });
    if (failed(uploaded)) return uploaded;
    if (nb_is_canceled(nbticket)) return TESSARY_RESULT_CANCELED; // the server hasn't begun to read
    return staging.note_reading(read_archive(handle, from_client, staged, filling(89, 98.9F), nbticket));
}
