// Files that the server makes of its configuration: archives and reports.
#include "api/configuration/server_paths.h"
#include "api/configuration/statuses.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/step.h"

using namespace zorp10;

namespace {

// What came of asking the server for a file.
struct Made {
    TessaryResult result;
    std::optional<std::string> path; // in file transfer
};

// Has the server make a file, by the call that start() starts.
TessaryResult have_made(Window window, TessaryNBTicket *ticket, const std::function<TessaryResult(TessaryNBTicket *)> &start)
{
    const WholeAnswers whole;
    return run_step(ticket, {window}, start);
}

// Without a window it reports nothing, and once it has begun no cancel reaches it.
TessaryResult download(TessarySessionHandle *files, const char *path, const char *filename, std::optional<Window> window,
                       TessaryNBTicket *ticket)
{
    const WholeFiles whole; // the server's copy is about to go
    const auto start = [&](TessaryNBTicket *inner) { return FT_getFile(files, path, filename, inner); };
    if (window) return run_step(ticket, {window}, start);
    return nb_is_canceled(ticket) ? TESSARY_RESULT_CANCELED : start(nullptr);
}

// The server's file is only a copy that can be made again, so it goes whatever becomes of the download.
TessaryResult fetch(TessaryServerHandle *server, const Made &made, const char *filename, std::optional<Window> window,
                    TessaryNBTicket *ticket)
{
    if (!made.path) return TESSARY_RESULT_FILE_NOT_FOUND;
    // A cancel that came with the reply has hidden its result, but the file is there and has to go.
    if (failed(made.result) && !nb_is_canceled(ticket)) return made.result;
    Session files(server, FT_openSession, FT_closeSession);
    if (failed(files.result())) return files.result();

    const TessaryResult result = download(files, made.path->c_str(), filename, window, ticket);
    FT_delete(files, made.path->c_str(), nullptr);
    return result;
}

TessaryResult pack_categories(TessaryServerHandle *server, char **categories, Statuses &statuses, char **path, Window window,
                              TessaryNBTicket *ticket)
{
    return have_made(window, ticket, [&](TessaryNBTicket *inner) {
        return trpc_physical_SYSCONF_saveConfigByCategories(server, categories, statuses.out(), statuses.count(), path, inner);
    });
}

// A save that has lost its connection may be repeated, and gets new statuses then.
TessaryResult end_save(Statuses &statuses, TessaryResult result)
{
    if (result == TESSARY_RESULT_CONNECTION_FAILED)
        statuses.withhold();
    else
        statuses.hand_over(result);
    return result;
}

} // namespace

TessaryResult trpc_blocking_SYSCONF_saveConfiguration(TessaryServerHandle *server_handle, const char *filename,
                                                      TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    Text path;
    const TessaryResult packed = have_made({0, 99}, nbticket, [&](TessaryNBTicket *inner) {
        return trpc_physical_SYSCONF_saveConfiguration(server_handle, path.out(), inner);
    });

    // This call alone names its file as file transfer does.
    const auto as_given = path && *path ? std::optional<std::string>(path.get()) : std::nullopt;
    return fetch(server_handle, {packed, as_given}, filename, std::nullopt, nbticket);
}

TessaryResult trpc_blocking_SYSCONF_saveConfigByCategories(TessaryServerHandle *server_handle, char **categories,
                                                           TessarySaveRestoreStatus **results, int32 *n_categories,
                                                           const char *filename, TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!n_categories) return TESSARY_RESULT_BAD_PARAM;
    Statuses statuses(results, n_categories);
    Text path;
    const TessaryResult packed = pack_categories(server_handle, categories, statuses, path.out(), {0, 69}, nbticket);

    const Made archive{packed, moved_below(transfer_root, path.get(), "tmp")};
    return end_save(statuses, fetch(server_handle, archive, filename, Window{70, 100}, nbticket));
}

TessaryResult trpc_blocking_SYSCONF_saveConfigByCategoriesEx(TessaryServerHandle *server_handle, char **categories,
                                                             TessarySaveRestoreStatus **results, int32 *n_categories,
                                                             char **server_file, TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!n_categories) return TESSARY_RESULT_BAD_PARAM;
    clear(server_file);
    Statuses statuses(results, n_categories);
    Owned<char, tessary_free> path;
    const TessaryResult packed = pack_categories(server_handle, categories, statuses, path.out(), {0, 99}, nbticket);
    if (end_save(statuses, packed) == TESSARY_RESULT_CONNECTION_FAILED) return packed;

    const auto name = moved_below(transfer_root, path.get(), "tmp/");
    if (name && server_file) new_text(*name).hand_to(server_file);
    return packed;
}

TessaryResult trpc_blocking_SYSCONF_getSystemConfiguration(TessaryServerHandle *server_handle, TessaryEcsFlags ecs_flags,
                                                           TessaryEcsFileFormat file_format, const char *client_locale,
                                                           const char *filename, TessaryEcsStatus *results,
                                                           TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    Text path;
    const TessaryResult written = have_made({0, 79}, nbticket, [&](TessaryNBTicket *inner) {
        return trpc_physical_SYSCONF_getSystemConfiguration(server_handle, ecs_flags, file_format, client_locale, path.out(),
                                                            results, inner);
    });

    const Made report{written, moved_below(transfer_root, path.get(), "tmp")};
    return fetch(server_handle, report, filename, Window{80, 100}, nbticket);
}
