// How a container is written down. The server knows nothing of the grouping: it stands in attributes of the jobs.
#pragma once

#include <vector>

#include <zorp10/jobm.h>

#include "api/shared/attributes.h"

namespace zorp10::containers {

inline constexpr char container_key[] = "containerJob"; // on the container: its type, and below that its children
inline constexpr char child_key[] = "inContainer";      // on a child: its container's ID

// The value of container_key. Any other text, and none, reads as the original type; any other type is written like that.
const char *text_of(TessaryContainerJobType type);
TessaryContainerJobType type_named(const char *text);

// Its texts belong to the list or the arrays that it was found in, and are never NULL.
struct Child {
    const char *tag;
    const char *id;
};
using Children = std::vector<Child>;

// From all attributes of a job, in the order of its list. Nothing: the job is no container.
std::optional<Children> children_in(const TessaryAttributes *attributes);

// What makes a job a container, for JOBM_setJobAttributes. The server merges it into a list that the job has already.
AttributeList container_attribute(const char *type_text, const Children &children);

// Copies for a caller, NULL when there are no children.
void hand_over(const Children &children, char ***child_ids, char ***child_tags, int32 *child_count);

} // namespace zorp10::containers
