// Between a logical printer's record and the flat parameters that set it up or read it back in one call.
#include <string>

#include "api/logical_printers/initial_actions.h"
#include "api/logical_printers/record.h"
#include "api/shared/numbers.h"
#include "api/shared/outcome.h"

using namespace zorp10;
using namespace zorp10::lp;

namespace {

// The paths of one of the roles in which a logical printer can serve.
struct Role {
    const char *is_type;
    const char *is_active;
    const char *initial_action;
};
constexpr Role hot_folder{"setting_hotfolder/is_type", "setting_hotfolder/is_active", "setting_hotfolder/initial_action"};
constexpr Role virtual_printer{"setting_virtualPrinter/is_type", "setting_virtualPrinter/is_active",
                               "setting_virtualPrinter/initial_action"};
constexpr Role preset{"setting_preset/is_type", "setting_preset/is_active", nullptr};

constexpr const char *description_key = "description";
constexpr const char *instructions_key = "processing instructions";
constexpr const char *device_key = "device index"; // the server's to write
constexpr const char *queue = "print";

TessaryResult check_device(TessaryServerHandle *server, int32 device_index)
{
    int32 devices = 0;
    if (const TessaryResult counted = trpc_blocking_DEV_getNumDevices(server, &devices, nullptr); failed(counted)) return counted;
    if (const auto code = static_cast<TessaryResult>(devices); is_unknown(code)) return code;
    return device_index >= 0 && device_index < devices ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_DEVICE_INDEX;
}

void write_switches(TessaryAttributes &record, const Role &role, boolean is_type, boolean is_active)
{
    Leaf(record, role.is_type).set_value(yes_or_no(is_type));
    Leaf(record, role.is_active).set_value(yes_or_no(is_active));
}

void write_action(TessaryAttributes &record, const Role &role, TessaryInitialAction action)
{
    if (AttributeList set = action_set_of(action))
        Leaf(record, role.initial_action).set_value(std::to_string(action).c_str()).set_nested(std::move(set));
}

void read_role(const TessaryAttributes *record, const Role &role, boolean *is_type, boolean *is_active,
               TessaryInitialAction *action = nullptr)
{
    put(is_type, says_yes(record, role.is_type));
    put(is_active, says_yes(record, role.is_active));
    if (action) *action = action_of(nested_at(record, role.initial_action));
}

} // namespace

TessaryResult trpc_blocking_LP_initializeLogicalPrinter(TessarySessionHandle *handle, const char *lpname, int32 device_index,
                                                        boolean hotfolder_type, boolean hotfolder_active,
                                                        TessaryInitialAction hotfolder_action, boolean virtualPrinter_type,
                                                        boolean virtualPrinter_active, TessaryInitialAction virtualPrinter_action,
                                                        boolean preset_type, boolean preset_active, const char *description,
                                                        TessaryAttributes *processing_instructions, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (const TessaryResult checked = check_device(handle->server_handle, device_index); failed(checked)) return checked;

    const Record::List record = new_record<TessaryAttributes>();
    write_switches(*record, hot_folder, hotfolder_type, hotfolder_active);
    write_switches(*record, virtual_printer, virtualPrinter_type, virtualPrinter_active);
    write_switches(*record, preset, preset_type, preset_active);
    write_action(*record, hot_folder, hotfolder_action);
    write_action(*record, virtual_printer, virtualPrinter_action);
    if (description) Leaf(*record, description_key).set_value(description);
    if (processing_instructions) Leaf(*record, instructions_key).set_nested(deep_copy(processing_instructions));
    return trpc_blocking_LP_createLogicalPrinter(handle, device_index, lpname, queue, record.get(), nullptr);
}

TessaryResult trpc_blocking_LP_retrieveLogicalPrinter(TessarySessionHandle *handle, const char *lpname, int32 *device_index,
                                                      boolean *hotfolder_type, boolean *hotfolder_active,
                                                      TessaryInitialAction *hotfolder_action, boolean *virtualPrinter_type,
                                                      boolean *virtualPrinter_active, TessaryInitialAction *virtualPrinter_action,
                                                      boolean *preset_type, boolean *preset_active, char **description,
                                                      TessaryAttributes **processing_instructions, TessaryNBTicket *)
{
    Record fetched;
    if (const TessaryResult read = fetched.read(handle, lpname); failed(read)) return read;
    const TessaryAttributes *const record = fetched.list.get();

    // The copies first, so that a lack of memory leaves every output alone.
    Text text = description ? copy_of(value_at(record, description_key)) : nullptr;
    AttributeList instructions = processing_instructions ? deep_copy(nested_at(record, instructions_key)) : nullptr;

    put(device_index, leading_number<int32>(value_at(record, device_key)).value_or(0));
    read_role(record, hot_folder, hotfolder_type, hotfolder_active, hotfolder_action);
    read_role(record, virtual_printer, virtualPrinter_type, virtualPrinter_active, virtualPrinter_action);
    read_role(record, preset, preset_type, preset_active);
    text.hand_to(description);
    instructions.hand_to(processing_instructions);
    return TESSARY_RESULT_OK;
}
