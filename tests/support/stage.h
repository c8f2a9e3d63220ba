// A whole print server, and connections to it as an application makes them.
#pragma once

#include "ticket.h"
#include "whole_server.h"

struct ConnectionOptions {
    bool automatic = false; // re-establishes itself
    bool encrypted = false;
    bool copied_inputs = false;
    bool dedicated_thread = false;
    const char *username = nullptr; // NULL: nobody logs in. Both must last as long as the connection.
    const char *password = nullptr;
    int32 timeout = 30;
};

// Throws when it can't be made. It disconnects by itself, so its calls must have ended by then.
class Connection {
public:
    explicit Connection(const printserver::PrintServer &server, const ConnectionOptions &options = {});
    ~Connection();
    Connection(const Connection &) = delete;

    operator TessaryServerHandle *() const { return handle_; }
    TessaryServerHandle *operator->() const { return handle_; }

    // Waits until an automatic connection has been established once more. False: it has ended.
    bool comes_back();

private:
    TessaryServerHandle *handle_ = nullptr;
    Ticket keeper_; // of an automatic connection
};

// An open session, closed at its end unless the test has done so: OpenSession jobs{handle, JOBM_openSession, JOBM_closeSession}.
class OpenSession {
public:
    using Open = TessaryResult(TessaryServerHandle *, TessarySessionHandle *, TessaryNBTicket *);
    using Close = TessaryResult(TessarySessionHandle *, TessaryNBTicket *);

    OpenSession(TessaryServerHandle *handle, Open *open, Close *close); // throws when it is refused
    ~OpenSession() { close(); }
    OpenSession(const OpenSession &) = delete;

    operator TessarySessionHandle *() { return &session_; }
    TessaryResult close();

private:
    TessarySessionHandle session_{};
    Close *close_;
};

// The sessions and event interests that a server still has, in words: EXPECT_EQ(left_behind(), "").
std::string left_behind_on(printserver::PrintServer &server);

// All that most tests need. The server's log begins after the connection's set-up.
struct Stage {
    explicit Stage(const ConnectionOptions &options = {}) : connection(server, options) { server.forget(); }

    std::string left_behind() { return left_behind_on(server); }

    printserver::ScratchFolder local; // for the client's files: local / "name"
    printserver::WholeServer server{{.tls_port = -1}};
    Connection connection;
    TessaryServerHandle *const handle = connection;
};
