// A server handle connected to the stand-in print server through the core alone: no login, no probes. For one as an
// application makes it, see Connection (stage.h).
#pragma once

#include <stdexcept>
#include <string>

#include "printserver.h"
#include "zorpcore.h"

class Connected {
public:
    explicit Connected(const printserver::PrintServer &server, int32 version = 20);
    ~Connected();
    Connected(const Connected &) = delete;
    Connected &operator=(const Connected &) = delete;

    // As an automatic connection does when the old one has broken.
    void replace_connection(const printserver::PrintServer &server);

    operator TessaryServerHandle *() { return &handle_; }
    TessaryServerHandle *operator->() { return &handle_; }
    tshx &record() { return *record_; }

private:
    TessaryServerHandle handle_{};
    tshx *record_ = nullptr;
};
