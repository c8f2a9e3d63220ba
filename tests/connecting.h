// INIT_connect for tests: what a test doesn't name is the usual.
#pragma once

#include <string>

#include <zorp10/init.h>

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
        const auto text = [](const char *given) { return const_cast<char *>(given); };
        return operation(text(host.c_str()), text(username), text(password), text(application_name), text(application_key),
                         text(protocol), port, version, timeout, tries, auto_reconnect, handle, ticket);
    }
};
