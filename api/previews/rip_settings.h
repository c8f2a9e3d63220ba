// What a set of previews depends on: the keys that change a job's raster, and the resolution at which it is ripped.
#pragma once

#include <zorp10/common.h>

namespace zorp10::previews {

inline constexpr char rerip_scope[] = "rerip";

struct Resolution {
    TessaryResult result = TESSARY_RESULT_OK; // of a step of which nothing is known; a refusal only narrows the choice
    int32 dpi = 0;                            // 0: there is none to choose
    int32 pixels = 0;                         // that it gives the shorter edge of the first page
};

// One that is just fine enough for images of that many pixels, as far as the server has it.
Resolution choose_resolution(TessarySessionHandle *session, const char *job_id, int32 image_size);

} // namespace zorp10::previews

ZORP_BEGIN

// get_interesting_keys2 for the scope "rerip".
TessaryResult get_interesting_keys(TessaryServerHandle *server_handle, char ***keys, char ***defaults, int32 *count);

// 1 when the lists agree in all the keys. Where one has no value for a key, that key's default counts; defaults may be NULL.
int32 check_attr_match(TessaryAttributes *first, TessaryAttributes *second, char **keys, char **defaults, int32 count);

// The square ones of device 0, ascending, and whether a preview may have any other. To find that out it sets the default
// "RIPPreviewMode" to "NO". It answers only for the open and close of its attribute session. Release the array with free().
TessaryResult jobm_get_server_resolutions(TessarySessionHandle *session, int32 **resolutions, int32 *count, int32 *free_choice);

// The shorter edge in points. 0: either is unknown.
int32 jobm_get_min_first_page_size(TessarySessionHandle *session, const char *job_id);

int32 jobm_calc_available_pixels(int32 points, int32 dpi);

ZORP_END
