// The image of one page, for the first page's preview and for the sets. Each names the layer of the operation to call.
#pragma once

#include <array>

#include "api/shared/outcome.h"
#include "api/shared/owned.h"

namespace zorp10::previews {

struct ImageKind {
    TessaryImageSize size;
    int32 edge; // both height and width, in pixels
    TessaryImageFormat format;
};

struct PageImage {
    TessaryResult result = TESSARY_RESULT_OK;
    std::array<char, 512> path{};
    int32 rotation = 0;
};

inline PageImage request_image(TessarySessionHandle *session, const char *job_id, int32 page, const ImageKind &kind,
                               decltype(JOBM_getPreviewFilename2) *request = JOBM_getPreviewFilename2)
{
    PageImage image;
    image.result = ask(request, session, job_id, page, kind.size, 1.0F, kind.edge, kind.edge, kind.format, image.path.data(),
                       &image.rotation);
    image.result = with_output(image.result, image.path[0] != '\0');
    return image;
}

} // namespace zorp10::previews
