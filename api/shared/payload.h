#pragma once

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "zorpcore.h"

namespace zorp10 {

// Reads an event's data from the front. It never looks beyond their length, not even at the NUL that the core puts there, and
// never writes them: every callback of the connection gets the same bytes.
class Payload {
public:
    explicit Payload(std::string_view bytes) : rest_(bytes) {}
    explicit Payload(const zorpcore_event &event)
        : rest_(static_cast<const char *>(event.data), event.data ? static_cast<std::size_t>(std::max(event.data_length, 0)) : 0)
    {
    }

    bool at_end() const { return rest_.empty(); }
    std::string_view rest() const { return rest_; }

    // The next text, whose NUL is passed over. Nothing, and the reader stays: it is cut or missing.
    std::optional<std::string_view> whole_text()
    {
        const std::size_t end = rest_.find('\0');
        if (end == rest_.npos) return std::nullopt;
        return std::exchange(rest_, rest_.substr(end + 1)).substr(0, end);
    }

    // The next text as far as it came. A missing one is empty.
    std::string_view text()
    {
        const auto whole = whole_text();
        return whole ? *whole : std::exchange(rest_, {});
    }

private:
    std::string_view rest_;
};

} // namespace zorp10
