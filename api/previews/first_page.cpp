// The image of a job's first page, also from servers that have no call for it.
#include "api/jobs/single_job.h"
#include "api/previews/page_image.h"
#include "api/shared/fallback.h"
#include "api/shared/features.h"
#include "api/shared/numbers.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::previews;

namespace {

ImageKind kind_for(TessaryServerHandle *server)
{
    const bool is_old = version_of(trpc_blocking_JOBM_query_api_version, server) < Version{3, 57};
    return {is_old ? TESSARY_IMAGE_SIZE_THUMBNAIL : TESSARY_IMAGE_SIZE_USER_SIZE_MAX, 512, TESSARY_IMAGE_FORMAT_JPG};
}

TessaryResult render(TessarySessionHandle *session, const char *job_id, const ImageKind &kind, Text &path, int32 *rotation)
{
    const PageImage image = request_image(session, job_id, 1, kind, trpc_blocking_JOBM_getPreviewFilename2);
    if (failed(image.result)) return image.result;
    path = new_text(image.path.data());
    put(rotation, image.rotation);
    return TESSARY_RESULT_OK;
}

TessaryResult from_raster_or_cache(TessarySessionHandle *session, const char *job_id, const ImageKind &kind, bool prefer_cache,
                                   Text &path, int32 *rotation)
{
    JobReader job(session, job_id, trpc_blocking_JOBM_getJobAttribute);
    Text cached = job.value("cached preview image");
    const Text cached_format = job.value("cached preview format");
    const Text cached_rotation = job.value("cached preview rotation");
    const Text raster = job.value("has disk raster?");
    if (failed(job.result())) return job.result();

    const bool has_cache = cached && leading_number<int32>(cached_format.get()) == TESSARY_IMAGE_FORMAT_JPG;
    const bool has_raster = are_equal(raster.get(), "yes");
    if (has_raster && !(prefer_cache && has_cache)) return render(session, job_id, kind, path, rotation);
    if (!has_cache) return TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
    path = std::move(cached);
    put(rotation, leading_number<int32>(cached_rotation.get()).value_or(0));
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_JOBM_previewFirstPage2(TessarySessionHandle *session, const char *JobID, boolean prefer_cache,
                                                   char **remote_path, int32 *rotation, TessaryNBTicket *)
{
    Text path;
    const auto ask_server = [&] {
        return trpc_physical_JOBM_previewFirstPage2(session, JobID, prefer_cache, remote_path ? path.out() : nullptr, rotation,
                                                    nullptr);
    };
    const auto compose = [&] {
        const ImageKind kind = kind_for(session->server_handle);
        if (!JobID || !remote_path) return TESSARY_RESULT_BAD_PARAM;
        clear(remote_path, rotation);
        return from_raster_or_cache(session, JobID, kind, prefer_cache, path, rotation);
    };
    const TessaryResult result = with_fallback(ask_server, compose, path);
    if (!failed(result)) path.hand_to(remote_path);
    return result;
}

TessaryResult trpc_blocking_JOBM_previewFirstPage(TessarySessionHandle *session, const char *JobID, char **remote_path,
                                                  TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_previewFirstPage2(session, JobID, false, remote_path, nullptr, nbticket);
}
