// The logical printers that have given values. The server can only list them all.
#include "api/logical_printers/record.h"
#include "api/shared/outcome.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::lp;

namespace {

// As long as its catalogue lives. Either may be NULL.
struct Printer {
    const char *name;
    const TessaryAttributes *record;
};

class Catalogue {
public:
    // With the hidden ones, which the session sees from then on.
    TessaryResult fetch(TessarySessionHandle *session)
    {
        if (const TessaryResult enabled = trpc_blocking_LP_enableHiddenLogicalPrinters(session, nullptr); failed(enabled))
            return enabled;
        const TessaryResult fetched =
            ask(trpc_blocking_LP_getLogicalPrinterAttributesList, session, records_.out(), names_.out(), &count_);
        return with_output(fetched, names_.is_whole() && records_.is_whole());
    }

    std::size_t size() const { return names_.size(); }
    Printer operator[](std::size_t index) const { return {names_[index], records_[index]}; }

private:
    int32 count_ = 0;
    OwnedArray<char *, freeStringList> names_{&count_};
    OwnedArray<TessaryAttributes *, freeTessaryAttributes> records_{&count_};
};

bool has_demanded_values(const TessaryAttributes *record, const TessaryAttributes *selection)
{
    for (const Attribute selected : Entries(selection)) {
        if (!selected.value) continue;
        if (!selected.key || !are_equal(value_of(record, selected.key), selected.value)) return false;
    }
    return true;
}

// Unlike the filter it looks at every entry of a key, so the last one wins.
AttributeList selected_entries(const TessaryAttributes *record, const TessaryAttributes *selection)
{
    AttributeList list = new_record<TessaryAttributes>();
    for (const Attribute selected : Entries(selection)) {
        for (const Attribute entry : Entries(record)) {
            if (!selected.key || !entry.has_key(selected.key)) continue;
            Leaf leaf(*list, entry.key);
            leaf.set_value(entry.value).set_locked(entry.locked);
            if (entry.nested) leaf.set_nested(deep_copy(entry.nested));
        }
    }
    return list;
}

} // namespace

TessaryResult trpc_blocking_LP_getLogicalPrinterListWithSelectedAttributes(TessarySessionHandle *handle,
                                                                           TessaryAttributes *selected_attributes,
                                                                           TessaryAttributes ***attributes, char ***names,
                                                                           int32 *num_lps, TessaryNBTicket *)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!attributes || !names || !num_lps) return TESSARY_RESULT_BAD_PARAM;

    // Not the caller's session, which could never hide the hidden ones again.
    Session session(handle->server_handle, trpc_blocking_LP_openSession, trpc_blocking_LP_closeSession);
    if (failed(session.result())) return session.result();
    Catalogue all;
    if (const TessaryResult fetched = all.fetch(session); failed(fetched)) return fetched;

    std::vector<Printer> kept;
    for (std::size_t i = 0; i < all.size(); ++i)
        if (has_demanded_values(all[i].record, selected_attributes)) kept.push_back(all[i]);
    if (kept.empty()) return TESSARY_RESULT_ITEM_NOT_FOUND;

    auto kept_names = OwnedArray<char *>::of(kept, [](const Printer &printer) { return copy_of(printer.name); });
    auto kept_lists = OwnedArray<TessaryAttributes *>::of(
        kept, [&](const Printer &printer) { return selected_entries(printer.record, selected_attributes); });
    kept_lists.hand_to(attributes);
    kept_names.hand_to(names, num_lps);
    return TESSARY_RESULT_OK;
}
