// Opening a session with each of the server's services. The server checks the user name and password of the connection.
#include "api/shared/credentials.h"
#include "layers.h"

using zorp10::call_as_user;

TessaryResult trpc_blocking_ACCT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_ACCT_openSession, server_handle, handle);
}

// Unlike the others it refuses to open a session that nobody could close.
TessaryResult trpc_blocking_ATTR_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return handle ? call_as_user(trpc_physical_ATTR_openSession, server_handle, handle) : TESSARY_RESULT_INVALID_HANDLE;
}

TessaryResult trpc_blocking_AUTH_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_AUTH_login, server_handle, handle);
}

// The only session whose remote calls have names of their own.
TessaryResult trpc_blocking_AUTH_closeSession(TessarySessionHandle *handle, TessaryNBTicket *)
{
    return trpc_physical_AUTH_logout(handle, nullptr);
}

TessaryResult trpc_blocking_FONT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_FONT_openSession, server_handle, handle);
}

TessaryResult trpc_blocking_FT_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_FT_openSession, server_handle, handle);
}

TessaryResult trpc_blocking_JOBM_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *session, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_JOBM_openSession, server_handle, session);
}

TessaryResult trpc_blocking_LP_openSession(TessaryServerHandle *server_handle, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return call_as_user(trpc_physical_LP_openSession, server_handle, handle);
}
