// The server's configuration from an archive.
#include "api/configuration/server_paths.h"
#include "api/configuration/statuses.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/step.h"

using namespace zorp10;

namespace {

// An uploaded archive, as file transfer and the configuration service know it.
constexpr char uploaded_archive[] = "/not-scsi0/tmp/finalEncryptedZip";
constexpr char archive_for_service[] = "/scsi0/tmp/finalEncryptedZip";
constexpr int32 path_buffer_size = 256;

// A restore may make the server drop its connections. Repeated for that, it would never end.
Step restore_step(Window window) { return {.window = window, .once = true}; }

// Uploads the archive, has restore() name it to the server, and deletes it, also when only a part of it arrived. It stays
// while the server may still be reading it, and the next upload replaces it.
TessaryResult restore_local_file(TessaryServerHandle *server, const char *filename, Window upload_window, TessaryNBTicket *ticket,
                                 const std::function<TessaryResult(const char *path)> &restore)
{
    Session files(server, FT_openSession, FT_closeSession);
    if (failed(files.result())) return TESSARY_RESULT_FILE_NOT_FOUND;

    Text path;
    TessaryResult result = run_step(
        ticket, {upload_window}, [&](TessaryNBTicket *inner) { return sysconf_upload_file(files, filename, path.out(), inner); });
    const bool will_be_read = !failed(result) && !nb_is_canceled(ticket);
    if (!failed(result)) result = restore(path.get());
    if (!will_be_read || !may_still_read(result)) FT_delete(files, uploaded_archive, nullptr);
    return result;
}

TessaryResult restore_categories(TessaryServerHandle *server, char **categories, TessarySaveRestoreStatus **results,
                                 int32 *n_categories, const char *path, Window window, TessaryNBTicket *ticket)
{
    Statuses statuses(results, n_categories);
    const WholeAnswers whole;
    const TessaryResult result = run_step(ticket, restore_step(window), [&](TessaryNBTicket *inner) {
        return trpc_physical_SYSCONF_restoreConfigByCategories(server, categories, statuses.out(), statuses.count(), path, inner);
    });
    statuses.hand_over(result);
    return result;
}

} // namespace

TessaryResult sysconf_upload_file(TessarySessionHandle *handle, const char *filename, char **server_path,
                                  TessaryNBTicket *nbticket)
{
    if (!server_path) return TESSARY_RESULT_BAD_PARAM;
    *server_path = static_cast<char *>(tessary_core_malloc(path_buffer_size));
    if (!*server_path) return TESSARY_RESULT_SYSTEM_ERROR;
    std::ranges::copy(archive_for_service, *server_path);
    return FT_putFile(handle, filename, uploaded_archive, nbticket);
}

// No server tells what an archive holds, and the library can't read one.
TessaryResult trpc_blocking_SYSCONF_getFileCategories(TessaryServerHandle *, char ***, int32 *, const char *, TessaryNBTicket *)
{
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_SYSCONF_restoreConfiguration(TessaryServerHandle *server_handle, const char *filename,
                                                         TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    return restore_local_file(server_handle, filename, {.from = 0, .to = 50, .every = 5}, nbticket, [&](const char *path) {
        return run_step(nbticket, restore_step({.from = 50, .to = 99, .every = 5}), [&](TessaryNBTicket *inner) {
            return trpc_physical_SYSCONF_restoreConfiguration(server_handle, path, inner);
        });
    });
}

TessaryResult trpc_blocking_SYSCONF_restoreConfigByCategories(TessaryServerHandle *server_handle, char **categories,
                                                              TessarySaveRestoreStatus **results, int32 *n_categories,
                                                              const char *filename, TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!n_categories) return TESSARY_RESULT_BAD_PARAM;
    return restore_local_file(server_handle, filename, {0, 29}, nbticket, [&](const char *path) {
        return restore_categories(server_handle, categories, results, n_categories, path, {30, 100}, nbticket);
    });
}

TessaryResult trpc_blocking_SYSCONF_restoreConfigByCategoriesEx(TessaryServerHandle *server_handle, char **categories,
                                                                TessarySaveRestoreStatus **results, int32 *n_categories,
                                                                const char *server_name, TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto path = moved_below(service_root, server_name, "tmp/");
    if (!n_categories || !path || !std::strstr(server_name, transfer_root)) return TESSARY_RESULT_BAD_PARAM;
    return restore_categories(server_handle, categories, results, n_categories, path->c_str(), {0, 99}, nbticket);
}
