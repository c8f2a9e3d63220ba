/* Connections to print servers. The usual course:
 *
 *     TessaryServerHandle *server = NULL;
 *     INIT_connect("press.example", "ann", "secret", "my application", NULL, "trpc/ssl", -1, -1, 30, 1, 0, &server, NULL);
 *     ...                                       sessions and calls, from any number of threads
 *     INIT_disconnect(server, NULL);
 *
 * An automatic connection re-establishes itself when it breaks. Its connect call runs for as long as it lives:
 *
 *     NB_zero(&keeper);
 *     INIT_connect(..., 30, 0, 1, &server, &keeper);
 *     INIT_waitForServerReady(&server, &keeper, NULL);
 *     ...
 *     NB_cancel_block_destroy(&keeper);         or INIT_disconnect; either leaves server NULL
 *
 * A call that begins while any connection is down fails at once with -9. One that is under way when an automatic connection
 * breaks is tried again from its start every two seconds, until the handle's timeout has passed; but see ZORP_ONCE (marks.h).
 * A server's host that vanishes without a word, as when it loses power, is noticed after about a minute. When a laptop changes
 * networks, its connections end about 15 seconds after the server can be reached over the new one. Those over a VPN may end, too,
 * when it is away for so long.
 *
 * When an automatic connection has come back, go on in your sessions: the server may still have them. If it has lost them, as in
 * a restart, it refuses calls in them, mostly with -12. Open them again then; the old ones need no close. If you open another
 * without such a refusal, close the old one first, or the server may keep both. For the session of a print job see dl.h.
 *
 * Sections: Connecting; Disconnecting; The state of a connection; Time limits; Options; The call trace of one connection;
 * Versions. */
#ifndef ZORP10_INIT_H
#define ZORP10_INIT_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- Connecting. */

/* Connects with a handle that the library allocates, and that INIT_disconnect releases. A failure leaves nothing to release.
 *
 *   hostname          a name or an address, of at most 255 characters. Of several addresses the first that answers is taken.
 *                     While none does, as behind a firewall that drops packets, one is tried again every two seconds
 *   username          NULL or empty: nobody logs in. A user of a domain is "domain/:name". Sessions are opened with the same
 *                     name and password, for NULL as "guest"
 *   application_name  what the server is told; for NULL the environment variable "_". It and the key may be NULL
 *   protocol          "trpc" takes any server, and NULL any with a protocol version from 11 on. "fulltrpc" and "fulltrpcorrqm"
 *                     also insist that it has finished starting and has its job, accounting, font, print and device services;
 *                     to see that, a job may be made and cancelled on "hold". "plq4" further wants the feature "VUSK_CODEBASE".
 *                     Append "/ssl" to insist on TLS, or "/sslopt" to try it first and then go without: on the port
 *                     10000 below, if there is one
 *   port              below 0: 8021, with TLS 18021. The environment variable TRPCPORT, else TRPC_PORT, overrides any port
 *   trpc_version      the protocol version to ask for, up to 20; 0 or less: the newest that both sides have
 *   timeout_seconds   for most steps of the connect (the login has 128), and then the handle's timeout. 0 or less: 128 for
 *                     the steps, and no limit afterwards
 *   max_tries         attempts, with pauses that grow from a quarter of a second to two; 0: no limit; below 0: two, or with
 *                     auto_reconnect no limit. A refused login or a cancel ends them. A lost connection is re-established at
 *                     once, but with such pauses too when several in a row have lasted less than a second
 *
 * TESSARY_RESULT_HOST_NOT_FOUND is for an unknown name, TESSARY_RESULT_ACCESS_DENIED for a refused login, and -9 for a server
 * that can't be reached, isn't trusted or doesn't meet the protocol. TESSARY_RESULT_BUSY and
 * TESSARY_RESULT_AUTH_NOT_AVAILABLE say that it can't log anybody in. TLS trusts the certificates that OpenSSL does.
 *
 * A cancelled connect ends only after the step under way, which may take up to its timeout or 128 seconds, and the attempt may
 * still succeed. If it fails, its own result is the call's, mostly -9 and not -103, except with auto_reconnect. A disconnect that
 * ends an automatic connect waits as long.
 *
 * With auto_reconnect give the call a ticket, and keep its texts and the variable *server_handle in place until it has ended.
 * Set that variable to NULL first: the call may return a moment before it is set. INIT_waitForServerReady waits for it.
 * The handle is there, and can be disconnected, from before the first attempt. The ticket's count rises by 1 whenever the
 * connection has been made, and max_tries holds for each time. So a progress callback on that ticket, with a count step of 1, can
 * open your sessions at first, and later see whether they have lasted and open anew what the server has lost. The connection is
 * kept up while it runs. When it breaks meanwhile, the callback's calls wait like any others, and the callback comes again after
 * it has returned: once, even for several reconnections. The ticket's callbacks run on threads of the library, also when they are
 * due by the time that you register them, so they may wait for your main loop.
 *
 * A disconnect in such a callback only begins the connect's end. The texts, the variable and what the callback uses have to stay
 * until the ticket has ended, and then that still wants its NB_destroy. Another connect may take the same variable meanwhile, on a
 * ticket of its own.
 *
 * While its attempts fail, an automatic connect doesn't tell why. To learn that, connect once without auto_reconnect. A -9 with
 * TLS, from a server that can be reached without it, mostly means that its certificate isn't trusted.
 *
 * The call ends with
 *
 *     0, -103   when it is cancelled: 0 while connected, -103 during attempts
 *     -102      when max_tries have run out
 *     the server's refusal, when it doesn't take the user (back)
 *
 * *server_handle is NULL then, unless it holds another connect's handle, and calls on the old handle get -12 until the ticket is
 * destroyed, which releases it. But if another call is running on the handle at that moment, the result is TESSARY_RESULT_BUSY in
 * place of the reason, and the handle stays and still wants its INIT_disconnect. */
ZORP_CLIENT TessaryResult INIT_connect(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

/* The same for an application whose texts, the login included, are UTF-8. The server is told so where it can take that. */
ZORP_CLIENT TessaryResult INIT_connectUTF8(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

/* The same two again. "_auto" has nothing to do with auto_reconnect, and connect_without_password has no effect. */
ZORP_CLIENT TessaryResult INIT_connect_auto(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    boolean connect_without_password,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectUTF8_auto(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    boolean connect_without_password,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

/* These four make one attempt, with a record of yours as the handle. It needn't be initialised, must stay in place, and is
 * closed with INIT_disconnectFromServer, which may give TESSARY_RESULT_BUSY while the connect runs; one that is connected
 * already is refused with -12. Before the connect has ended, the record can be connected again only after a disconnect that gave
 * 0. The parameters are those of INIT_connect, with NULL or -1 for what a variant lacks. */
ZORP_CLIENT TessaryResult INIT_connectToServer(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectToNonStandardServer(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectWithKey(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectNonStdWithKey(
    const char *hostname,
    const char *username,
    ZORP_MASKED const char *password,
    const char *application_name,
    ZORP_MASKED const char *application_key,
    const char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

/* --- Disconnecting. Close sessions first. While other calls run on the handle, subscriptions and calls through the handles of
 * kept events (common.h) included, a disconnect answers TESSARY_RESULT_BUSY and changes nothing. A kept event's handle itself
 * is refused with -12. A connection that has broken still wants its disconnect. */

/* Closes and releases a handle that the library allocated. For an automatic connection it also ends the connect call and
 * destroys its ticket. It waits for that ticket's callback if one is running, so hold up nothing that the callback waits for,
 * such as a lock or a main loop. While the callback is in a call, the answer is TESSARY_RESULT_BUSY as for any other call, and
 * that may wait for a server that is away. NB_cancel_block_destroy on the ticket ends it then. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_disconnect(TessaryServerHandle *handle, ZORP_TICKET);

/* Closes a record of yours, which can then be connected again. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_disconnectFromServer(TessaryServerHandle *handle, ZORP_TICKET);

/* Closes nothing, but every further call on the handle fails with -9, and an automatic connection isn't re-established. It
 * still wants a disconnect. While an automatic connection is down, this call is refused like any other and changes nothing. */
ZORP_LOCAL TessaryResult INIT_forceDisconnect(TessaryServerHandle *handle);

/* --- The state of a connection. */

/* 0, or -12 for a handle that is closed, forced down or being re-established. The server isn't asked, so any other connection
 * that has broken still passes. After a reconnection it is 0 a moment before the count of the connect's ticket rises. So a
 * session that your progress callback has yet to open anew may still be refused. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_handleIsValid(TessaryServerHandle *handle, ZORP_TICKET);

/* Asks the server. TESSARY_RESULT_BUSY while some of its services are still starting. This also shows that a server keeps silent:
 * then it gives -102 after the handle's timeout. Without a timeout it goes on waiting. */
ZORP_CLIENT TessaryResult INIT_serverIsReady(TessaryServerHandle *handle, ZORP_TICKET);

/* Waits, without a time limit, until *handle is connected and its server is ready. handle is the variable that a running connect
 * fills, connect_nbticket that connect's ticket. With NULL in its place the wait may go on after the connect's end, until it is
 * cancelled or another connect fills the variable. With the ticket it ends when the connect does: with its failure, and with 0,
 * ready or not, if it has made a connection that isn't automatic. If an automatic connect was cancelled, the result is -103,
 * and -103 or -12 if INIT_disconnect has ended it. After the cancel of any other it is that connect's own, often -9, or -103 if
 * that takes longer than a second to end. */
ZORP_CLIENT TessaryResult INIT_waitForServerReady(
    TessaryServerHandle ** handle,
    TessaryNBTicket *connect_nbticket,
    ZORP_TICKET);

/* Checks every poll_seconds (below 1: 24) over a second connection that the server answers within timeout_seconds (below 1:
 * 96). A sleeping server isn't woken. The call runs until a check fails or its ticket is cancelled, so its result is never 0;
 * it is TESSARY_RESULT_HOST_UNREACHABLE when the second connection can't be made. Like a subscription it can be cancelled
 * also after INIT_useDedicatedThread. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult INIT_monitorServer(
    TessaryServerHandle *handle,
    int32 poll_seconds,
    int32 timeout_seconds,
    ZORP_TICKET);

/* Wait until the server's events are seen to arrive, for about 4 seconds or timeout_msec at most. The result is 0 also when
 * the time is up. Once they have arrived, these return at once until the next reconnection. */
ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit2(TessaryServerHandle *handle, int32 timeout_msec, ZORP_TICKET);

/* *protocol_name is "trpc", and *transport "socket", or "lpc" after INIT_useLPC. Release both with tessary_free.
 * *is_encrypted tells of INIT_encrypt, not of TLS. NULL for what isn't wanted. */
ZORP_CLIENT TessaryResult INIT_getConnectionVersion(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *protocol_version,
    ZORP_OUT char **protocol_name,
    ZORP_OUT char **transport,
    ZORP_OUT boolean *is_encrypted,
    ZORP_TICKET);

/* The server's address in numbers, IPv4 or IPv6. Release it with tessary_free. */
ZORP_LOCAL TessaryResult INIT_getConnectedAddress(TessaryServerHandle *handle, ZORP_OUT char **address);

/* --- Time limits, in seconds; 0 or less: none. They hold for each request, so an operation that makes many may take longer.
 * The timeout, which the connect sets first, covers a request from start to end. The idle timeout, 8 at first, covers the
 * server's silence: one that is still at work gives signs of life, and a slow line is no silence while what was sent goes on
 * reaching the server's host. Either ends a call with -102. */

ZORP_CLIENT TessaryResult INIT_getTimeout(TessaryServerHandle *handle, ZORP_OUT int32 *timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getTimeoutValues(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *total_timeout_secs,
    ZORP_OUT int32 *idle_timeout_secs,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setIdleTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

/* --- Options. Unless they say otherwise they last until the disconnect, also over reconnections. */

/* Changes the user for sessions that are opened from now on, and for reconnections. The server checks the new pair first; if
 * it refuses, the old one stays. Unlike a connect's, the name is sent as it is: AUTH_getAuthIDEx gives the server's form. */
ZORP_CLIENT TessaryResult INIT_reviseConnection(
    TessaryServerHandle *handle,
    const char *new_username,
    ZORP_MASKED const char *new_password,
    ZORP_TICKET);

/* The two texts are kept with the connection, and no operation sends them. NULL keeps the earlier one. */
ZORP_CLIENT TessaryResult INIT_setClientVersion(
    TessaryServerHandle *handle,
    const char *client_key,
    const char *client_version,
    ZORP_TICKET);

/* With do_copy, background calls on this handle work on copies of their inputs, which you may then change or release at
 * once. A session record isn't copied: like the handle and the outputs, it must stay in place until the call ends. */
ZORP_LOCAL TessaryResult INIT_copyNBInputBuffers(TessaryServerHandle *handle, boolean do_copy);

/* Enciphers whole requests, replies and events from now on, also the events of subscriptions that already run. The names of
 * calls and the sizes of messages stay visible. If the server refuses this or INIT_unencrypt, nothing changes.
 *
 * Without it only logins, passwords and keys are enciphered, and AUTH_analyzePasswordEx sends even its password plain,
 * unless the connection has TLS. A password that is the value of a setting or an attribute is sent like any other value.
 * Either way the cipher keeps out those who listen, not an impostor: only TLS ("/ssl"; "/sslopt" falls back to none) proves
 * who the server is. */
ZORP_CLIENT TessaryResult INIT_encrypt(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_unencrypt(TessaryServerHandle *handle, ZORP_TICKET);

/* Asks the server to serve this connection on a thread of its own. Its calls can't be cancelled from then on; subscriptions
 * and INIT_monitorServer can. TESSARY_RESULT_BUSY when the server has no thread to spare, -100 for any other failure. After
 * a reconnection the server isn't asked again, yet cancels stay refused. */
ZORP_CLIENT TessaryResult INIT_useDedicatedThread(TessaryServerHandle *handle, ZORP_TICKET);

/* For an application that runs in the server's own process (zorpcore.h); any other gets TESSARY_RESULT_ACTION_NOT_SUPPORTED.
 * ZORP_REMOTE operations without a ticket then call the server's functions directly. A second call switches that off again, and
 * so does a reconnection. */
ZORP_CLIENT TessaryResult INIT_useLPC(TessaryServerHandle *handle, ZORP_TICKET);

/* Not offered: always TESSARY_RESULT_ACTION_NOT_SUPPORTED. */
ZORP_CLIENT TessaryResult INIT_usePipe(TessaryServerHandle *handle, ZORP_TICKET);

/* Archiving a job (jobm.h) takes a detour around a fault of older servers. This switches the detour off, until the next
 * reconnection. */
ZORP_LOCAL TessaryResult INIT_forceUnsafeArchiveBehaviour(TessaryServerHandle *handle);

/* --- The call trace of one connection. */

/* The outputs and results of a connection's calls go to a target of its own, at first the process's (common.h), and their
 * arguments always to the process's. A target is "stdout", "stderr" or a file's path. NULL takes the process's again, or is
 * TESSARY_RESULT_FILE_NOT_FOUND when that has none. */
ZORP_PLAIN TessaryResult trpc_blocking_INIT_enableDumpFile(TessaryServerHandle *handle, const char *target);
ZORP_PLAIN TessaryResult trpc_blocking_INIT_disableDumpFile(TessaryServerHandle *handle);

/* --- Versions. */

ZORP_VERSION(1, 4) void INIT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
