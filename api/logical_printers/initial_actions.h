// A record spells an initial action as a set of six keys, each "yes" or "no".
#pragma once

#include "api/shared/attributes.h"

namespace zorp10::lp {

// NULL for an action that a logical printer can't take.
AttributeList action_set_of(TessaryInitialAction action);

// -1 for a set that stands for no action, and for NULL.
TessaryInitialAction action_of(const TessaryAttributes *action_set);

} // namespace zorp10::lp
