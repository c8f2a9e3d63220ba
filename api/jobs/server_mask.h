// A filter that the server applies, so that what nobody wants isn't even sent. It holds for a whole connection, and would starve
// every other job subscription there. So it stands only while its own is the only one.
#pragma once

#include <memory>

#include <zorp10/common.h>

namespace zorp10 {

// Every job subscription has one, with a filter or without. At its end it clears a mask that still stands.
class ServerMask {
public:
    explicit ServerMask(TessarySessionHandle *session) : session_(session) {}
    ~ServerMask();
    ServerMask(const ServerMask &) = delete;
    ServerMask &operator=(const ServerMask &) = delete;

    // Once. The connection's only subscription sends its filter, if it has one; any other clears a mask that stands.
    void join(TessaryAttributes *filter);

private:
    struct Shared;

    void find_the_others();
    void set(TessaryAttributes *filter);
    void clear();
    TessaryResult send(int32 connection, TessaryAttributes *mask);

    TessarySessionHandle *const session_;
    std::shared_ptr<Shared> shared_;
};

} // namespace zorp10
