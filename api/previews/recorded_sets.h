// How sets of previews are written down in a job's attributes:
//
//     "pagePreviews"
//         "preview-FF:000042"                     the tag, from the server's clock
//             "size", "format", "rotation"
//             "images" = "2"                      "page_1", "page_2": the paths
//             "settings"                          what was written into the duplicate
//             "properties"                        what the job itself had for the keys of the scope "rerip"
#pragma once

#include <zorp10/jobm.h>

#include "api/settings/scope_keys.h"
#include "api/shared/attributes.h"

namespace zorp10::previews {

struct PreviewSet {
    int32 image_size;
    TessaryImageFormat format;
    AttributeList settings;
    AttributeList properties;
    int32 rotation = 0;
    std::vector<Text> pages{}; // NULL where a page has no image
};

// Each of the following that takes a job takes all its attributes.

// The first set that was made like the wanted one. NULL: there is none.
const char *matching_tag(const TessaryAttributes *job, const PreviewSet &wanted, const ScopeKeys &rerip);

AttributeList properties_of(const TessaryAttributes *job, const ScopeKeys &rerip);

bool has_set(const TessaryAttributes *job, const char *tag);

// For JOBM_setJobAttributes: the server merges it with the sets that the job has.
AttributeList create_page_preview_attrs(const char *tag, PreviewSet set);

} // namespace zorp10::previews
