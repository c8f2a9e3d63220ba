// What the server says about itself.
#pragma once

#include "service.h"

namespace printserver {

class FeatureList : public Service {
public:
    using Feature = PrintServer::Feature;

    explicit FeatureList(PrintServer &server);
    void add_samples() override;

    void set_name(const std::string &name);
    void set(std::vector<Feature> features);
    std::optional<std::string> value(std::string_view feature) const;

private:
    std::string name_ = "Print server";
    std::vector<Feature> features_;
};

} // namespace printserver
