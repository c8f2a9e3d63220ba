#include "api/logical_printers/initial_actions.h"

#include "api/logical_printers/record.h"

using namespace zorp10;
using namespace zorp10::lp;

namespace {

enum : unsigned { rip = 0x20, print = 0x10, hold_raster = 0x08, may_swap = 0x04, hold_pdl = 0x02, delete_when_done = 0x01 };

constexpr struct {
    const char *key;
    unsigned bit;
} action_keys[] = {
    {"rip", rip},           {"print", print},       {"hold raster", hold_raster},
    {"may swap", may_swap}, {"hold pdl", hold_pdl}, {"delete when done printing", delete_when_done},
};

struct ActionSpec {
    TessaryInitialAction action;
    const char *name;
    unsigned bits;
};

constexpr ActionSpec action_specs[] = {
    {TESSARY_INITIAL_ACTION_HOLD, "Spool", may_swap | hold_pdl},
    {TESSARY_INITIAL_ACTION_RIP_HOLD, "Process And Hold", rip | hold_raster | may_swap | hold_pdl},
    {TESSARY_INITIAL_ACTION_PRINT, "Print", rip | print | may_swap},
    {TESSARY_INITIAL_ACTION_PRINT_HOLD, "Print And Hold", rip | print | hold_raster | may_swap | hold_pdl},
    {TESSARY_INITIAL_ACTION_PRINT_DELETE, "Print And Delete", rip | print | may_swap | delete_when_done},
};

template <class Field>
const ActionSpec *spec_with(Field ActionSpec::*field, Field wanted)
{
    const ActionSpec *const found = std::ranges::find(action_specs, wanted, field);
    return found != std::end(action_specs) ? found : nullptr;
}

} // namespace

AttributeList lp::action_set_of(TessaryInitialAction action)
{
    const ActionSpec *const spec = spec_with(&ActionSpec::action, action);
    if (!spec) return {};
    ListBuilder set;
    for (const auto &[key, bit] : action_keys) set.add(key, yes_or_no(spec->bits & bit));
    return set.finish();
}

TessaryInitialAction lp::action_of(const TessaryAttributes *action_set)
{
    unsigned bits = 0;
    for (const auto &[key, bit] : action_keys)
        if (says_yes(action_set, key)) bits |= bit;
    const ActionSpec *const spec = spec_with(&ActionSpec::bits, bits);
    return spec ? spec->action : static_cast<TessaryInitialAction>(-1);
}

TessaryResult trpc_blocking_LP_getActionAttributes(TessaryInitialAction action, TessaryAttributes **action_attrs)
{
    if (!action_attrs) return TESSARY_RESULT_BAD_PARAM;
    AttributeList set = action_set_of(action);
    if (!set) return TESSARY_RESULT_KEY_NOT_FOUND;
    set.hand_to(action_attrs);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_LP_getActionName(TessaryInitialAction action, char **action_name)
{
    if (!action_name) return TESSARY_RESULT_BAD_PARAM;
    const ActionSpec *const spec = spec_with(&ActionSpec::action, action);
    if (!spec) return TESSARY_RESULT_KEY_NOT_FOUND;
    new_text(spec->name).hand_to(action_name);
    return TESSARY_RESULT_OK;
}
