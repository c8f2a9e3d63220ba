// The server's configuration to a local file and back.
#include <cstdlib>
#include <memory>

#include "api/shared/credentials.h"
#include "api/shared/local_files.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/results.h"
#include "api/shared/same_connection.h"
#include "api/shared/session.h"
#include "api/shared/step.h"

using namespace zorp10;

namespace {

// The server's file tree, as the programs on its host and as file transfer know it.
constexpr std::string_view local_root = "/scsi0";
constexpr std::string_view transfer_root = "/not-scsi0";

constexpr Window first_half{.from = 0, .to = 50, .refusals = Window::Refusals::to_trace};
constexpr Window second_half{.from = 50, .to = 99, .refusals = Window::Refusals::to_trace};

// The name in file transfer of a local path that lies in the server's tree.
std::optional<std::string> translate_local_path_to_remote(const char *path)
{
    if (!path) return std::nullopt;
    std::optional<std::string> remote;
    const std::unique_ptr<char, decltype(&std::free)> resolved(realpath(path, nullptr), std::free);
    if (const std::string_view real = resolved ? resolved.get() : ""; real.starts_with(local_root) && real != local_root) {
        remote = std::string(transfer_root).append(real.substr(local_root.size()));
        to_standard_error("remote file %s\n", remote->c_str());
    }
    if (std::string_view(path).starts_with(transfer_root)) remote = path;
    return remote;
}

// Where the server can reach the local file by itself. Nothing: it has to be transferred.
std::optional<std::string> place_on_server(TessaryServerHandle *server, const char *filename)
{
    const auto remote = translate_local_path_to_remote(filename);
    return init_he_is_me(server) ? remote : std::nullopt;
}

std::string temporary_file(const TemporaryDirectory &directory, TessaryServerHandle *server)
{
    return directory.path() + "configfile." + server->hostname + "." + std::to_string(read(server->uid)) + ".txt";
}

// A request that takes a file away and loses its reply is repeated, and finds the file gone.
bool may_have_met_itself(TessaryResult result, const SameConnection &connection)
{
    return result == TESSARY_RESULT_FILE_NOT_FOUND && !connection.stands();
}

TessaryResult download_and_delete(TessarySessionHandle *files, const char *remote, const char *local, TessaryNBTicket *ticket)
{
    const WholeFiles whole;
    const TessaryResult downloaded =
        run_step(ticket, {second_half}, [&](TessaryNBTicket *inner) { return FT_getFile(files, remote, local, inner); });
    if (failed(downloaded)) {
        tessary_trace1(__FILE__, __LINE__, "FT_getFile returned error %d %s %s\n", downloaded, remote, local);
        return downloaded;
    }
    const SameConnection connection(files->server_handle);
    const TessaryResult deleted = FT_delete(files, remote, nullptr);
    if (may_have_met_itself(deleted, connection)) return TESSARY_RESULT_OK;
    if (failed(deleted)) tessary_trace1(__FILE__, __LINE__, "FT_delete returned error %d %s\n", deleted, remote);
    return deleted;
}

// Whether a file that is gone has arrived isn't known, so the save begins again.
TessaryResult move_into_place(TessarySessionHandle *files, const char *saved, const char *place)
{
    const SameConnection connection(files->server_handle);
    const TessaryResult moved = FT_move(files, saved, place, nullptr);
    return may_have_met_itself(moved, connection) ? TESSARY_RESULT_CONNECTION_FAILED : moved;
}

TessaryResult upload(TessarySessionHandle *files, const char *local, const char *remote, TessaryNBTicket *ticket)
{
    const TessaryResult result =
        run_step(ticket, {first_half}, [&](TessaryNBTicket *inner) { return FT_putFile(files, local, remote, inner); });
    if (failed(result)) tessary_trace1(__FILE__, __LINE__, "FT_putFile %s %s %d\n", local ? local : "(null)", remote, result);
    return result;
}

// A restore may make the server drop its connections, and mustn't be repeated for that.
TessaryResult restore_from(TessaryServerHandle *server, const std::string &remote, TessaryNBTicket *ticket)
{
    const Credentials login = credentials_of(server);
    return run_step(ticket, {.window = second_half, .once = true}, [&](TessaryNBTicket *inner) {
        return trpc_physical_SERVER_restoreConfiguration(server, login.username.get(), login.password.get(), remote.c_str(),
                                                         inner);
    });
}

} // namespace

TessaryResult trpc_blocking_SERVER_saveConfiguration(TessaryServerHandle *server_handle, const char *filename,
                                                     TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!filename) return TESSARY_RESULT_BAD_PARAM;
    const auto in_place = place_on_server(server_handle, filename);

    Session files(server_handle, FT_openSession, FT_closeSession);
    if (failed(files.result())) return files.result();
    const TemporaryDirectory directory(files, TemporaryDirectory::AfterFailure::remove);
    if (failed(directory.result())) return directory.result();
    const std::string saved = temporary_file(directory, server_handle);
    const TessaryResult result = call_as_user(trpc_physical_SERVER_saveConfiguration, server_handle, saved.c_str());
    if (failed(result)) return result;

    if (!in_place) return download_and_delete(files, saved.c_str(), filename, nbticket);
    if (nb_is_canceled(nbticket)) return TESSARY_RESULT_CANCELED;
    return move_into_place(files, saved.c_str(), in_place->c_str());
}

TessaryResult trpc_blocking_SERVER_restoreConfiguration(TessaryServerHandle *server_handle, const char *filename,
                                                        TessaryNBTicket *nbticket)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto in_place = place_on_server(server_handle, filename);

    Session files(server_handle, FT_openSession, FT_closeSession);
    if (failed(files.result())) return files.result();
    if (in_place) return restore_from(server_handle, *in_place, nbticket);

    TemporaryDirectory directory(files, TemporaryDirectory::AfterFailure::remove);
    if (failed(directory.result())) return directory.result();
    const std::string uploaded = temporary_file(directory, server_handle);
    if (const TessaryResult result = upload(files, filename, uploaded.c_str(), nbticket); failed(result)) return result;
    if (nb_is_canceled(nbticket)) return TESSARY_RESULT_CANCELED; // the server hasn't begun to read
    return directory.note_reading(restore_from(server_handle, uploaded, nbticket));
}
