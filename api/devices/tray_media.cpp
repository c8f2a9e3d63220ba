// The size of what each tray holds, and whether it is one of the device's page sizes. Both come from the device's settings.
#include <cmath>
#include <cstdlib>
#include <map>
#include <string>

#include "api/settings/key_tree.h"
#include "api/shared/attributes.h"
#include "api/shared/numbers.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr long long most_trays = 65535;
constexpr float32 tolerance = 2; // points

struct PageSize {
    float32 width;
    float32 height;
    bool is_custom;
};
using PageSizes = std::map<std::string, PageSize, std::less<>>;

// What stands between the first '[' behind "/PageSize" and the last ']'.
std::optional<std::string_view> page_size_operand(const char *command)
{
    const std::string_view text = command ? command : "";
    const std::size_t open = text.find('[', text.find("/PageSize"));
    const std::size_t close = text.rfind(']');
    if (open == text.npos || close == text.npos || close < open) return std::nullopt;
    return text.substr(open + 1, close - open - 1);
}

// A command's operand wins, even one without numbers.
std::string_view dimensions_text(const TessaryAttributes *metadata)
{
    if (const auto operand = page_size_operand(value_of(metadata, "command"))) return *operand;
    const char *const paper = value_of(metadata, "PaperDimension");
    return paper ? paper + (*paper == '"') : "";
}

// Of several with one name, the first that has two numbers counts.
TessaryResult read_page_sizes(TessarySessionHandle *session, int32 device_index, PageSizes &sizes)
{
    Owned<TessaryKey, ATTR_freeKey> key;
    const TessaryResult result = ATTR_getAttributeKey(session, device_index, "PageSize", key.out(), nullptr, nullptr);
    if (failed(result) || !key) return result;

    for (const KeyValue &value : values_of(*key)) {
        std::string_view text = dimensions_text(value.attributes);
        const auto width = take_number<float32>(text);
        const auto height = take_number<float32>(text);
        const bool is_custom = value.has(TESSARY_ATTR_FLAG_VALUE_CUSTOM) || value_of(value.attributes, "CustomPrintSize");
        if (value.name && width && height) sizes.try_emplace(value.name, PageSize{*width, *height, is_custom});
    }
    return TESSARY_RESULT_OK;
}

bool is_standard(const PageSizes &sizes, const char *name, float32 across, float32 along)
{
    const auto found = name ? sizes.find(name) : sizes.end();
    if (found == sizes.end()) return false;
    const PageSize &size = found->second;
    return !size.is_custom && std::abs(std::min(across, along) - size.width) < tolerance &&
           std::abs(std::max(across, along) - size.height) < tolerance;
}

// The defaults that describe a device's trays, all read with one call.
class TrayDefaults {
public:
    enum Field { name, media_name, across, along, unit, field_count };

    TessaryResult read(TessarySessionHandle *session, int32 device_index)
    {
        Text text;
        const TessaryResult result = ATTR_getDefault(session, device_index, "vidInputNumOfTrays", text.out(), nullptr);
        if (failed(result)) return result;
        const long long count = text ? std::strtoll(text.get(), nullptr, 10) : 0; // one that doesn't fit stays huge
        if (count < 1) return TESSARY_RESULT_OK;
        if (count > most_trays) return TESSARY_RESULT_PROTOCOL_ERROR;
        trays_ = static_cast<std::size_t>(count);

        std::vector<std::string> keys;
        for (std::size_t tray = 1; tray <= trays_; ++tray)
            for (const char *const ending : key_endings) keys.push_back("vidInput" + std::to_string(tray) + ending);
        std::vector<char *> asked = pointers_to(keys);
        return ATTR_getMultipleDefaults(session, device_index, asked.data(), values_.out(), static_cast<int32>(asked.size()),
                                        values_.count_out(), nullptr);
    }

    std::size_t trays() const { return trays_; }

    // NULL: the server has left it out.
    const char *text(std::size_t tray, Field field) const
    {
        const std::size_t index = tray * field_count + field;
        return index < values_.size() ? values_[index] : nullptr;
    }

    // 0: not known.
    float32 points(std::size_t tray, Field side) const
    {
        const int32 raw = leading_number<int32>(text(tray, side)).value_or(0);
        if (raw < 1) return 0;
        const std::string_view word = text(tray, unit) ? text(tray, unit) : "";
        const double per_inch = word == "ATTR_VDVDU4" ? 25400 : word == "ATTR_VDVDU3" ? 10000 : 1;
        return static_cast<float32>(72 * (double{static_cast<float32>(raw)} + 0.5) / per_inch);
    }

private:
    static constexpr const char *key_endings[field_count] = {"Name", "MediaName", "MediaDimXFeedDirDeclared",
                                                             "MediaDimFeedDirDeclared", "DimUnit"};
    std::size_t trays_ = 0;
    OwnedArray<char *> values_;
};

} // namespace

TessaryResult trpc_blocking_DEV_getTrayMediaDimensions(TessaryServerHandle *server_handle, int32 device_index, char ***tray_names,
                                                       char ***size_names, float32 **size_xd, float32 **size_fd,
                                                       int32 **custom_size, int32 *traycount, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    if (!tray_names || !size_names || !size_xd || !size_fd || !custom_size || !traycount) return TESSARY_RESULT_BAD_PARAM;
    clear(tray_names, size_names, size_xd, size_fd, custom_size, traycount);

    Session settings(server_handle, ATTR_openSession, ATTR_closeSession);
    if (failed(settings.result())) return settings.result();
    PageSizes sizes;
    if (const TessaryResult result = read_page_sizes(settings, device_index, sizes); failed(result)) return result;
    TrayDefaults defaults;
    if (const TessaryResult result = defaults.read(settings, device_index); failed(result)) return result;
    const std::size_t count = defaults.trays();
    if (count == 0) return TESSARY_RESULT_OK;

    auto names = OwnedArray<char *>::of_zeros(count), media = OwnedArray<char *>::of_zeros(count);
    auto across = OwnedArray<float32>::of_zeros(count), along = OwnedArray<float32>::of_zeros(count);
    auto custom = OwnedArray<int32>::of_zeros(count);
    for (std::size_t i = 0; i < count; ++i) {
        names[i] = copy_of(defaults.text(i, TrayDefaults::name)).release();
        media[i] = copy_of(defaults.text(i, TrayDefaults::media_name)).release();
        across[i] = defaults.points(i, TrayDefaults::across);
        along[i] = defaults.points(i, TrayDefaults::along);
        custom[i] = !is_standard(sizes, media[i], across[i], along[i]);
    }
    names.hand_to(tray_names, traycount);
    media.hand_to(size_names);
    across.hand_to(size_xd);
    along.hand_to(size_fd);
    custom.hand_to(custom_size);
    return TESSARY_RESULT_OK;
}
