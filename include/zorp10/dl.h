/* Print data: a session is one new job on one logical printer. The usual course:
 *
 *     DL_openSession        the job exists from here on, and DL_getJobID names it
 *     JOBM_setJobAttribute  only if you want settings for it (jobm.h) before it prints
 *     DL_writeFile ...      any number of sends, one at a time; each adds to the job's end
 *     DL_endData            only if you want the results,
 *     DL_readResultBuffer   which can't be read after the close
 *     DL_closeSession       submits the job; DL_cancel discards it
 *
 * After a send that failed, nobody knows how much of it the job holds: call DL_cancel and begin a new job. Until then it
 * may stay on the server as "spooling".
 *
 * An automatic connection repeats nothing that would make a second job, add data twice or skip results. Where such a
 * request may have reached the server before the connection was lost, the result is TESSARY_RESULT_CONNECTION_FAILED;
 * after an open, a job without data may then be left on the server. The end, the close, the cancel and the check are
 * repeated, so their result may be the server's answer to the second attempt.
 *
 * Pushed data (see Sending data) can be lost with its connection. So from a push until a check of it has succeeded, which is a
 * result of 0 from DL_checkError, DL_endData or a later send that asks at its end, the job belongs to the connection that the
 * push went over. Once that is lost, whatever adds to the job, its check, its end and its close answer
 * TESSARY_RESULT_CONNECTION_FAILED at once, and the close submits nothing: call DL_cancel and begin a new job. Such a job's
 * check, end and close aren't repeated, and a close that is cut may have submitted the whole job. The library remembers the
 * job until a cancel has reached the server, the handle is disconnected, or an open gets the same session number.
 *
 * Sections: Opening a job; Ending it; Sending data; Data that the server adds; IDs and numbers; Results and the
 * backchannel; Versions. */
#ifndef ZORP10_DL_H
#define ZORP10_DL_H

#include <zorp10/common.h>
#include <zorp10/lp.h>

ZORP_BEGIN

typedef struct TessaryBackchannelEvent TessaryBackchannelEvent;

/* What a printer or a RIP has said about a job. JobID has at most 63 characters. buf holds buf_len bytes of any kind and
 * a NUL behind them; it is NULL when there are none. The record is only lent to the callback: copy what you keep. */
struct TessaryBackchannelEvent {
    char *JobID;
    ZORP_ARRAY(char, buf, buf_len);
    int32 buf_len;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* --- Opening a job. */

/* Creates a job on a logical printer, with the connection's login: "hold" keeps the job, and "direct" prints it. Which of
 * those in lp.h take jobs is up to the server. jobuser is only the name that the job carries. Any text may be NULL; the
 * server judges them.
 *
 * After a failure there is no session, with one exception: a cancelled ticket doesn't stop an open. The result is then
 * TESSARY_RESULT_CANCELED although the job may exist. So zero the record first, and if it names a server handle afterwards,
 * call DL_cancel. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* The same under an ID of your choice. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_openSessionWithJobID(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* With a time of creation too, in the server's own form. NULL makes it DL_openSessionWithJobID, which older servers
 * have as well. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_openSessionWithJobID2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    const char *timestamp_created,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* These two also say what the server does first with the job. The second has no older form: a NULL ID or time is left to
 * the server. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_openSessionWithInitialAction(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryInitialAction action,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult DL_openSessionWithJobIDAndInitialAction(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryInitialAction action,
    const char *logical_printer,
    const char *jobtitle,
    const char *jobuser,
    const char *JobID,
    const char *timestamp_created,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* --- Ending it. */

/* Submits the job and ends the session. A push that failed on the server shows in the result. After a cancelled ticket the
 * job has usually been submitted all the same. After any failure call DL_cancel, in case the session is still open. *handle
 * isn't cleared, here or by DL_cancel, and needs no release. */
ZORP_REMOTE ZORP_JOB(submits) TessaryResult DL_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Tells the server that the data is complete, as the close would, but leaves the session open. */
ZORP_REMOTE ZORP_JOB(checks) TessaryResult DL_endData(TessarySessionHandle *handle, ZORP_TICKET);

/* Discards the job and ends the session. After a send or a close that failed or was cancelled, the session may have ended
 * already: the server refuses this then, mostly with -12, and nothing is left to do. It can't be done while the connection is
 * down or the server keeps silent: after TESSARY_RESULT_CONNECTION_FAILED or TESSARY_RESULT_TIMEOUT (-102), call it again once
 * the server answers. The other four ask the server for the same under their own names. */
ZORP_REMOTE ZORP_JOB(discards) TessaryResult DL_cancel(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE ZORP_JOB(discards) TessaryResult DL_cancel2(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE ZORP_JOB(discards) TessaryResult DL_cancel3(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE ZORP_JOB(discards) TessaryResult DL_cancel4(TessarySessionHandle *handle, ZORP_TICKET);
ZORP_REMOTE ZORP_JOB(discards) TessaryResult DL_cancel5(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Sending data. It travels in pieces of up to 256 KiB. Where the server's interface has version 1.5 or later they are
 * pushed without an answer, and the server is asked once at the end; otherwise each is acknowledged. A server that answers
 * that it is busy is waited for without a limit. One that takes no more pushes is waited for within the handle's time
 * limits (init.h).
 *
 * The ticket shows up to 99 percent. Cancelling it discards the job after the piece that is on its way. A failure leaves
 * the session open. So does a cancel that comes after the last piece, and one that can't discard the job because the
 * connection is down, although the result is TESSARY_RESULT_CANCELED. */

/* From memory. A length below 1 sends nothing; otherwise a NULL buf is TESSARY_RESULT_BAD_PARAM. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeBuffer(
    TessarySessionHandle *handle,
    ZORP_ARRAY(const char, buf, length),
    int32 length,
    ZORP_TICKET);

/* Like DL_writeBuffer, but doesn't ask at the end: 0 only says that the data has left. The check, the end or the close
 * tells what became of it. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_pushBuffer(
    TessarySessionHandle *handle,
    ZORP_ARRAY(const char, buf, length),
    int32 length,
    ZORP_TICKET);

/* The question that DL_pushBuffer leaves out: 0 if the server has all that was pushed before, or else why not. */
ZORP_CLIENT TessaryResult DL_checkError(TessarySessionHandle *handle, ZORP_TICKET);

/* From a local file or a pipe. Special results:
 *   TESSARY_RESULT_FILE_NOT_FOUND   it can't be opened; a line on standard error says why, and the job is untouched
 *   TESSARY_RESULT_CANCELED         also when it can't be read; the job has been discarded then
 *   TESSARY_RESULT_DISK_FULL        after pushes the job has been discarded, after acknowledged pieces it hasn't
 * The percentage is that of the file's size at the start: it stays 0 for a pipe, and passes 99 for a file that grows. A
 * cancel doesn't end the wait for a pipe, not even when the server has gone: its writer has to write or close. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFile(TessarySessionHandle *handle, const char *fileName, ZORP_TICKET);

/* utf8filepath makes no difference: a path is opened as it is. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFileEx(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    ZORP_TICKET);

/* At most length bytes from offset on; a negative length means up to the end. What lies beyond the end is no error. The
 * bytes before the offset are read too, and the percentage is still that of the whole file. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFilePortion(
    TessarySessionHandle *handle,
    const char *fileName,
    int64 offset,
    int64 length,
    ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFilePortionEx(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    int64 offset,
    int64 length,
    ZORP_TICKET);

/* These two are DL_writeFile and DL_writeFilePortionEx under other names. */
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFile_wfh(TessarySessionHandle *handle, const char *fileName, ZORP_TICKET);
ZORP_CLIENT ZORP_ONCE TessaryResult DL_writeFilePortionEx_wfh(
    TessarySessionHandle *handle,
    const char *fileName,
    boolean utf8filepath,
    int64 offset,
    int64 length,
    ZORP_TICKET);

/* --- Data that the server adds. */

/* Adds a file that is on the server already; the form of its path is the server's. */
ZORP_REMOTE ZORP_ONCE ZORP_JOB(adds) TessaryResult DL_writeRemoteFile(
    TessarySessionHandle *handle,
    const char *filePath,
    ZORP_TICKET);

/* What follows is another file of the same job. */
ZORP_REMOTE ZORP_ONCE ZORP_JOB(adds) TessaryResult DL_newSubFile(TessarySessionHandle *handle, ZORP_TICKET);

/* Has the server end EPS data with a showpage. */
ZORP_REMOTE ZORP_ONCE ZORP_JOB(adds) TessaryResult DL_appendShowpageForEPS(TessarySessionHandle *handle, ZORP_TICKET);

/* --- IDs and numbers. */

/* Tells the server that a job is spooled. job_id is its number, not the text of DL_getJobID. */
ZORP_REMOTE TessaryResult DL_signalSpoolReady(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int64 job_id,
    ZORP_TICKET);

/* The ID by which jobm.h knows the job. job_id needs 64 bytes, and is empty if the server names none. An ID that doesn't
 * fit gives TESSARY_RESULT_PROTOCOL_ERROR, since a part of it might name another job. */
ZORP_REMOTE TessaryResult DL_getJobID(TessarySessionHandle *handle, ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE char *job_id, ZORP_TICKET);

/* *job_number goes to the server, and is replaced by the number that it answers, if any. */
ZORP_REMOTE TessaryResult DL_checkJobNumber(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT int32 *job_number,
    ZORP_TICKET);

/* --- Results and the backchannel. */

/* The next bytes of what the server returns for the job, without a NUL. *length is the room in buf, then the number of
 * bytes read: set it again before each read. A negative room, a NULL length, or room in a NULL buf gives -88. The unit of
 * timeout is the server's. */
ZORP_REMOTE ZORP_ROOM ZORP_ONCE TessaryResult DL_readResult(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length),
    ZORP_INOUT int32 *length,
    int32 timeout,
    ZORP_TICKET);

/* The same without a timeout. Read until *eoj is not 0: then the job and its results have ended. */
ZORP_REMOTE ZORP_ROOM ZORP_ONCE TessaryResult DL_readResultBuffer(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length),
    ZORP_INOUT int32 *length,
    ZORP_OUT int32 *eoj,
    ZORP_TICKET);

/* The backchannel messages of all jobs, until the ticket is cancelled: job_id selects nothing and may be NULL, so compare
 * each event's JobID. Without a callback or a ticket the result is TESSARY_RESULT_BAD_PARAM.
 *
 * The ticket's count becomes 1 when the subscription is live, and events don't add to it. The callback runs on the
 * connection's event thread, and may still run between the cancel and the ticket's end. A message whose job ID is too
 * long isn't delivered. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult DL_readBackchannelEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *job_id,
    ZORP_REQUIRED void (MSWSTDCALL *callback)(TessaryBackchannelEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* --- Versions. */

/* The version of this family's interface in the library. */
ZORP_VERSION(1, 20) void DL_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

/* The server's. It reports no failure: without an answer both numbers stay as they were. */
ZORP_REMOTE void DL_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
