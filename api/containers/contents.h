#pragma once

#include "api/containers/model.h"

namespace zorp10::containers {

// By the positions that the tags are, in hexadecimal. Nothing: the container is an original one, or its tags don't name each
// position once, so the list's own order is all there is.
std::optional<Children> ordered_by_tags(TessaryContainerJobType type, const Children &listed);

// A container as one read of its attributes shows it.
struct Contents {
    AttributeList attributes; // which own the children's texts
    Children children;        // in the container's order
    TessaryContainerJobType type = TESSARY_CJTYPE_ORIGINAL;

    TessaryResult read(TessarySessionHandle *session, const char *job_id);
    bool find_children(); // in what was read. False: the job is no container.
};

} // namespace zorp10::containers
