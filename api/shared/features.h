// What a server says that it can do.
#pragma once

#include <compare>
#include <string_view>
#include <vector>

#include "api/shared/owned.h"

namespace zorp10 {

// Of one family's interface.
struct Version {
    int32 major = 0;
    int32 minor = 0;

    auto operator<=>(const Version &) const = default;
};

// Asks with the family's ..._query_api_version. A server that doesn't tell counts as older than all.
inline Version version_of(decltype(JOBM_query_api_version) *query, TessaryServerHandle *server)
{
    Version version;
    query(server, &version.major, &version.minor, nullptr);
    return version;
}

// A server's features, read with one traced call. A name may come several times, and without a value.
class Features {
public:
    explicit Features(TessaryServerHandle *handle)
        : result_(FEAT_getFeatureList(handle, names_.out(), values_.out(), names_.count_out(), nullptr))
    {
    }

    TessaryResult result() const { return result_; }

    // One for each entry of the name, in the server's order; NULL where it has none. They last as long as this.
    std::vector<const char *> values_of(std::string_view name) const
    {
        std::vector<const char *> found;
        for (std::size_t i = 0; i < names_.size(); ++i)
            if (names_[i] && names_[i] == name) found.push_back(i < values_.size() ? values_[i] : nullptr);
        return found;
    }

    bool has(std::string_view name) const { return !values_of(name).empty(); }
    bool has(std::string_view name, std::string_view wanted) const
    {
        return std::ranges::any_of(values_of(name), [&](const char *value) { return value && value == wanted; });
    }

private:
    OwnedArray<char *> names_;
    OwnedArray<char *> values_{names_.count_out()};
    const TessaryResult result_; // the last, since the call fills the others
};

} // namespace zorp10
