// The features that the server says it has.
#pragma once

#include "service.h"

namespace printserver {

class FeatureList : public Service {
public:
    using Feature = PrintServer::Feature;

    explicit FeatureList(PrintServer &server);
    void add_samples() override;

    void set(std::vector<Feature> features);
    std::optional<std::string> value(std::string_view feature) const;

private:
    std::vector<Feature> features_;
};

} // namespace printserver
