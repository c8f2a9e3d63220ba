// One value of a logical printer, by its path key. The server only knows whole records.
#include "api/logical_printers/record.h"
#include "api/shared/results.h"

using namespace zorp10;
using namespace zorp10::lp;

TessaryResult trpc_blocking_LP_getAttribute(TessarySessionHandle *handle, const char *lpName, const char *key, char **value,
                                            TessaryNBTicket *)
{
    if (!key || !value) return TESSARY_RESULT_BAD_PARAM;
    Record record;
    if (const TessaryResult read = record.read(handle, lpName); failed(read)) return read;
    const std::optional<Attribute> entry = entry_at(record.list.get(), key);
    if (!entry) return TESSARY_RESULT_ITEM_NOT_FOUND;
    copy_of(entry->value).hand_to(value);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_LP_setAttribute(TessarySessionHandle *handle, const char *lpName, const char *key, const char *value,
                                            TessaryNBTicket *)
{
    if (!key) return TESSARY_RESULT_BAD_PARAM;
    Record record;
    if (const TessaryResult read = record.read(handle, lpName); failed(read)) return read;
    // Clearing creates nothing. The record goes back even so: the result is the server's.
    if (value || entry_at(record.list.get(), key)) Leaf(*record.list, key).set_value(value);
    return trpc_blocking_LP_setAttributes(handle, lpName, record.list.get(), nullptr);
}
