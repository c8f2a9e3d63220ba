// A font that the server installs itself, from an uploaded file.
#include "api/shared/paths.h"
#include "api/shared/results.h"
#include "api/shared/session.h"

using namespace zorp10;

namespace {

std::string base_name(std::string_view path) { return std::string(path.substr(path.find_last_of("/\\") + 1)); }

} // namespace

TessaryResult trpc_blocking_FONT_download(TessarySessionHandle *handle, int32 device_index, const char *filename,
                                          TessaryFontFormatType font_format, TessaryServerPdlType pdl, TessaryNBTicket *)
{
    if (!filename) return TESSARY_RESULT_BAD_PARAM;
    Session files(handle->server_handle, FT_openSession, FT_closeSession);
    if (failed(files.result())) return files.result();
    TemporaryDirectory directory(files, TemporaryDirectory::AfterFailure::leave);
    if (failed(directory.result())) return directory.result();

    const std::string uploaded = directory.path() + base_name(filename);
    if (const TessaryResult sent = FT_putFile(files, filename, uploaded.c_str(), nullptr); failed(sent)) return sent;
    return directory.note_reading(trpc_physical_FONT_download(handle, device_index, uploaded.c_str(), font_format, pdl, nullptr));
}
