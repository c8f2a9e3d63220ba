// Defaults that say yes or no, each in its own words.
#include "api/shared/attributes.h"
#include "api/shared/outcome.h"

using namespace zorp10;

const char *const tvals[7] = {"1", "yes", "YES", "Yes", "true", "TRUE", "True"};
const char *const fvals[7] = {"0", "no", "NO", "No", "false", "FALSE", "False"};
const int32 nvals = std::size(tvals);

namespace {

// What a key says now, and the row of the tables whose words it uses.
struct Switch {
    bool on;
    std::size_t row;

    const char *word_for(bool wanted) const { return wanted ? tvals[row] : fvals[row]; }
};

std::optional<Switch> switch_from(const char *text)
{
    if (!text) return std::nullopt;
    for (std::size_t row = 0; row < std::size(tvals); ++row)
        for (const bool on : {true, false})
            if (const Switch form{on, row}; std::string_view(text) == form.word_for(on)) return form;
    return std::nullopt;
}

// One for each key, however many texts the server returns.
TessaryResult read_switches(TessarySessionHandle *session, int32 device_index, char **keys, int32 num_keys,
                            std::vector<Switch> &switches)
{
    if (!keys || num_keys < 1) return TESSARY_RESULT_BAD_PARAM;
    OwnedArray<char *> texts;
    const TessaryResult read =
        ATTR_getMultipleDefaults(session, device_index, keys, texts.out(), num_keys, texts.count_out(), nullptr);
    if (failed(read)) return read;
    for (std::size_t i = 0; std::cmp_less(i, num_keys); ++i) {
        const auto found = switch_from(i < texts.size() ? texts[i] : nullptr);
        if (!found) return TESSARY_RESULT_VALUE_NOT_FOUND;
        switches.push_back(*found);
    }
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_ATTR_getBinaryDefaults(TessarySessionHandle *handle, int32 device_index, char **keys,
                                                   boolean **values, int32 num_keys, int32 *num_values, TessaryNBTicket *)
{
    clear(num_values);
    if (!values || !num_values) return TESSARY_RESULT_BAD_PARAM;
    std::vector<Switch> switches;
    if (const TessaryResult read = read_switches(handle, device_index, keys, num_keys, switches); failed(read)) return read;

    OwnedArray<boolean>::of(switches, &Switch::on).hand_to(values, num_values);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_ATTR_setBinaryDefaults(TessarySessionHandle *handle, int32 device_index, char **keys, boolean *values,
                                                   int32 num_keys, TessaryNBTicket *)
{
    if (!values) return TESSARY_RESULT_BAD_PARAM;
    const WholeAnswers whole;
    std::vector<Switch> switches;
    if (const TessaryResult read = read_switches(handle, device_index, keys, num_keys, switches); failed(read)) return read;

    ListBuilder defaults;
    for (std::size_t i = 0; i < switches.size(); ++i) defaults.add(keys[i], switches[i].word_for(values[i]));
    return ATTR_setMultipleDefaults(handle, device_index, defaults.finish().get(), nullptr);
}
