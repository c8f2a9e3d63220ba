/* Print data: a session is one new job on one logical printer. Open it, send the data, and close it to submit the job
 * or cancel it. */
#ifndef ZORP10_DL_H
#define ZORP10_DL_H

#include <zorp10/common.h>
#include <zorp10/lp.h>

ZORP_BEGIN

typedef struct TessaryBackchannelEvent TessaryBackchannelEvent;

/* What a printer or a RIP has said about a job. The record is only lent to the callback. */
struct TessaryBackchannelEvent {
    char *JobID;
    ZORP_ARRAY(char, buf, buf_len);
    int32 buf_len;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* Open a session. */
ZORP_CLIENT TessaryResult DL_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_openSessionWithJobID(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_openSessionWithJobID2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    const char *timestamp_created,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_openSessionWithInitialAction(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryInitialAction action,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_openSessionWithJobIDAndInitialAction(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryInitialAction action,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    const char *timestamp_created,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* Submit the job, or give it up. The five cancels are one and the same. */
ZORP_REMOTE TessaryResult DL_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* The data is complete. DL_closeSession says so too. */
ZORP_REMOTE TessaryResult DL_endData(TessarySessionHandle *handle, ZORP_TICKET);

ZORP_REMOTE TessaryResult DL_cancel(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_cancel2(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_cancel3(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_cancel4(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_cancel5(TessarySessionHandle *handle, ZORP_TICKET);

/* Data from memory. While the server is busy the call waits. */
ZORP_CLIENT TessaryResult DL_writeBuffer(
    TessarySessionHandle *handle,
    ZORP_ARRAY(const char, buf, length),
    int32 length,
    ZORP_TICKET);

/* Like DL_writeBuffer, but leaves it to DL_checkError whether the server could keep what it got. */
ZORP_CLIENT TessaryResult DL_pushBuffer(
    TessarySessionHandle *handle,
    ZORP_ARRAY(const char, buf, length),
    int32 length,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_checkError(TessarySessionHandle *handle, ZORP_TICKET);

/* Data from a local file, whole or length bytes of it from offset on; length -1 means up to its end. Their tickets show
 * the progress. */
ZORP_CLIENT TessaryResult DL_writeFile(TessarySessionHandle *handle, const char *fileName, ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_writeFileEx(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_writeFilePortion(
    TessarySessionHandle *handle,
    const char *fileName,
    int64 offset,
    int64 length,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DL_writeFilePortionEx(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    int64 offset,
    int64 length,
    ZORP_TICKET);

/* These two are DL_writeFile and DL_writeFilePortionEx under other names. */
ZORP_CLIENT TessaryResult DL_writeFile_wfh(TessarySessionHandle *handle, const char *fileName, ZORP_TICKET);
ZORP_CLIENT TessaryResult DL_writeFilePortionEx_wfh(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    int64 offset,
    int64 length,
    ZORP_TICKET);

/* Data that is on the server already. */
ZORP_REMOTE TessaryResult DL_writeRemoteFile(TessarySessionHandle *handle, const char *filePath, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_newSubFile(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE TessaryResult DL_appendShowpageForEPS(TessarySessionHandle *handle, ZORP_TICKET);

ZORP_REMOTE TessaryResult DL_signalSpoolReady(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int64 job_id,
    ZORP_TICKET);

/* The job and its results. */

/* job_id needs 64 bytes. */
ZORP_REMOTE TessaryResult DL_getJobID(TessarySessionHandle *handle, ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE char *job_id, ZORP_TICKET);

ZORP_REMOTE TessaryResult DL_checkJobNumber(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT int32 *job_number,
    ZORP_TICKET);

/* *length is the room in buf, then the number of bytes read. */
ZORP_REMOTE ZORP_ROOM TessaryResult DL_readResult(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length),
    ZORP_INOUT int32 *length,
    int32 timeout,
    ZORP_TICKET);

/* *eoj tells whether the job has ended. */
ZORP_REMOTE ZORP_ROOM TessaryResult DL_readResultBuffer(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length),
    ZORP_INOUT int32 *length,
    ZORP_OUT int32 *eoj,
    ZORP_TICKET);

/* Until the ticket is cancelled. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult DL_readBackchannelEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *job_id,
    ZORP_REQUIRED void (MSWSTDCALL *callback)(TessaryBackchannelEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* The interface's version, the library's and the server's. */
ZORP_VERSION(1, 20) void DL_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void DL_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
