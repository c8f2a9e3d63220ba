/* Connections to print servers: open, watch, adjust and close them. */
#ifndef ZORP10_INIT_H
#define ZORP10_INIT_H

#include <zorp10/common.h>

ZORP_BEGIN

/* Connect with a handle that the library allocates. INIT_disconnect closes it and releases it. protocol is "trpc" (also
 * meant by NULL), "fulltrpc", "fulltrpcorrqm" or "plq4", with "/ssl" behind it to insist on TLS or "/sslopt" to try it
 * first. A port, a trpc_version or a timeout below 0 leaves the choice to the library. username and password may be
 * NULL: then nobody is logged in. max_tries 0 means no limit. With auto_reconnect the call goes on for as long as the
 * connection, and its texts must stay in place as long: give it a ticket, and cancel that to end both. It also ends when
 * the server refuses to take the user back or max_tries run out. *server_handle is NULL then, and calls on the old
 * handle are refused until the ticket is destroyed. If another call is running on the handle at that moment, the result
 * is TESSARY_RESULT_BUSY in place of the reason, and the handle stays and still wants its INIT_disconnect. An automatic
 * connection's handle is there, and can be disconnected, from before its first attempt; any other only once it is
 * connected. */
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

/* User name and password are UTF-8. */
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

/* connect_without_password has no effect. */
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

/* Connect once, with a handle that the caller provides. INIT_disconnectFromServer closes it. */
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

/* Disconnect. Both answer TESSARY_RESULT_BUSY while other calls run on the handle. */

/* For handles that the library allocated. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_disconnect(TessaryServerHandle *handle, ZORP_TICKET);

/* For handles that the caller provided. The record stays the caller's. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_disconnectFromServer(TessaryServerHandle *handle, ZORP_TICKET);

/* Every further call on the handle fails, and an automatic connection isn't re-established. It still wants a disconnect.
 * While an automatic connection is down, this call is refused like any other and changes nothing. */
ZORP_LOCAL TessaryResult INIT_forceDisconnect(TessaryServerHandle *handle);

/* The state of a connection. */
ZORP_CLIENT ZORP_UNCHECKED TessaryResult INIT_handleIsValid(TessaryServerHandle *handle, ZORP_TICKET);

/* TESSARY_RESULT_BUSY while some of the server's services are still starting. */
ZORP_CLIENT TessaryResult INIT_serverIsReady(TessaryServerHandle *handle, ZORP_TICKET);

/* handle is the variable that a running connect fills, connect_nbticket that connect's ticket or NULL. */
ZORP_CLIENT TessaryResult INIT_waitForServerReady(
    TessaryServerHandle ** handle,
    TessaryNBTicket *connect_nbticket,
    ZORP_TICKET);

/* Checks over a second connection that the server answers, and returns when it doesn't. */
ZORP_CLIENT TessaryResult INIT_monitorServer(
    TessaryServerHandle *handle,
    int32 poll_seconds,
    int32 timeout_seconds,
    ZORP_TICKET);

/* Waits until the server's events arrive, for 4 seconds at most. */
ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit2(TessaryServerHandle *handle, int32 timeout_msec, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getConnectionVersion(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *protocol_version,
    ZORP_OUT char **protocol_name,
    ZORP_OUT char **transport,
    ZORP_OUT boolean *is_encrypted,
    ZORP_TICKET);

ZORP_LOCAL TessaryResult INIT_getConnectedAddress(TessaryServerHandle *handle, ZORP_OUT char **address);

/* Time limits of remote calls, in seconds. The total limit covers a whole call, the idle limit the server's silence. */
ZORP_CLIENT TessaryResult INIT_getTimeout(TessaryServerHandle *handle, ZORP_OUT int32 *timeout_seconds, ZORP_TICKET);

/* 0 or less: no limit. */
ZORP_CLIENT TessaryResult INIT_setTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getTimeoutValues(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *total_timeout_secs,
    ZORP_OUT int32 *idle_timeout_secs,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setIdleTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

/* Options of a connection. */

/* The server checks the new pair first; if it refuses, the old one stays. */
ZORP_CLIENT TessaryResult INIT_reviseConnection(
    TessaryServerHandle *handle,
    const char *new_username,
    ZORP_MASKED const char *new_password,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setClientVersion(
    TessaryServerHandle *handle,
    const char *client_key,
    const char *client_version,
    ZORP_TICKET);

/* With do_copy, background calls work on copies of their inputs, which the caller may then change or release at
 * once. A session record isn't copied: like the handle and the outputs, it must stay in place until the call ends. */
ZORP_LOCAL TessaryResult INIT_copyNBInputBuffers(TessaryServerHandle *handle, boolean do_copy);

/* Enciphers whole requests, replies and events from now on: also the events of subscriptions that already run, and also
 * after a reconnection. The names of calls and the sizes of messages stay visible.
 *
 * Without it only logins, passwords and keys are enciphered, and AUTH_analyzePasswordEx sends even its password plain,
 * unless the connection has TLS. Either way the cipher keeps out those who listen, not an impostor: only TLS ("/ssl";
 * "/sslopt" falls back to none) proves who the server is. */
ZORP_CLIENT TessaryResult INIT_encrypt(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_unencrypt(TessaryServerHandle *handle, ZORP_TICKET);

/* The server serves this connection on a thread of its own. Its calls can't be cancelled then; subscriptions can. */
ZORP_CLIENT TessaryResult INIT_useDedicatedThread(TessaryServerHandle *handle, ZORP_TICKET);

/* Switches calls within this process on or off, for applications that run inside the server. */
ZORP_CLIENT TessaryResult INIT_useLPC(TessaryServerHandle *handle, ZORP_TICKET);

/* Not offered: always TESSARY_RESULT_ACTION_NOT_SUPPORTED. */
ZORP_CLIENT TessaryResult INIT_usePipe(TessaryServerHandle *handle, ZORP_TICKET);

/* Switches off the detour around the archive fault of older servers. */
ZORP_LOCAL TessaryResult INIT_forceUnsafeArchiveBehaviour(TessaryServerHandle *handle);

/* The call trace of one connection. A target is "-", "stderr" or a file's path; NULL takes the process's own. */
ZORP_PLAIN TessaryResult trpc_blocking_INIT_enableDumpFile(TessaryServerHandle *handle, const char *target);
ZORP_PLAIN TessaryResult trpc_blocking_INIT_disableDumpFile(TessaryServerHandle *handle);

/* The interface's version. */
ZORP_VERSION(1, 4) void INIT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
