#include "feature_list.h"

namespace printserver {

FeatureList::FeatureList(PrintServer &server) : Service(server)
{
    answer("SERVER_getInfo"); // a connection's set-up looks for it; the record is ServerControl's
    teach({"FEAT_getFeatureList", "FEAT_getFeatureOptions"},
          [this](const Request &) { return reply(column(features_, &Feature::name), column(features_, &Feature::value)); });
    teach("FEAT_getFeatureOptionsEx", [this](const Request &) {
        const auto date = [](const Feature &one) { return one.expiry_date.empty() ? nullptr : one.expiry_date.c_str(); };
        return reply(column(features_, &Feature::name), column(features_, &Feature::value), column(features_, date));
    });
    teach("FEAT_getFeatureValue", [this](const Request &call) {
        if (!call.optional_text("key")) throw Refused{TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL};
        const auto found = value(call.text("key"));
        return found ? reply(found) : throw Refused{TESSARY_RESULT_KEY_NOT_FOUND};
    });
}

void FeatureList::add_samples()
{
    set({{"CustomImpose", "yes", ""},
         {"FEAT_VKT_ARCHIVE_BUG_FIXED", "yes", ""},
         {"LCDPages", "1f", ""},
         {"UTF8_VERSION", "1", ""},
         {"rip and hold generates new job", "no", ""},
         {"Hot Folders", "yes", "2031-12-31"}});
}

void FeatureList::set(std::vector<Feature> features)
{
    const auto held = lock();
    features_ = std::move(features);
}

std::optional<std::string> FeatureList::value(std::string_view feature) const
{
    const auto held = lock();
    const auto found = std::ranges::find(features_, feature, &Feature::name);
    return found == features_.end() ? std::nullopt : std::optional(found->value);
}

} // namespace printserver
