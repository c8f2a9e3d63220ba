#ifndef ZORP10_INIT_H
#define ZORP10_INIT_H

#include <zorp10/common.h>

ZORP_BEGIN

ZORP_VERSION(1, 4) void INIT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connect(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectUTF8(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connect_auto(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    boolean connect_without_password,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectUTF8_auto(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    int32 max_tries,
    boolean auto_reconnect,
    boolean connect_without_password,
    ZORP_OUT TessaryServerHandle **server_handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectToServer(
    char *hostname,
    char *username,
    char *password,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectToNonStandardServer(
    char *hostname,
    char *username,
    char *password,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectWithKey(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_connectNonStdWithKey(
    char *hostname,
    char *username,
    char *password,
    char *application_name,
    char *application_key,
    char *protocol,
    int32 port,
    int32 trpc_version,
    int32 timeout_seconds,
    ZORP_OUT TessaryServerHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_disconnect(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_disconnectFromServer(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getTimeout(TessaryServerHandle *handle, ZORP_OUT int32 *timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setIdleTimeout(TessaryServerHandle *handle, int32 timeout_seconds, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_useDedicatedThread(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_usePipe(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_useLPC(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_encrypt(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_unencrypt(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getConnectionVersion(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *protocol_version,
    ZORP_OUT char **protocol_name,
    ZORP_OUT char **transport,
    ZORP_OUT boolean *is_encrypted,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_getTimeoutValues(
    TessaryServerHandle *handle,
    ZORP_OUT int32 *total_timeout_secs,
    ZORP_OUT int32 *idle_timeout_secs,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_copyNBInputBuffers(TessaryServerHandle *handle, boolean do_copy);

ZORP_CLIENT TessaryResult INIT_reviseConnection(
    TessaryServerHandle *handle,
    char *new_username,
    char *new_password,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_setClientVersion(
    TessaryServerHandle *handle,
    char *client_key,
    char *client_version,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_forceDisconnect(TessaryServerHandle *handle);

ZORP_CLIENT TessaryResult INIT_getConnectedAddress(TessaryServerHandle *handle, ZORP_OUT char **address);

ZORP_CLIENT TessaryResult INIT_forceUnsafeArchiveBehaviour(TessaryServerHandle *handle);

ZORP_CLIENT TessaryResult INIT_handleIsValid(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_serverIsReady(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_waitForServerReady(
    TessaryServerHandle ** handle,
    TessaryNBTicket *connect_nbticket,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_monitorServer(
    TessaryServerHandle *handle,
    int32 poll_seconds,
    int32 timeout_seconds,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit2(TessaryServerHandle *handle, int32 timeout_msec, ZORP_TICKET);

ZORP_CLIENT TessaryResult INIT_waitForEventChannelInit(TessaryServerHandle *handle, ZORP_TICKET);

ZORP_END

#endif
