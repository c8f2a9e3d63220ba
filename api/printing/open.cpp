// Opening a job. Every open also finds out anew how the connection's jobs get their data.
#include "api/shared/credentials.h"
#include "api/shared/features.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr Version first_version_with_pushes{1, 5};

// A server that doesn't tell its version gets acknowledged writes, which every server takes.
void refresh_push_mode(TessaryServerHandle *server)
{
    tshx *const record = tessary_get_tshx(server);
    if (!record) return;
    write(record->push_allowed, 0);
    if (version_of(DL_query_api_version, server) >= first_version_with_pushes) write(record->push_allowed, 1);
}

// open(username, password) makes the remote call.
template <class Open>
TessaryResult open_job(TessaryServerHandle *server, Open open)
{
    if (!server) return TESSARY_RESULT_INVALID_HANDLE;
    const Credentials credentials = credentials_of(server);
    const TessaryResult result = open(credentials.username.get(), credentials.password.get());
    refresh_push_mode(server);
    return result;
}

} // namespace

TessaryResult trpc_blocking_DL_openSession(TessaryServerHandle *server_handle, const char *logical_printer, const char *jobtitle,
                                           const char *jobuser, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_job(server_handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSession(server_handle, logical_printer, jobtitle, jobuser, username, password, handle,
                                            nullptr);
    });
}

TessaryResult trpc_blocking_DL_openSessionWithJobID(TessaryServerHandle *server_handle, const char *logical_printer,
                                                    const char *jobtitle, const char *jobuser, const char *JobID,
                                                    TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_job(server_handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSessionWithJobID(server_handle, logical_printer, jobtitle, jobuser, JobID, username, password,
                                                     handle, nullptr);
    });
}

// Without a time stamp the older call will do, which more servers have.
TessaryResult trpc_blocking_DL_openSessionWithJobID2(TessaryServerHandle *server_handle, const char *logical_printer,
                                                     const char *jobtitle, const char *jobuser, const char *JobID,
                                                     const char *timestamp_created, TessarySessionHandle *handle,
                                                     TessaryNBTicket *)
{
    if (!timestamp_created)
        return trpc_blocking_DL_openSessionWithJobID(server_handle, logical_printer, jobtitle, jobuser, JobID, handle, nullptr);
    return open_job(server_handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSessionWithJobID2(server_handle, logical_printer, jobtitle, jobuser, JobID, timestamp_created,
                                                      username, password, handle, nullptr);
    });
}

TessaryResult trpc_blocking_DL_openSessionWithInitialAction(TessaryServerHandle *server_handle, TessaryInitialAction action,
                                                            const char *logical_printer, const char *jobtitle,
                                                            const char *jobuser, TessarySessionHandle *handle, TessaryNBTicket *)
{
    return open_job(server_handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSessionWithInitialAction(server_handle, action, logical_printer, jobtitle, jobuser, username,
                                                             password, handle, nullptr);
    });
}

TessaryResult trpc_blocking_DL_openSessionWithJobIDAndInitialAction(TessaryServerHandle *server_handle,
                                                                    TessaryInitialAction action, const char *logical_printer,
                                                                    const char *jobtitle, const char *jobuser, const char *JobID,
                                                                    const char *timestamp_created, TessarySessionHandle *handle,
                                                                    TessaryNBTicket *)
{
    return open_job(server_handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSessionWithJobIDAndInitialAction(server_handle, action, logical_printer, jobtitle, jobuser,
                                                                     JobID, username, password, timestamp_created, handle,
                                                                     nullptr);
    });
}
