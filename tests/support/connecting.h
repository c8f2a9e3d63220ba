// INIT_connect with named arguments, for tests of connecting itself. Others take a Connection (stage.h).
#pragma once

#include <string>

#include <zorp10/init.h>

#include "printserver.h"
#include "zorpcore.h"

// What a test doesn't name is the usual.
struct Connect {
    std::string host = "127.0.0.1";
    const char *username = nullptr;
    const char *password = nullptr;
    const char *application_name = "press";
    const char *application_key = nullptr;
    const char *protocol = "trpc";
    int32 port = -1;
    int32 version = -1;
    int32 timeout = 5;
    int32 tries = 1;
    boolean auto_reconnect = 0;

    // Any of the two operations that take all this.
    template <class Operation = decltype(INIT_connect)>
    TessaryResult operator()(TessaryServerHandle **handle, TessaryNBTicket *ticket = nullptr,
                             Operation *operation = INIT_connect) const
    {
        return operation(host.c_str(), username, password, application_name, application_key, protocol, port, version, timeout,
                         tries, auto_reconnect, handle, ticket);
    }
};
