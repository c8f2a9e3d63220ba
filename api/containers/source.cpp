#include "api/containers/source.h"

#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/session.h"

namespace zorp10::containers {
namespace {

// A write never shortens a file, so what is left of the old text becomes one line of comment. Its length is the server's word,
// so that line is made a piece at a time.
TessaryResult write_padded(TessarySessionHandle *files, const char *path, std::string_view text, int32 old_length)
{
    constexpr int32 piece_size = 131072;
    const int64 size = std::max<int64>(std::ssize(text), old_length);
    const Text buffer(static_cast<char *>(tessary_core_malloc(piece_size)));
    if (!buffer || !std::in_range<int32>(size)) return TESSARY_RESULT_GENERAL_FAILURE;
    TessaryResult result = TESSARY_RESULT_OK;
    for (int64 offset = 0; offset < size && !failed(result); offset += piece_size) {
        const auto length = static_cast<int32>(std::min<int64>(piece_size, size - offset));
        *std::fill_n(buffer.get(), length - 1, '#') = offset + length == size ? '\n' : '#';
        text.remove_prefix(text.copy(buffer.get(), static_cast<std::size_t>(length)));
        result = FT_write(files, path, buffer.get(), static_cast<int32>(offset), length, nullptr);
    }
    return result;
}

// In place: an upload would delete the file first, and leave the job without a source meanwhile.
TessaryResult overwrite_source(TessarySessionHandle *session, const char *job_id, std::string_view text)
{
    Session files(session->server_handle, FT_openSession, FT_closeSession);
    if (failed(files.result())) return files.result();

    char path[512] = "";
    if (const TessaryResult named = JOBM_getSourceFilename(session, job_id, 0, path, nullptr); failed(named)) return named;
    if (!*path) return TESSARY_RESULT_PROTOCOL_ERROR;

    int32 length = 0;
    if (const TessaryResult measured = ask(FT_getFileLength, files, path, &length); failed(measured)) return measured;
    return length < 0 ? TESSARY_RESULT_PROTOCOL_ERROR : write_padded(files, path, text, length);
}

} // namespace

TessaryResult replace_source(TessarySessionHandle *session, const char *container, TessaryContainerJobType type,
                             const char *jobfile)
{
    if (type == TESSARY_CJTYPE_BATCH_LIST) return overwrite_source(session, container, jobfile);
    return JOBM_updateSourceData(session, container, jobfile, nullptr);
}

} // namespace zorp10::containers
