// Opening and closing connections: what the connect and disconnect operations share.
#pragma once

#include "services/call.h"

namespace zorp10 {

// What an application asks of a connection. The defaults are the library's own choice.
struct ConnectSettings {
    const char *hostname = nullptr;
    const char *username = nullptr; // NULL or empty: nobody logs in
    const char *password = nullptr;
    const char *application_name = nullptr;
    const char *application_key = nullptr;
    const char *protocol = nullptr;
    int32 port = -1;
    int32 trpc_version = -1;
    int32 timeout_seconds = -1;
    int32 max_tries = 1; // 0: no limit
    bool auto_reconnect = false;
    bool utf8 = false;
};

// One connect call, for all its attempts.
struct Connecting {
    ConnectSettings settings;
    TessaryNBTicket *ticket;
    TessaryServerHandle *handle;      // NULL: every attempt makes a new one
    TessaryServerHandle **handle_out; // where it goes once it is connected
    tshx *record = nullptr;           // that an automatic connection keeps for its next attempt
    bool connected_before = false;
    int32 short_lives = 0; // of its latest connections, in a row
};

// What a server says of itself before its connection has a record.
struct ServerTraits {
    int32 custom_impose = 0;
    int32 rip_hold_new_job = 1;
    int32 archive_workaround = 1;
};

// One attempt. When it fails nothing is left open, and of handle and record only what was there before.
TessaryResult init_connect_once(const Connecting &connecting);

// Its steps that speak with the server. They leave the connection open when they fail.
bool test_full_trpc_support(TessaryServerHandle *handle, const char *protocol, ServerTraits &traits);
bool always_check_certain_features(TessaryServerHandle *handle, ServerTraits &traits);
TessaryResult log_in(const Connecting &connecting, TessaryServerHandle *handle);
// Every step is made, also after a failed one. The last failure counts.
TessaryResult introduce_application(const Connecting &connecting, TessaryServerHandle *handle, tshx *record, int32 port);

// The credentials for the handle's sessions. False, with nothing changed: the application has already disconnected its handle,
// and may have connected it again.
bool set_login(TessaryServerHandle *handle, const char *username, const char *password);

// The record for the last steps of a set-up, as create_or_set_new_tshx gives it. They fill it, so until it is connected a
// disconnect of an application's own handle is TESSARY_RESULT_BUSY. NULL also when the handle has already been disconnected.
tshx *take_record(TessaryServerHandle *handle, const char *host, const char *protocol, tshx *existing, int32 port);

// Closes the connection of the handle that *place holds and releases everything behind the handle, not the handle itself.
// An automatic connection is closed by the connect call that keeps it; *place is NULL then, since that call may own the
// handle. TESSARY_RESULT_BUSY, with nothing changed: other calls run on the handle.
TessaryResult init_disconnect_ex(TessaryServerHandle **place, TessaryNBTicket *ticket);

// The same at the end of the connect call that keeps the connection. The handle and what is behind it go with that call's
// ticket: the application hasn't asked for the end, and its threads may be about to use them.
TessaryResult end_kept_connection(TessaryServerHandle *handle, TessaryNBTicket *connect);

// The same for a failed attempt, which takes no refusal: calls that the application has begun on the handle lose their
// connection.
void end_failed_connection(TessaryServerHandle *handle);

// Closes the connection and keeps the handle and its record for the next one. The record may be NULL. With killpack the
// handle's events end too.
void init_do_the_core_disconnect(TessaryServerHandle *handle, tshx *record, int32 killpack);

// An automatic connection's record has a copy of its connect call's ticket. Whoever takes it off the record releases it: the
// connect call when it ends by itself, or else a disconnect, which waits for that end.
using ConnectTicket = std::unique_ptr<TessaryNBTicket, CoreFree>;

} // namespace zorp10
