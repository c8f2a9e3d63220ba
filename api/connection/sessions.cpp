// Opening a session with each of the server's services. The server checks the user name and password of the connection.
#include "api/shared/credentials.h"
#include "layers.h"

namespace {

using Open = TessaryResult(TessaryServerHandle *, const char *username, const char *password, TessarySessionHandle *,
                           TessaryNBTicket *);

TessaryResult open_session(Open *physical, TessaryServerHandle *server_handle, TessarySessionHandle *session)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const zorp10::Credentials credentials = zorp10::credentials_of(server_handle);
    return physical(server_handle, credentials.username.get(), credentials.password.get(), session, nullptr);
}

} // namespace

TessaryResult trpc_blocking_ACCT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_session(trpc_physical_ACCT_openSession, server_handle, handle);
}

// Unlike the others it refuses to open a session that nobody could close.
TessaryResult trpc_blocking_ATTR_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return handle ? open_session(trpc_physical_ATTR_openSession, server_handle, handle) : TESSARY_RESULT_INVALID_HANDLE;
}

TessaryResult trpc_blocking_AUTH_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_session(trpc_physical_AUTH_login, server_handle, handle);
}

// The only session whose remote calls have names of their own.
TessaryResult trpc_blocking_AUTH_closeSession(TessarySessionHandle *handle, TessaryNBTicket *)
{
    return trpc_physical_AUTH_logout(handle, nullptr);
}

TessaryResult trpc_blocking_FONT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_session(trpc_physical_FONT_openSession, server_handle, handle);
}

TessaryResult trpc_blocking_FT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_session(trpc_physical_FT_openSession, server_handle, handle);
}

TessaryResult trpc_blocking_JOBM_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *session, TessaryNBTicket *)
{
    return open_session(trpc_physical_JOBM_openSession, server_handle, session);
}

TessaryResult trpc_blocking_LP_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_session(trpc_physical_LP_openSession, server_handle, handle);
}
