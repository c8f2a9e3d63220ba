// What the server says about itself.
#include "printserver.h"

#include <algorithm>

#include <zorp10/common.h>

namespace printserver {

using Features = std::vector<PrintServer::Feature>;

namespace {

Value column(const Features &features, std::string PrintServer::Feature::*text, bool may_lack = false)
{
    std::vector<Value> texts;
    for (const PrintServer::Feature &feature : features)
        texts.push_back(may_lack && (feature.*text).empty() ? Value::none() : Value::of(std::string_view(feature.*text)));
    return Value::array(std::move(texts));
}

Answer value_of(const Features &features, const Value &key)
{
    if (key.kind != Value::Kind::text) return Answer::result(TESSARY_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    const auto feature = std::ranges::find(features, key.text, &PrintServer::Feature::name);
    if (feature == features.end()) return Answer::result(TESSARY_RESULT_KEY_NOT_FOUND);
    return Answer::with({Value::of(TESSARY_RESULT_OK), Value::of(std::string_view(feature->value))});
}

} // namespace

void PrintServer::set_name(const std::string &name)
{
    const auto text = [](std::string_view given) { return Value::of(given); };
    const Value seconds = Value::of(std::int64_t{86400}), mebibyte = Value::of(1024);
    const Answer info = Answer::with(
        {Value::of(TESSARY_RESULT_OK), Value::record({seconds, seconds, mebibyte, mebibyte, mebibyte, mebibyte, text("UTC"),
                                                      text("en"), text("1"), text("1.0"), text(name)})});
    teach("SERVER_getInfo", [info](const Received &) { return info; });
}

void PrintServer::set_features(std::vector<Feature> features)
{
    const auto count = Value::of(static_cast<std::int32_t>(features.size()));
    const auto names = column(features, &Feature::name);
    const auto values = column(features, &Feature::value);
    const auto dates = column(features, &Feature::expiry_date, true);
    const Answer list = Answer::with({Value::of(TESSARY_RESULT_OK), count, values, names});
    const Answer dated_list = Answer::with({Value::of(TESSARY_RESULT_OK), count, dates, values, names});
    teach("FEAT_getFeatureList", [list](const Received &) { return list; });
    teach("FEAT_getFeatureOptions", [list](const Received &) { return list; });
    teach("FEAT_getFeatureOptionsEx", [dated_list](const Received &) { return dated_list; });
    teach("FEAT_getFeatureValue",
          [features = std::move(features)](const Received &call) { return value_of(features, call.arguments.at(1)); });
}

} // namespace printserver
