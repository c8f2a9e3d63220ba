// Remote calls of the DL family that only bodies written by hand make.
#pragma once

#include <zorp10/dl.h>

ZORP_BEGIN

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(opens)
TessaryResult trpc_physical_DL_openSession(ZORP_INOUT TessaryServerHandle *server_handle, const char *logical_printer,
                                           const char *jobtitle, const char *jobuser, ZORP_CREDENTIAL const char *username,
                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                           ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(opens)
TessaryResult trpc_physical_DL_openSessionWithJobID(ZORP_INOUT TessaryServerHandle *server_handle, const char *logical_printer,
                                                    const char *jobtitle, const char *jobuser, const char *JobID,
                                                    ZORP_CREDENTIAL const char *username,
                                                    ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                    ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(opens)
TessaryResult trpc_physical_DL_openSessionWithJobID2(ZORP_INOUT TessaryServerHandle *server_handle, const char *logical_printer,
                                                     const char *jobtitle, const char *jobuser, const char *JobID,
                                                     const char *timestamp_created, ZORP_CREDENTIAL const char *username,
                                                     ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                     ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(opens)
TessaryResult trpc_physical_DL_openSessionWithInitialAction(ZORP_INOUT TessaryServerHandle *server_handle,
                                                            TessaryInitialAction action, const char *logical_printer,
                                                            const char *jobtitle, const char *jobuser,
                                                            ZORP_CREDENTIAL const char *username,
                                                            ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                            ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(opens)
TessaryResult trpc_physical_DL_openSessionWithJobIDAndInitialAction(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                    TessaryInitialAction action, const char *logical_printer,
                                                                    const char *jobtitle, const char *jobuser, const char *JobID,
                                                                    ZORP_CREDENTIAL const char *username,
                                                                    ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                    const char *timestamp_created,
                                                                    ZORP_OUT TessarySessionHandle *handle, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(adds)
TessaryResult trpc_physical_DL_writeBuffer(TessarySessionHandle *handle, ZORP_REQUIRED ZORP_ARRAY(const char, buf, length),
                                           int32 length, ZORP_TICKET);

ZORP_PHYSICAL ZORP_PUSH ZORP_ONCE ZORP_JOB(pushes)
TessaryResult trpc_physical_DL_pushBuffer(TessarySessionHandle *handle, ZORP_REQUIRED ZORP_ARRAY(const char, buf, length),
                                          int32 length, ZORP_TICKET);

ZORP_PHYSICAL ZORP_JOB(checks)
TessaryResult trpc_physical_DL_checkError(TessarySessionHandle *handle, ZORP_TICKET);

/* dl_handle is the session ID of a print-data session. */
ZORP_PHYSICAL ZORP_ONCE ZORP_JOB(adds)
TessaryResult trpc_physical_DL_writeLocalFile(ZORP_INOUT TessaryServerHandle *server_handle, int32 dl_handle,
                                              const char *filename, ZORP_TICKET);

ZORP_END
