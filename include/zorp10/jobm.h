/* Jobs: list, follow, change, order, lock, group, preview, archive and move them. dl.h submits them. The usual course:
 *
 *     JOBM_openSession                 on a connected handle
 *     JOBM_getAllJobs                  the jobs' IDs; or JOBM_getEventsEx, which goes on to tell of every change
 *     JOBM_getJobAttributes            what a job is, and how far it has come
 *     JOBM_setJobAttribute             change a setting
 *     JOBM_performActionForSingleJob   RIP, print, hold, delete ...
 *     JOBM_closeSession
 *
 * A job ID is a text that needs at most 64 bytes, its NUL included; but measure one from an event or a ZORP_NEW output before
 * you copy it, since that is as long as the server makes it. For an ID that they don't know, servers answer
 * TESSARY_RESULT_JOB_NOT_FOUND unless said otherwise. To RIP a job is to turn its source into a raster, the pages as they will
 * print.
 *
 * The rules of common.h hold throughout. Above all, set outputs to NULL and 0 first and release what you find whatever the
 * result: texts and plain arrays with tessary_free, arrays of texts with freeStringList, attribute lists with
 * freeTessaryAttributes. An array of attribute lists needs the last for each list, then tessary_free. Where an operation
 * marked ZORP_ONCE ends with -9, look at the job before you try again.
 *
 * The sections, each under a heading that begins with "---":
 *
 *     the jobs          Enumerations and records; Sessions; The job list, a page at a time; The whole job list; Job events;
 *                       Attributes
 *     acting on them    Actions; Actions that wait; Many jobs at once; The preparse; Queues
 *     among clients     Lock flags; Lock contexts; Reading and following lock flags; The system lock; Ownership; Groups
 *     jobs in a job     Containers; Batch lists; Merged documents; Claiming jobs for a container
 *     a job's pages     Images of single pages; Sets of page images; Thumbnail events; Invisible duplicates; Source files;
 *                       Editing pages; Preflight
 *     jobs elsewhere    Making archives; Restoring archives; Listing archives; Deleting archives; Moving jobs to another server
 *     the rest          Resources; Analysis; External modules; Versions */
#ifndef ZORP10_JOBM_H
#define ZORP10_JOBM_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- Enumerations and records. */

typedef struct TessaryJobEvent TessaryJobEvent;
typedef struct TessaryJobGroupInfo TessaryJobGroupInfo;
typedef struct TessaryLockFlagEvent TessaryLockFlagEvent;
typedef struct TessarySystemLockEvent TessarySystemLockEvent;
typedef struct TessaryPreviewEvent TessaryPreviewEvent;
typedef struct TessaryInvisibleRipEvent TessaryInvisibleRipEvent;

/* What an event tells of a job. TessaryJobEvent shows what each type carries. */
typedef enum TessaryJobEventType ZORP_INT32_ENUM {
    TESSARY_JOBEVENTTYPE_INITIAL = 0,
    TESSARY_JOBEVENTTYPE_NEW_JOB = 1,
    TESSARY_JOBEVENTTYPE_DELETED = 2,
    TESSARY_JOBEVENTTYPE_CHANGED = 3,
    TESSARY_JOBEVENTTYPE_RIP_PROGRESS = 4 ZORP_MEANS("Ripping"),
    TESSARY_JOBEVENTTYPE_PAGE_PRINTED = 5,
    TESSARY_JOBEVENTTYPE_COALESCED_CHANGE = 6,
    TESSARY_JOBEVENTTYPE_RIP_PROGRESS_RASTER = 7 ZORP_MEANS("Ripping"),
    TESSARY_JOBEVENTTYPE_REDIRECT_START = 8,
    TESSARY_JOBEVENTTYPE_REDIRECT_END = 9,
    TESSARY_JOBEVENTTYPE_PAGE_COMMITTED = 10,
    TESSARY_JOBEVENTTYPE_DOCUMENT_PAGE_PRINTED = 11,
    TESSARY_JOBEVENTTYPE_SHEET_FED = 12
} TessaryJobEventType;
ZORP_LOOKUPS(TessaryJobEventType);

/* What a job can be made to do. */
typedef enum TessaryJobAction ZORP_INT32_ENUM {
    TESSARY_JOBACTION_RIP = 0,
    TESSARY_JOBACTION_PRINT = 1,
    TESSARY_JOBACTION_DELETE = 2,
    TESSARY_JOBACTION_DUPLICATE = 3,
    TESSARY_JOBACTION_SAVE_RASTER = 4,
    TESSARY_JOBACTION_REMOVE_RASTER = 5,
    TESSARY_JOBACTION_CANCEL_PROCESSING = 6,
    TESSARY_JOBACTION_HOLD = 7,
    TESSARY_JOBACTION_UNHOLD = 8,
    TESSARY_JOBACTION_PRINT_AND_HOLD = 9 ZORP_MEANS("duplicate, print, and hold raster"),
    TESSARY_JOBACTION_RESUME = 10 ZORP_MEANS("resume printing for a suspended job"),
    TESSARY_JOBACTION_PRINT_NEXT = 11 ZORP_MEANS("finish currently printing job, then print this one next"),
    TESSARY_JOBACTION_PRINT_RUSH = 12 ZORP_MEANS("interrupt currently printing job, then print this one"),
    TESSARY_JOBACTION_RIP_NEXT = 13 ZORP_MEANS("finish currently riping job, then rip this one next"),
    TESSARY_JOBACTION_FORCE_PRINT = 14 ZORP_MEANS("Force Print this job with settings pass in as TessaryAttributes, and TessaryForcePrintAction as the extra info. can only be used with JOBM_performActionWithAttr"),
    TESSARY_JOBACTION_PROOF_PRINT = 15 ZORP_MEANS("Proof print this job.If it's a none VDP job, it's just one copy of the job, if it's VDP jobs, it is the first record."),
    TESSARY_JOBACTION_PRINT_AND_DELETE = 16 ZORP_MEANS("print then delete the job"),
    TESSARY_JOBACTION_PRESS_PRINT = 17 ZORP_MEANS("send job to press queue for printing"),
    TESSARY_JOBACTION_PRESS_WAITING = 18 ZORP_MEANS("send job to press's waiting to print queue"),
    TESSARY_JOBACTION_PRESS_RECALL = 19 ZORP_MEANS("recall jobs in press queue back to prepress"),
    TESSARY_JOBACTION_START_PRINT = 20 ZORP_MEANS("start printing a queued job"),
    TESSARY_JOBACTION_RUSH_RIP = 21 ZORP_MEANS("begin ripping this job immediately"),
    TESSARY_JOBACTION_PRINT_RUSH_END_OF_COPY = 22 ZORP_MEANS("Interrupt currently printing job at end of copy, then print this one"),
    TESSARY_JOBACTION_PRINT_RUSH_END_OF_JOB = 23 ZORP_MEANS("Rush print the job at end of currently printing job"),
    TESSARY_JOBACTION_PRINT_RUSH_BEGIN_NEXTJOB = 24 ZORP_MEANS("Rush print the job at begin of next job"),
    TESSARY_JOBACTION_ESTIMATE = 25 ZORP_MEANS("Estimate paper and toner usage for the job"),
    TESSARY_JOBACTION_PAUSE_PRINTING = 26 ZORP_MEANS("halt printing a job (possibly after printing further pages to reach a designated stop point) and record the next page remaining to be printed"),
    TESSARY_JOBACTION_RESTART_PRINTING = 27 ZORP_MEANS("resume printing a paused job, starting with the next remaining page"),
    TESSARY_JOBACTION_STOP_JOB = 28 ZORP_MEANS("stop sending pages and cancel the job out of 'printing' state (for internal use by 'back end' video client)"),
    TESSARY_JOBACTION_COMPLETE_JOB = 29 ZORP_MEANS("stop printing an 'infinite print' job and mark it as 'completed'"),
    TESSARY_JOBACTION_RUSH_PROOF = 30 ZORP_MEANS("prints one copy or record (similar to <b>PROOF_PRINT</b>), interrupting the currently printing job to print this one (like <b>RUSH_PRINT</b>)")
} TessaryJobAction;
ZORP_LOOKUPS(TessaryJobAction);

/* The extra_action of JOBM_performActionWithAttrs with TESSARY_JOBACTION_FORCE_PRINT. */
typedef enum TessaryForcePrintAction ZORP_INT32_ENUM {
    TESSARY_FPA_CANCEL = 0,
    TESSARY_FPA_TRAY = 1,
    TESSARY_FPA_MEDIAID = 2
} TessaryForcePrintAction;
ZORP_LOOKUPS(TessaryForcePrintAction);

/* The queues of a server that can be ordered. */
typedef enum JobQueue ZORP_INT32_ENUM {
    QUEUE_HELD = 1 ZORP_MEANS("queue for jobs that are held"),
    QUEUE_WAITING_TO_RIP = 2 ZORP_MEANS("queue for jobs that are waiting to be ripped"),
    QUEUE_WAITING_TO_PRINT = 5 ZORP_MEANS("queue for jobs that are waiting to be printed")
} JobQueue;
ZORP_LOOKUPS(JobQueue);

/* Where JOBM_moveJobs puts jobs. The top is the front of the queue. */
typedef enum JobOrderAction ZORP_INT32_ENUM {
    MOVE_TO_TOP = 0,
    MOVE_TO_BOTTOM = 1
} JobOrderAction;
ZORP_LOOKUPS(JobOrderAction);

/* What came of setting or clearing a flag for a lock context. */
typedef enum TessaryLockResult ZORP_INT32_ENUM {
    TESSARY_LOCK_RESULT_ERROR = -2 ZORP_MEANS("some other error occurred"),
    TESSARY_LOCK_RESULT_LOCKOUT = -1 ZORP_MEANS("the lock cannot be set or cleared because it is already set in another context"),
    TESSARY_LOCK_RESULT_OK = 0 ZORP_MEANS("the lock was set or cleared successfully for the current context"),
    TESSARY_LOCK_RESULT_ALREADY = 1 ZORP_MEANS("the lock was already in the requested state for the current context"),
    TESSARY_LOCK_RESULT_FORCED = 2 ZORP_MEANS("the lock was previously set for another context and has now been set or cleared for the current context")
} TessaryLockResult;
ZORP_LOOKUPS(TessaryLockResult);

typedef enum TessarySystemLockEventType ZORP_INT32_ENUM {
    TESSARY_SYSTEM_LOCK_EVENT_TYPE_LOCKED = 0 ZORP_MEANS("the system lock was set"),
    TESSARY_SYSTEM_LOCK_EVENT_TYPE_UNLOCKED = 1 ZORP_MEANS("the system lock was released"),
    TESSARY_SYSTEM_LOCK_EVENT_TYPE_REQUESTED = 2 ZORP_MEANS("a request was made to set the system lock"),
    TESSARY_SYSTEM_LOCK_EVENT_TYPE_ALREADY = 3 ZORP_MEANS("the lock was requested by the client that already held it"),
    TESSARY_SYSTEM_LOCK_EVENT_TYPE_LOCKOUT = 4 ZORP_MEANS("an action was blocked because the system was locked by another client")
} TessarySystemLockEventType;
ZORP_LOOKUPS(TessarySystemLockEventType);

/* What a container is made of; see the section on containers. */
typedef enum TessaryContainerJobType ZORP_INT32_ENUM {
    TESSARY_CJTYPE_ORIGINAL = 0 ZORP_MEANS("original 'job editor' container job with JDF XML layout"),
    TESSARY_CJTYPE_MERGE_DOC = 1 ZORP_MEANS("job group with merged PDF document"),
    TESSARY_CJTYPE_BATCH_LIST = 2 ZORP_MEANS("batch list")
} TessaryContainerJobType;
ZORP_LOOKUPS(TessaryContainerJobType);

/* The file format of a page's image. */
typedef enum TessaryImageFormat ZORP_INT32_ENUM {
    TESSARY_IMAGE_FORMAT_RGB = 0,
    TESSARY_IMAGE_FORMAT_PPM = 1,
    TESSARY_IMAGE_FORMAT_TIFF = 2,
    TESSARY_IMAGE_FORMAT_JPG = 3,
    TESSARY_IMAGE_FORMAT_BMP = 4,
    TESSARY_IMAGE_FORMAT_CMYK = 5,
    TESSARY_IMAGE_FORMAT_PNG = 6,
    TESSARY_IMAGE_FORMAT_PDF = 7
} TessaryImageFormat;
ZORP_LOOKUPS(TessaryImageFormat);

/* The size of a page's image. The server decides what each one is; the user sizes take a height and a width from the call. */
typedef enum TessaryImageSize ZORP_INT32_ENUM {
    TESSARY_IMAGE_SIZE_THUMBNAIL = 0,
    TESSARY_IMAGE_SIZE_SCREEN = 1,
    TESSARY_IMAGE_SIZE_FULL = 2,
    TESSARY_IMAGE_SIZE_USER_SIZE = 3,
    TESSARY_IMAGE_SIZE_USER_SIZE_MAX = 4,
    TESSARY_IMAGE_SIZE_USER_SIZE_MAX2 = 5
} TessaryImageSize;
ZORP_LOOKUPS(TessaryImageSize);

typedef enum TessaryPreflightAction ZORP_INT32_ENUM {
    PREFLIGHT_CANCEL = 0,
    PREFLIGHT_DELETE = 1
} TessaryPreflightAction;
ZORP_LOOKUPS(TessaryPreflightAction);

/* A job has changed. What each type carries beside the job's ID:
 *   INITIAL, NEW_JOB               all attributes. An INITIAL event without a job ID ends the initial list.
 *   DELETED                        attributes, if the server sends any
 *   CHANGED, COALESCED_CHANGE      the attributes that changed, nested as in the job; a NULL value: it was removed
 *   RIP_PROGRESS                   bytes, rip_index
 *   RIP_PROGRESS_RASTER            bytes, page_number
 *   PAGE_PRINTED                   page_number
 *   REDIRECT_START, REDIRECT_END   attributes
 *   PAGE_COMMITTED, SHEET_FED,
 *   DOCUMENT_PAGE_PRINTED          page_number, attributes
 * A number that doesn't apply is -1, in the initial list 0. device_index is 0 where none is known, and attributes is NULL in
 * place of an empty list; only an INITIAL event can carry either. */
struct TessaryJobEvent {
    TessaryJobEventType event_type;
    char *JobID;
    int32 bytes;
    int32 page_number;
    int32 rip_index;
    int32 device_index;
    TessaryAttributes *attributes;
    TessaryServerHandle *server_handle;
};

/* A group with the values that jobs carry under its name. Any of the texts may be NULL. */
struct TessaryJobGroupInfo {
    char *name;
    ZORP_ARRAY(char *, vals, n_vals);
    int32 n_vals;
};

/* A lock flag has changed. context_tag names the context, and may be empty; forced is as the server reports it. No field names
 * a job, or says whether the flag is set now: read the flags for that. */
struct TessaryLockFlagEvent {
    char *flagname;
    char *context_tag;
    boolean forced;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* Something has happened to the system lock. The texts and client_uid are the server's words for who did what; a text that it
 * has left out is empty. event_type may be a value without a name. */
struct TessarySystemLockEvent {
    char *appname;
    char *action;
    int32 client_uid;
    TessarySystemLockEventType event_type;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* A thumbnail of a page. image_data is the image itself, not a path, and isn't ended by a NUL. */
struct TessaryPreviewEvent {
    char *JobID;
    int32 page_number;
    ZORP_ARRAY(char, image_data, image_size);
    int32 image_size; /* in bytes */
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* The RIP of an invisible duplicate has ended. */
struct TessaryInvisibleRipEvent {
    char *JobID;  /* may be NULL */
    int32 result; /* TESSARY_RESULT_OK, or why it failed */
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* --- Sessions. Every operation works on one unless it takes a server handle, or only local files. */

/* Logs in as the connection's user. While the connection stands a cancel doesn't stop it: after -103 the session may be open. */
ZORP_CLIENT TessaryResult JOBM_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *session,
    ZORP_TICKET);

/* Leaves the record as it is. */
ZORP_REMOTE TessaryResult JOBM_closeSession(TessarySessionHandle *session, ZORP_TICKET);

/* --- The job list, a page at a time: lock it, count, read pages until you have all jobs or a page is empty, and unlock.
 *
 * A page passes over skip jobs and holds at most max; 0 sets no limit. job_list points to *num_jobs buffers of yours, each of
 * 64 bytes and holding some text, if only an empty one. After the call *num_jobs is the number of jobs that came, so set it
 * again for each page. Where attributes come too, a job's list may be NULL. */

ZORP_REMOTE TessaryResult JOBM_getNumJobs(TessarySessionHandle *session, ZORP_OUT int32 *num_jobs, ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult JOBM_getJobList(
    TessarySessionHandle *session,
    int32 skip,
    int32 max,
    ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE ZORP_REQUIRED ZORP_ARRAY(char *, job_list, num_jobs),
    ZORP_INOUT ZORP_REQUIRED int32 *num_jobs,
    ZORP_TICKET);

/* With all attributes of each job. */
ZORP_REMOTE ZORP_ROOM TessaryResult JOBM_getJobListWithAttributes(
    TessarySessionHandle *session,
    int32 skip,
    int32 max,
    ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE ZORP_REQUIRED ZORP_ARRAY(char *, job_list, num_jobs),
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_jobs),
    ZORP_INOUT ZORP_REQUIRED int32 *num_jobs,
    ZORP_TICKET);

/* Each key in selected_attributes asks for that attribute. With a value it also passes over the jobs that have another. */
ZORP_REMOTE ZORP_ROOM TessaryResult JOBM_getJobListWithSelectedAttributes(
    TessarySessionHandle *session,
    int32 skip,
    int32 max,
    ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE ZORP_REQUIRED ZORP_ARRAY(char *, job_list, num_jobs),
    TessaryAttributes *selected_attributes,
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_jobs),
    ZORP_INOUT ZORP_REQUIRED int32 *num_jobs,
    ZORP_TICKET);

/* For the time between the count and the last page, so that the pages fit together. The lock belongs to the session. */
ZORP_REMOTE TessaryResult JOBM_lockJobList(TessarySessionHandle *session, ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_unlockJobList(TessarySessionHandle *session, ZORP_TICKET);

/* --- The whole job list. These take no lock, so jobs that come during a call may be missing. A server that doesn't
 * say how many jobs it has gives -10, not an empty list. */

/* The IDs of all jobs, in the server's order; NULL and 0 when there are none. Hidden jobs (see Attributes) may be among them. A
 * failure may leave empty texts in the list. */
ZORP_CLIENT TessaryResult JOBM_getAllJobs(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, joblist, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

/* A job's number is the one behind the last '.' of its ID. Of several jobs with the number this gives the last. A negative
 * number gives -1.
 *
 * Both lookups read the whole list each time. They answer TESSARY_RESULT_JOB_NOT_FOUND also when the server refuses the list. */
ZORP_CLIENT TessaryResult JOBM_findJobByNumber(
    TessarySessionHandle *session,
    int32 job_number,
    ZORP_NEW char **JobID,
    ZORP_TICKET);

/* For each number in turn the first job that has it. Numbers without a job leave no gap, and one job is enough for result 0. */
ZORP_CLIENT TessaryResult JOBM_findJobsByNumber(
    TessarySessionHandle *session,
    ZORP_ARRAY(int32, job_numbers, n_jobnums),
    int32 n_jobnums,
    ZORP_NEW_ARRAY(char *, found_IDs, n_found),
    ZORP_OUT int32 *n_found,
    ZORP_TICKET);

/* How many jobs have each "status"; the status that comes first in the job list stands last. Jobs without one aren't counted.
 * NULL for an output that isn't wanted. */
ZORP_CLIENT TessaryResult JOBM_getNumJobsByStatus(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, statuses, num_statuses),
    ZORP_NEW_ARRAY(int32, counts, num_statuses),
    ZORP_OUT int32 *num_statuses,
    ZORP_TICKET);

/* Every job with the server's word on whether it is invisible; the second call adds its status. A text may be NULL. */
ZORP_REMOTE TessaryResult JOBM_getJobVisibilityList(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, JobIDs, num_jobs),
    ZORP_NEW_ARRAY(int32, invisible, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_getJobVisStatList(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, JobIDs, num_jobs),
    ZORP_NEW_ARRAY(char *, status, num_jobs),
    ZORP_NEW_ARRAY(int32, invisible, num_jobs),
    ZORP_OUT int32 *num_jobs,
    ZORP_TICKET);

/* --- Job events. To keep a list of your own up to date, subscribe instead of polling. nb.h tells how a subscription runs and
 * ends. Without a ticket these never return; keep the session open until the end.
 *
 * With initialize the present jobs come first, on the ticket's thread, and then an event without a job ID. Until then all events
 * of the connection wait, so the callback mustn't wait for one. Changes follow on the connection's event thread; the first may
 * tell what the list has shown already.
 *
 * The list waits for a connection that is being re-established, and takes the place of what came before. When the server keeps
 * silent or restarts, what is missing is asked for again, up to four times in all, and jobs may come twice. Only after that, or
 * when the server refuses the list, does the event without a job ID come though jobs are missing. After a cancel the list runs on
 * to its end, but nothing is asked for again. Once the first job has come, what changes while the connection is lost is missed.
 *
 * The ticket's count becomes 1 when the subscription is live: wait for that (NB_waitForProgress) before you cause an event
 * that you mustn't miss. Each change that is delivered adds 1, also with a NULL callback. A subscription that the server has
 * refused only shows in that no changes come. */

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getEvents(
    TessarySessionHandle *session,
    boolean initialize,
    void (MSWSTDCALL *callback)(TessaryJobEvent *),
    ZORP_TICKET);

/* The same, with a pointer of yours for the callback. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getEventsEx(
    TessarySessionHandle *session,
    boolean initialize,
    void (MSWSTDCALL *callback)(TessaryJobEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* With coalesce_changes, what changes together comes as one TESSARY_JOBEVENTTYPE_COALESCED_CHANGE. A server whose interface is
 * older than 3.17 sends single changes all the same.
 *
 * selected_attributes is a filter, and must stay as it is until the end. NULL or an empty list passes everything. The initial
 * list isn't filtered, nor is an event without attributes. Any other, also a deletion, needs one entry that passes it:
 *  - a key passes events that carry it, and with a value those in which it has that value;
 *  - a key such as "/media/size" passes events that carry a key with which "media/size" begins;
 *  - "ID" with a value passes that job's events. If the entry's locked flag is set, those of other jobs are dropped
 *    whatever else would pass them.
 * Leave the other entries unlocked. Locked ones match nothing, but an event passes when their number times that of its
 * attributes equals the filter's length.
 *
 * While the subscription is the only one for jobs on its connection, a newer server is given the filter too, and saves sending
 * what it would drop. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getFilteredEvents(
    TessarySessionHandle *session,
    boolean initialize,
    boolean coalesce_changes,
    TessaryAttributes *selected_attributes,
    void (MSWSTDCALL *callback)(TessaryJobEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Without page_events the server isn't asked for PAGE_PRINTED and RIP_PROGRESS. They still come while another
 * subscription of the connection asks for them. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getFilteredEvents2(
    TessarySessionHandle *session,
    boolean initialize,
    boolean coalesce_changes,
    boolean page_events,
    TessaryAttributes *selected_attributes,
    void (MSWSTDCALL *callback)(TessaryJobEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback. Unlike those of the other events here, the copy has a server handle of its own, which
 * is good for calls until the event is released; see "Kept events" in common.h. */
ZORP_COPY TessaryResult JOBM_duplicateTessaryJobEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryJobEvent **dest,
    TessaryJobEvent *source);

ZORP_RELEASE ZORP_UNCHECKED TessaryResult JOBM_freeTessaryJobEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryJobEvent *ev);

/* --- Attributes: a job's settings and its state. Values are texts, with numbers in decimal and flags as "yes" and "no". Which
 * keys there are is up to the server; the usual ones include "title", "size", "num copies", "num pages", "device index" and
 * "status", with values such as "done spooling", "waiting to rip", "ripping", "done ripping" and "done printing".
 *
 * A text in "pdl error" says that the job has failed, and "yes" in "has been canceled?" that it was cancelled. Such a job may
 * never be "done printing", nor may one that is deleted. So whoever waits for a print to end has to watch for all of these.
 *
 * "yes" in "display hidden?" marks a job that users shouldn't see, such as the duplicate that a proof print may leave. */

/* For a key that the job lacks, a server may answer 0 and leave *value NULL. */
ZORP_REMOTE TessaryResult JOBM_getJobAttribute(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* A NULL value removes the attribute; an empty text is a value. */
ZORP_REMOTE TessaryResult JOBM_setJobAttribute(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    const char *value,
    ZORP_TICKET);

/* All attributes, with their nested lists. */
ZORP_REMOTE TessaryResult JOBM_getJobAttributes(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_NEW TessaryAttributes **attributes,
    ZORP_TICKET);

/* The same, followed by the defaults of the job's device for the keys that the job lacks, out of those that device 0 has in
 * the scope (attr.h). A NULL scope adds none. The result is that of reading the job: a default that can't be had is just
 * missing. *attributes is NULL when there is nothing at all. */
ZORP_CLIENT TessaryResult JOBM_getJobAttributesEx(
    TessarySessionHandle *session,
    const char *job_id,
    const char *scope,
    ZORP_NEW TessaryAttributes **attributes,
    ZORP_TICKET);

/* Writes a whole list, nested ones included, in one request. An entry with a NULL value removes its attribute. */
ZORP_REMOTE TessaryResult JOBM_setJobAttributes(
    TessarySessionHandle *session,
    const char *job_id,
    TessaryAttributes *attributes,
    ZORP_TICKET);

/* The list that the server keeps for one key of the job. */
ZORP_REMOTE TessaryResult JOBM_getJobKeyAttributes(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_NEW TessaryAttributes **attributes,
    ZORP_TICKET);

/* What the job's document itself sets for a key. The second call makes that the job's value again. */
ZORP_REMOTE TessaryResult JOBM_getDocumentSetting(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_revertValueToDocumentSetting(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* Has the server apply to the job the settings of a logical printer (lp.h) that key names. */
ZORP_REMOTE TessaryResult JOBM_applyLPSettings(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_TICKET);

/* Asks whether the value would conflict with another setting of the job, and changes nothing. If so, the server names that
 * setting and offers solutions, which may come with a failure as for ATTR_checkConstraint; otherwise the outputs are NULL
 * and 0. */
ZORP_REMOTE ZORP_VERDICT TessaryResult JOBM_checkConstraint(
    TessarySessionHandle *handle,
    const char *job_id,
    const char *key,
    const char *value,
    ZORP_NEW char **conflict_key,
    ZORP_NEW char **conflict_value,
    ZORP_NEW_ARRAY(char *, solution_values, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

/* --- Actions. Result 0 says that the server has accepted the action; what comes of it shows in the job events. A cancel
 * doesn't take it back: TESSARY_JOBACTION_CANCEL_PROCESSING asks the server to stop a job's RIP or print. TESSARY_RESULT_BUSY:
 * the job is in no state for the action, as for a RIP while it is still spooling. */

/* One result for the whole list. A negative count gives -88, and a NULL list with a positive one -1.
 *
 * Where the server doesn't know TESSARY_JOBACTION_PROOF_PRINT, the library prints a hidden duplicate of each job: one copy,
 * and only the first record of variable data. Every job is tried, also after a cancel, unless the server keeps silent for two in
 * a row, or for one after a cancel: that ends the call. The result is the first failure. The duplicates stay on the server,
 * whether they were printed or not. None is printed when a read of its job goes unanswered. -10: an answer is missing, or the
 * duplicate has no ID of its own. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_performAction(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, joblist, num_jobs),
    int32 num_jobs,
    TessaryJobAction action,
    ZORP_TICKET);

/* With a time for each job, a text that only the server reads. Here the proof print is left to the server. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_performAction2(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, joblist, num_jobs),
    ZORP_ARRAY(char *, action_times, num_jobs),
    int32 num_jobs,
    TessaryJobAction action,
    ZORP_TICKET);

/* JOBM_performAction with a list of one. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_performActionForSingleJob(
    TessarySessionHandle *session,
    TessaryJobAction action,
    const char *job_id,
    ZORP_TICKET);

/* With settings for the job, which may be NULL. This is the only way to TESSARY_JOBACTION_FORCE_PRINT, whose
 * extra_action is a TessaryForcePrintAction. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_performActionWithAttrs(
    TessarySessionHandle *session,
    const char *job_id,
    TessaryJobAction action,
    TessaryAttributes *attr,
    int32 extra_action,
    ZORP_TICKET);

/* --- Actions that wait, and tell what has come of them. */

/* Performs the action and waits for the job that it creates. TESSARY_JOBACTION_DUPLICATE creates one; so do ..._RIP and
 * ..._PRINT_AND_HOLD, unless the server has said at the connect that they don't. Other actions aren't waited for.
 *
 * new_job_id may be NULL. Otherwise it gets, whatever the result:
 *   the new job's ID
 *   job_id            the action creates no job, or the job has come to its end without pages
 *   the empty text    no job was found. The result is 0 all the same when a "pdl error" or the job's being cancelled
 *                     has shown that none will come.
 * When the same job is duplicated or RIPped more than once at about the same time, the ID may be that of another new job, also of
 * one that you have made just before. JOBM_duplicateJob gives that of its own duplicate.
 *
 * There is no time limit: pass a ticket and cancel it. The wait needs the connection's event thread, so an event callback must
 * not wait for it. Its own failures:
 *    -1   job_id is NULL or longer than 63 characters; nothing is sent or written
 *    -9   the connection was lost, even if it is back by now; if that was before the action went out, nothing is written
 *   -10   the new job's ID is longer than 63 characters
 *   TESSARY_RESULT_JOB_NOT_FOUND
 *         the job was deleted, and no new one came within the handle's timeout (128 seconds where it has none)
 * When the job has come to its end and the read of its "num pages" goes unanswered, a new job gets the same time, and then the
 * result is that read's. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_performActionAndWaitForNewJobID(
    TessarySessionHandle *session,
    TessaryJobAction action,
    const char *job_id,
    ZORP_OUT ZORP_SIZE(64) char *new_job_id,
    ZORP_TICKET);

/* The same for a RIP, and then waits until the job gets a status other than "waiting to rip" and "ripping". Any other
 * will do, even one from before the RIP began, so read the job to learn how it went. A job that is deleted meanwhile
 * gives TESSARY_RESULT_JOB_NOT_FOUND. When the RIP has made a new job, the call returns as soon as that one's ID is
 * known: its RIP may still be running. new_job_id stays as it is when the call fails before it hears any job events. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_ripJob(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_OUT ZORP_SIZE(64) char *new_job_id,
    ZORP_TICKET);

/* Takes the job back from the press, removes its raster, waits until it is "done spooling", and asks for a RIP, whose end
 * isn't waited for. With release the job is first released for production, and with queued as well it is queued for printing.
 * When the server refuses that, the job is still ripped, and the result is that refusal. A request that may or may not have
 * been carried out (-3, -9, -10, -12, -102) ends the call with its result, and no RIP follows it.
 *
 * The wait lasts about the handle's timeout, or 128 seconds where it has none, and then gives -102. So does a job that isn't
 * there. After that, or a cancel during the wait, the job is recalled but not ripped. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_recallAndRerip(
    TessarySessionHandle *session,
    const char *job_id,
    boolean release,
    boolean queued,
    ZORP_TICKET);

/* The server's reply brings the duplicate's ID, so no event is needed. Empty new_job_id first: a reply may lack it. After -10
 * for an ID that doesn't fit, the duplicate has been made. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_duplicateJob(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE char *new_job_id,
    ZORP_TICKET);

/* --- Many jobs at once. */

/* Which jobs these two reach is up to the server. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_cancelAllRipping(TessarySessionHandle *session, ZORP_TICKET);
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_cancelAllPrinting(TessarySessionHandle *session, ZORP_TICKET);

/* Deletes every job that the server finds selected, as for JOBM_getJobListWithSelectedAttributes. Beware: only entries with a
 * value narrow a selection, and the library doesn't check that there is one. */
ZORP_REMOTE TessaryResult JOBM_deleteJobsWithSelectedAttributes(
    TessarySessionHandle *session,
    TessaryAttributes *selected_attributes,
    ZORP_TICKET);

/* --- The preparse: what the server has learnt of a job by reading it ahead of the RIP. */

/* Discards it; with unset_attributes also the attributes that came from it. */
ZORP_REMOTE TessaryResult JOBM_deletePreparse(
    TessarySessionHandle *session,
    const char *job_id,
    boolean unset_attributes,
    ZORP_TICKET);

/* Announces that a merged document has changed, by an event for other programs that listen to the server: class 69080, with
 * the value 3 and the job's ID. No subscription of this library receives it. The job isn't looked at, and the result doesn't
 * tell whether the event went out. */
ZORP_CLIENT TessaryResult JOBM_refreshPreparse(TessarySessionHandle *session, const char *JobID, ZORP_TICKET);

/* --- Queues. Their order is given front first. */

ZORP_REMOTE TessaryResult JOBM_getJobOrder(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, job_list, num_jobs),
    ZORP_OUT int32 *num_jobs,
    JobQueue which_queue,
    ZORP_TICKET);

/* What becomes of jobs that the list leaves out is up to the server. */
ZORP_REMOTE TessaryResult JOBM_setJobOrder(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, job_list, num_jobs),
    int32 num_jobs,
    JobQueue which_queue,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_moveJobs(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, job_list, num_jobs),
    int32 num_jobs,
    JobQueue which_queue,
    JobOrderAction action,
    ZORP_TICKET);

/* By a number of places; above 0: towards the front. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_moveJobsRelative(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, job_list, num_jobs),
    int32 num_jobs,
    JobQueue which_queue,
    int32 relative_move_amount,
    ZORP_TICKET);

/* direction_flag 0 puts the job directly before ref_job_id, 1 directly behind it; with a NULL ref_job_id first or last.
 *
 * For a server that lacks the call, the library reads the order and makes a relative move. A job that isn't in the
 * queue gives TESSARY_RESULT_JOB_NOT_FOUND then, and nothing keeps others from changing the queue in between. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_setJobPosition(
    TessarySessionHandle *session,
    const char *job_id,
    JobQueue which_queue,
    const char *ref_job_id,
    int32 direction_flag,
    ZORP_TICKET);

/* --- Lock flags: names of your choice that a client sets on a job, and that cooperating clients respect. Set one, do your
 * work, and clear it: the library clears none for you. */

/* 0: the flag is yours now. TESSARY_RESULT_BUSY: it is set already. TESSARY_RESULT_ITEM_NOT_FOUND: there is no such job. After
 * -9 from this or the next call, JOBM_readJobLockFlags tells how the flag stands. */
ZORP_REMOTE ZORP_ONCE ZORP_VERDICT TessaryResult JOBM_testAndSetLockFlag(
    TessarySessionHandle *session,
    const char *job_id,
    const char *flagname,
    ZORP_TICKET);

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_clearLockFlag(
    TessarySessionHandle *session,
    const char *job_id,
    const char *flagname,
    ZORP_TICKET);

/* --- Lock contexts. A context holds lock flags, and is named by the tag that the server gives it. Add one or take the
 * session's, set and clear flags for it, and remove the one that you have added. */

/* What the text instance stands for is up to the server, and so is what becomes of the flags of a context that is removed. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_addLockContext(
    TessarySessionHandle *session,
    const char *instance,
    ZORP_NEW char **context_tag,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_removeLockContext(TessarySessionHandle *session, const char *context_tag, ZORP_TICKET);

/* The context that every session has without adding one. */
ZORP_REMOTE TessaryResult JOBM_getSessionContext(
    TessarySessionHandle *session,
    ZORP_NEW char **context_tag,
    ZORP_TICKET);

/* Sets a flag for a context; with force_override also one that another context holds. A call that answers 0 may have been
 * refused the flag: *result tells. Preset that to TESSARY_LOCK_RESULT_ERROR, since a reply may lack it and 0 would be a yes.
 * previous_tag gets the context that held the flag before, or NULL. NULL for an output that isn't wanted. */
ZORP_REMOTE ZORP_VERDICT TessaryResult JOBM_testAndSetContextLock(
    TessarySessionHandle *session,
    const char *context_tag,
    const char *job_id,
    const char *flagname,
    boolean force_override,
    ZORP_OUT TessaryLockResult *result,
    ZORP_NEW char **previous_tag,
    ZORP_TICKET);

/* Clears it, in the same way. */
ZORP_REMOTE TessaryResult JOBM_clearContextLock(
    TessarySessionHandle *session,
    const char *context_tag,
    const char *job_id,
    const char *flagname,
    boolean force_override,
    ZORP_OUT TessaryLockResult *result,
    ZORP_NEW char **previous_tag,
    ZORP_TICKET);

/* --- Reading and following lock flags. */

/* The flags that belong to no job, each with the tag of the context that holds it. A text may be NULL. Whether a NULL job_id
 * sets and clears such a flag is up to the server. */
ZORP_REMOTE TessaryResult JOBM_readGlobalLockFlags(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(char *, flagnames, n_flags),
    ZORP_NEW_ARRAY(char *, context_tags, n_flags),
    ZORP_OUT int32 *n_flags,
    ZORP_TICKET);

/* The same for one job. */
ZORP_REMOTE TessaryResult JOBM_readJobLockFlags(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_NEW_ARRAY(char *, flagnames, n_flags),
    ZORP_NEW_ARRAY(char *, context_tags, n_flags),
    ZORP_OUT int32 *n_flags,
    ZORP_TICKET);

/* Changes of lock flags. Without a ticket the call never returns. The ticket tells neither when the subscription is live nor
 * how many events came, and one may still come between the cancel and the ticket's end. Keep "/" out of the names of flags:
 * what follows it would arrive as part of context_tag. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getGlobalLockEvents(
    TessarySessionHandle *session,
    void (*callback)(TessaryLockFlagEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback. The copy shares the event's server handle, which must outlive its use. */
ZORP_COPY void JOBM_duplicateLockFlagEvent(ZORP_INOUT TessaryLockFlagEvent **dup, TessaryLockFlagEvent *orig);
ZORP_RELEASE void JOBM_freeLockFlagEvent(TessaryLockFlagEvent *old_evt);

/* --- The system lock: one lock over the whole server, which keeps other clients' actions out. */

/* client_tag names you. What force_flag overrides and what ready_flag says is up to the server. */
ZORP_REMOTE ZORP_VERDICT TessaryResult JOBM_setSystemLock(
    TessarySessionHandle *session,
    const char *client_tag,
    int32 force_flag,
    ZORP_OUT int32 *ready_flag,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_releaseSystemLock(
    TessarySessionHandle *session,
    const char *client_tag,
    int32 force_flag,
    ZORP_TICKET);

/* Without a ticket the call never returns. The ticket doesn't tell when the subscription is live, but each event adds 1 to its
 * count, also with a NULL callback. None comes after the cancel. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getSystemLockEvents(
    TessarySessionHandle *session,
    void (*callback)(TessarySystemLockEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback. The copy shares the event's server handle, which must outlive its use. */
ZORP_COPY void JOBM_duplicateTessarySystemLockEvent(
    ZORP_INOUT TessarySystemLockEvent **dest,
    TessarySystemLockEvent *src);

ZORP_RELEASE void JOBM_freeTessarySystemLockEvent(TessarySystemLockEvent *evt);

/* --- Ownership of the server, for this session. What it grants is up to the server. */

/* myname names you. No operation needs the token, and a server may give none. */
ZORP_REMOTE ZORP_VERDICT TessaryResult JOBM_acquireOwnership(
    TessarySessionHandle *session,
    const char *myname,
    ZORP_NEW ZORP_MASKED char **token,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_releaseOwnership(TessarySessionHandle *session, ZORP_TICKET);

/* --- Groups. A job carries a value under a group's name, and can be found by it. The library only passes these texts on. */

ZORP_REMOTE TessaryResult JOBM_setJobGroup(
    TessarySessionHandle *session,
    const char *JobID,
    const char *name,
    const char *val,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_getJobGroup(
    TessarySessionHandle *session,
    const char *JobID,
    const char *name,
    ZORP_NEW char **val,
    ZORP_TICKET);

/* All groups of a job, each with its value. */
ZORP_REMOTE TessaryResult JOBM_getJobGroups(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_NEW_ARRAY(char *, names, count),
    ZORP_NEW_ARRAY(char *, vals, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

/* The IDs of the jobs that carry the value. */
ZORP_REMOTE TessaryResult JOBM_findJobsByGroup(
    TessarySessionHandle *session,
    const char *name,
    const char *val,
    ZORP_NEW_ARRAY(char *, jobs, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

/* Every group with its values. Release each record with JOBM_freeGroupInfo, then the array with tessary_free. */
ZORP_REMOTE TessaryResult JOBM_getGroupInfo(
    TessarySessionHandle *session,
    ZORP_NEW_ARRAY(TessaryJobGroupInfo *, group_info, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

ZORP_RELEASE void JOBM_freeGroupInfo(TessaryJobGroupInfo *group_info);

/* --- Containers: jobs that hold other jobs, their children, which keep their IDs. The usual course:
 *
 *     JOBM_lockContainerGroup       claim the jobs against other clients
 *     one of these, by the container's type:
 *       JOBM_newContainerJob                original: the children under a layout
 *       JOBM_createBatchListContainerJob    batch list: one child after the other
 *       JOBM_createMergedDocumentFile       merged document: one PDF of them all; then JOBM_assembleContainerJob2
 *     JOBM_unlockContainerGroup
 *     JOBM_getContainerContents, JOBM_updateContainerJob, JOBM_removeContainer
 *
 * The grouping stands in attributes. A container has "containerJob", whose value is "", "merge" or "batch" and whose nested
 * list holds each child's ID under its tag, and "OvJobEditorCreated", the server's time of its last change as
 * seconds:microseconds. A child has "inContainer" with its container's ID. An original container also shares the settings of
 * three scopes of device 0. It takes of each key the first value that one of its first children has; after that:
 *   "containerpriority"  a child that joins gets the container's values
 *   "containeronly"      children lose theirs; one that leaves in an update gets the container's
 *   "childpriority"      a child that joins gets the container's where it has none
 *
 * Making, updating and removing a container take many calls, between which other clients see the work half done. They report
 * no progress, and while the connection stands a cancel doesn't stop them: the result is -103 with everything done and every
 * output set. A NULL among the IDs or tags of the children gives -1. A child that the server doesn't know is listed like any
 * other, and making or updating a container doesn't fail when the server refuses a write on a child, the read of a setting or
 * the removal of the raster.
 *
 * They do fail when nothing is known of such a step, and go no further: with -9, -102, -10 (a reply is missing or incomplete),
 * -12 (the server has lost the session) or -3. Once they change a container that exists, an automatic connection that is down is
 * waited for; after a cancel only for a few seconds (nb.h), except in an update (JOBM_updateContainerJob). */

/* Makes an original container from a JDF layout: JOBM_createContainerJobFile, then JOBM_assembleContainerJob with as many of
 * the children as the server gave tags for. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_newContainerJob(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    int32 n_jobs,
    const char *layout_data,
    const char *jobtitle,
    const char *jobuser,
    ZORP_NEW char **container_job_id,
    ZORP_TICKET);

/* Submits a new job to the logical printer "hold" and makes the jobs its children. jobfile is the server's path of its data,
 * from JOBM_createContainerJobFile or JOBM_createMergedDocumentFile; for a batch list it is the data itself. The first form
 * makes an original container.
 *
 * *container_job_id is set as soon as the container exists; after a failure not all children may know of it then. A failure
 * without an ID has touched no child, but may leave the new job on the server. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_assembleContainerJob(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    ZORP_ARRAY(char *, child_job_tags, n_jobs),
    int32 n_jobs,
    const char *jobtitle,
    const char *jobuser,
    const char *jobfile,
    ZORP_NEW char **container_job_id,
    ZORP_TICKET);

ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_assembleContainerJob2(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    ZORP_ARRAY(char *, child_job_tags, n_jobs),
    int32 n_jobs,
    const char *jobtitle,
    const char *jobuser,
    const char *jobfile,
    TessaryContainerJobType container_type,
    ZORP_NEW char **container_job_id,
    ZORP_TICKET);

/* The server makes the file from which an original container can be assembled, and a tag for each child. *n_jobs is the number
 * of IDs before the call and that of the tags after it. Nobody removes the file. */
ZORP_REMOTE TessaryResult JOBM_createContainerJobFile(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    ZORP_NEW_ARRAY(char *, child_job_tags, n_jobs),
    ZORP_INOUT int32 *n_jobs,
    const char *layout_data,
    ZORP_NEW char **jobfile,
    ZORP_TICKET);

/* The children in their order: that of the nested list for an original container, and for the other types that of the tags, if
 * these are the hexadecimal numbers from 0 on. Entries whose key begins with "." are no children. Without children both arrays
 * are NULL. Of the outputs only container_type may be left out.
 *
 * A job that is no container gives TESSARY_RESULT_ITEM_NOT_FOUND with NULL, 0 and the original type. When the job can't be
 * read, no output is written; an answer without its attributes is -10. */
ZORP_CLIENT TessaryResult JOBM_getContainerContents(
    TessarySessionHandle *session,
    const char *containerJobID,
    ZORP_NEW_ARRAY(char *, child_ids, child_count),
    ZORP_NEW_ARRAY(char *, child_tags, child_count),
    ZORP_OUT int32 *child_count,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_getContainerContents2(
    TessarySessionHandle *session,
    const char *containerJobID,
    ZORP_NEW_ARRAY(char *, child_ids, child_count),
    ZORP_NEW_ARRAY(char *, child_tags, child_count),
    ZORP_OUT int32 *child_count,
    ZORP_OUT TessaryContainerJobType *container_type,
    ZORP_TICKET);

/* The container's children are those in the list from now on; children that stay aren't written. With n_jobs below 1
 * it is no container any more. jobfile replaces its source, as in an assembly; NULL leaves that alone. Unless it is
 * a batch list, its raster is discarded. A merged document also loses its cached preview, and is announced as by
 * JOBM_refreshPreparse.
 *
 * A job that is no container gives TESSARY_RESULT_ITEM_NOT_FOUND. When the update fails before it turns to the children, the
 * old list is put back, after a restart of the server through a session of its own; a replaced source stays. Only a server
 * that stays out of reach or refuses that too is left without a list, or one that carries out a timed-out write after those that
 * followed it: read the contents after -102. After a later failure the new list stands, but the raster may be the old one, and
 * children that joined or left may lack their change of "inContainer" and settings, which another update doesn't make up for.
 * When an original container without children refuses the settings of its first ones, that is the result, with everything else
 * done.
 *
 * Once it has begun to clear the old list, it waits for an automatic connection also after a cancel: as long as the handle's
 * timeout, or 128 seconds without one. */
ZORP_CLIENT TessaryResult JOBM_updateContainerJob(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    ZORP_ARRAY(char *, child_job_tags, n_jobs),
    int32 n_jobs,
    const char *jobfile,
    const char *container_job_id,
    ZORP_TICKET);

/* The children become ordinary jobs, and so does the container unless it is deleted. They get no settings back. A
 * step that fails doesn't stop the others, and the last failure is the result. But when nothing is known of a write, that is the
 * result and the container isn't deleted; children may still name it then. TESSARY_RESULT_ACTION_NOT_SUPPORTED, with nothing
 * changed: the job has no children, is no container, or the server refuses to read it. */
ZORP_CLIENT TessaryResult JOBM_removeContainer(
    TessarySessionHandle *session,
    const char *JobID,
    boolean delete_container,
    ZORP_TICKET);

/* The whole layout as a text, in JDF for an original container. The second call replaces it. */
ZORP_REMOTE TessaryResult JOBM_getContainerLayout(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_NEW char **layout_data,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_updateContainerLayout(
    TessarySessionHandle *session,
    const char *JobID,
    const char *new_layout_data,
    ZORP_TICKET);

/* The job's source becomes the file that has this path on the server. */
ZORP_REMOTE TessaryResult JOBM_updateSourceData(
    TessarySessionHandle *session,
    const char *JobID,
    const char *remote_file,
    ZORP_TICKET);

/* --- Batch lists. These two are an assembly and an update that write the tags and the data themselves. The data is a run
 * list: the line "#RUNLIST", then each child's position in hexadecimal, "0000", "0001" and so on. An update overwrites the old
 * one, and fills what is left of it with "#". After a success each child of the new list is announced as by
 * JOBM_refreshPreparse, but with the value 2. */

ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_createBatchListContainerJob(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    int32 n_jobs,
    const char *jobtitle,
    const char *jobuser,
    ZORP_NEW char **container_job_id,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_updateBatchListContainerJob(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    int32 n_jobs,
    const char *container_job_id,
    ZORP_TICKET);

/* --- Merged documents. */

/* Like JOBM_createContainerJobFile, for one document that the server merges from those of the children. Hand path
 * and tags to JOBM_assembleContainerJob2 with TESSARY_CJTYPE_MERGE_DOC, or to JOBM_updateContainerJob. */
ZORP_CLIENT TessaryResult JOBM_createMergedDocumentFile(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    ZORP_NEW_ARRAY(char *, child_job_tags, n_jobs),
    ZORP_INOUT int32 *n_jobs,
    ZORP_NEW char **jobfile,
    ZORP_TICKET);

/* Tells the server that each child of a merged document was replaced by the job at the same index, as after a
 * restore from an archive. It changes no attribute. */
ZORP_CLIENT TessaryResult JOBM_updateMergedDocumentJob(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_ARRAY(char *, original_child_ids, n_jobs),
    ZORP_ARRAY(char *, updated_child_ids, n_jobs),
    int32 n_jobs,
    ZORP_TICKET);

/* --- Claiming jobs for a container, by the lock flag "container". No other operation looks at the claim. */

/* Claims all of the jobs or none. existing_container is the one that they may be in already, or NULL.
 * TESSARY_RESULT_ITEM_NOT_FOUND: a job is missing. Otherwise TESSARY_RESULT_BUSY: a job has the flag, also if it is named
 * twice, or is in another container. Two clients that claim the same jobs at once may both fail.
 *
 * A failed claim clears the flags that it has set and no others, also after a short outage or a restart of the server. For that
 * it waits for an automatic connection, but no longer than the handle's timeout, or 128 seconds without one; then they stay set.
 * A clear whose reply is lost with the connection is made again, and also clears what another client has set in between.
 *
 * When nothing is known of a step (-9, -102, -10, -12, -3), that is the result before any other but -103, and flags may be left.
 * One that was just being set is left alone, since it may be another client's: JOBM_readJobLockFlags tells how they stand. */
ZORP_CLIENT TessaryResult JOBM_lockContainerGroup(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    int32 n_jobs,
    const char *existing_container,
    ZORP_TICKET);

/* Clears the flag of each job, whoever has set it. Every job is tried, and a refusal is not told. After -9, -102, -10, -12 or -3
 * flags may still be set; the call isn't repeated after a reconnection. */
ZORP_CLIENT TessaryResult JOBM_unlockContainerGroup(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, child_job_ids, n_jobs),
    int32 n_jobs,
    ZORP_TICKET);

/* --- Images of single pages. An image is a file on the server: these operations give its path, and FT_getFile (ft.h) fetches
 * it. Pages count from 1. */

ZORP_REMOTE TessaryResult JOBM_getNumPages(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_OUT int32 *num_pages,
    ZORP_TICKET);

/* An image of the first page. A server without a call for it is asked for a JPG of at most 512 by 512 pixels if the job has
 * been ripped, and otherwise gives the JPG that it has cached with the job. -100: there is neither, or the server refuses
 * to read the job's attributes. A read that goes unanswered fails the call, which is repeated after a reconnection. The cached
 * image doesn't stand in for a new one that fails. */
ZORP_CLIENT TessaryResult JOBM_previewFirstPage(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_NEW char **remote_path,
    ZORP_TICKET);

/* The same with the image's rotation, unless that is NULL. With prefer_cache a cached image goes before a new one. */
ZORP_CLIENT TessaryResult JOBM_previewFirstPage2(
    TessarySessionHandle *session,
    const char *JobID,
    boolean prefer_cache,
    ZORP_NEW char **remote_path,
    ZORP_OUT int32 *rotation,
    ZORP_TICKET);

/* An image of any page of a ripped job. user_height and user_width are pixels; a scale of 1.0 is the usual one. The server may
 * answer TESSARY_RESULT_ITEM_NOT_FOUND for an image that isn't ready yet. The two that follow also give the image's rotation
 * and its checksum; NULL for what isn't wanted. */
ZORP_REMOTE TessaryResult JOBM_getPreviewFilename(
    TessarySessionHandle *session,
    const char *job_id,
    int32 page_number,
    TessaryImageSize size,
    float32 scale,
    int32 user_height,
    int32 user_width,
    TessaryImageFormat format,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *remote_path,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_getPreviewFilename2(
    TessarySessionHandle *session,
    const char *job_id,
    int32 page_number,
    TessaryImageSize size,
    float32 scale,
    int32 user_height,
    int32 user_width,
    TessaryImageFormat format,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *remote_path,
    ZORP_OUT int32 *rotation,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_getPreviewFilename3(
    TessarySessionHandle *session,
    const char *job_id,
    int32 page_number,
    TessaryImageSize size,
    float32 scale,
    int32 user_height,
    int32 user_width,
    TessaryImageFormat format,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *remote_path,
    ZORP_OUT int32 *rotation,
    ZORP_OUT uint32 *checksum,
    ZORP_TICKET);

/* --- Sets of page images: one for each page, as the job would print with temp_settings. Generate a set, hand its tag to
 * JOBM_retrievePagePreviews, and fetch the files. The job's own settings stay as they are: an invisible duplicate is ripped,
 * and deleted again. It stays behind only after a lost connection or a timeout, or when the server refuses to delete it.
 *
 * The set is kept in the job's attribute "pagePreviews", and its images with the job; nothing removes either. A set of the
 * same size and format is given again, without a RIP, as long as the job with temp_settings agrees with it in the keys of the
 * server's scope "rerip". Other keys don't count, nor does a change to the job's pages. When those keys can't be read, a new set
 * is made.
 *
 * A tag comes from the server's clock. Generations that overlap within one process get different ones. */

/* The images are at most image_size pixels high and wide. temp_settings and preview_tag may be NULL. A failure leaves the tag
 * NULL, unless that is a cancel in the call's very last moment. A lack of memory for the set gives -11.
 *
 * The RIP has no time limit. Its end comes as an event, so an event callback must not wait for this operation. Afterwards each
 * page adds 1 to the ticket's count, and the percentage rises to 99. A cancel takes effect at the next page; during the RIP
 * the server is asked to stop, and given up to 10 seconds for it. The deletion of the duplicate waits up to 10 seconds for a
 * lost connection, also after a cancel: when the server has gone, this call takes that much longer to end than others.
 *
 * A page whose image the server refuses to give, or to keep, has no path in the set; the refusal of the last page's image fails
 * the operation. So does a request for the set that goes unanswered, with -10 where the answer lacks what was asked for. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_generatePagePreviews(
    TessarySessionHandle *session,
    const char *JobID,
    int32 image_size,
    TessaryImageFormat image_format,
    TessaryAttributes *temp_settings,
    ZORP_NEW char **preview_tag,
    ZORP_TICKET);

/* The same, ripped at a resolution that is just fine enough for image_size. To learn whether the server takes any
 * resolution, it sets the default "RIPPreviewMode" of device 0 to "NO", and leaves it so. That key and "OvResolution"
 * are recorded among the set's settings: where they belong to the scope "rerip", each call may make a new set. */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_generatePagePreviews_auto(
    TessarySessionHandle *session,
    const char *JobID,
    int32 image_size,
    TessaryImageFormat image_format,
    TessaryAttributes *temp_settings,
    ZORP_NEW char **preview_tag,
    ZORP_TICKET);

/* large_image chooses:
 *   0         JOBM_generatePagePreviews, which asks for the pages in TESSARY_IMAGE_SIZE_USER_SIZE_MAX2
 *   above 0   the same in TESSARY_IMAGE_SIZE_USER_SIZE_MAX
 *   below 0   JOBM_generatePagePreviews_auto, which takes ..._MAX where the shorter edge of the ripped pages is more than
 *             eight times image_size, and ..._MAX2 otherwise */
ZORP_CLIENT ZORP_ONCE TessaryResult JOBM_generatePagePreviews2(
    TessarySessionHandle *session,
    const char *JobID,
    int32 image_size,
    TessaryImageFormat image_format,
    int32 large_image,
    TessaryAttributes *temp_settings,
    ZORP_NEW char **preview_tag,
    ZORP_TICKET);

/* The paths of a set's images in page order, NULL for a page that has none. image_rotation is that of the last page, and keeps
 * its value where the set records none; only this output may be left out. TESSARY_RESULT_ITEM_NOT_FOUND: the job has no such
 * set, or one without pages. */
ZORP_CLIENT TessaryResult JOBM_retrievePagePreviews(
    TessarySessionHandle *session,
    const char *JobID,
    const char *preview_tag,
    ZORP_NEW_ARRAY(char *, page_images, num_pages),
    ZORP_OUT int32 *num_pages,
    ZORP_OUT int32 *image_rotation,
    ZORP_TICKET);

/* --- Thumbnail events. */

/* Thumbnails of all jobs' pages as the server makes them. The ticket doesn't tell when the subscription is live, and the
 * server is asked for thumbnails before it is, so the first may be missed. One may still come between the cancel and the
 * ticket's end. A server that refuses to send them ends the subscription with that result. They are asked for on the
 * session, so subscribe anew when the server has lost that. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getPreviewEvents(
    TessarySessionHandle *session,
    ZORP_REQUIRED void (*callback)(TessaryPreviewEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* Keeps an event with its image beyond its callback. The copy shares the event's server handle, which must outlive its use. */
ZORP_COPY ZORP_KEEPS_PLACE void JOBM_duplicateTessaryPreviewEvent(
    ZORP_INOUT TessaryPreviewEvent **dest,
    TessaryPreviewEvent *src);
ZORP_RELEASE void JOBM_freeTessaryPreviewEvent(TessaryPreviewEvent *old_evt);

/* --- Invisible duplicates: what a set of page images is made with, should you want to make images your own way. Duplicate the
 * job, set attributes on the duplicate, subscribe to the ends of RIPs, RIP it, save what you want to keep, and delete it. */

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_duplicateInvisible(
    TessarySessionHandle *session,
    const char *original_job_id,
    ZORP_OUT ZORP_SIZE(64) ZORP_WHOLE char *invisible_job_id,
    ZORP_TICKET);

/* The end of every such duplicate's RIP, also of other clients'. The ticket doesn't tell when the subscription is live, and an
 * event may still come between the cancel and the ticket's end. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult JOBM_getInvisibleRipEvents(
    TessarySessionHandle *session,
    ZORP_REQUIRED void (*callback)(TessaryInvisibleRipEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* The server's flag for whether a RIP duplicates its job. A server without the call counts as saying yes; when no answer
 * comes, the flag stays as it was. */
ZORP_CLIENT TessaryResult JOBM_checkRipDuplication(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT boolean *dup_flag,
    ZORP_TICKET);

/* Keeps a temporary file of the server with the job, such as an image of its invisible duplicate, and gives its new path. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_saveTempfile(
    TessarySessionHandle *session,
    const char *JobID,
    const char *filepath,
    ZORP_NEW char **savepath,
    ZORP_TICKET);

/* For tests: the server acts as if the job's RIP had met the error that key names. */
ZORP_REMOTE TessaryResult JOBM_simulateRipError(
    TessarySessionHandle *session,
    const char *job_id,
    const char *key,
    ZORP_TICKET);

/* --- Source files: the data that a job was made from. The first has the subfile_index 0. */

/* Where one of them lies on the server, and its directory. */
ZORP_REMOTE TessaryResult JOBM_getSourceFilename(
    TessarySessionHandle *session,
    const char *job_id,
    int32 subfile_index,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *remote_path,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_getSourceDirectoryPath(
    TessarySessionHandle *session,
    const char *job_id,
    int32 subfile_index,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *remote_path,
    ZORP_TICKET);

/* The server replaces one of the job's source files in place. The path is the server's to read: no file is sent. */
ZORP_REMOTE TessaryResult JOBM_replaceSource(
    TessarySessionHandle *session,
    const char *job_id,
    int32 subfile_index,
    const char *path,
    ZORP_TICKET);

/* Makes a new job like this one, with the local file at path as its source, and leaves the job itself as it is. A file that
 * can't be read gives TESSARY_RESULT_ITEM_NOT_FOUND. new_job_id may be NULL. The percentage runs to 99, and then again from 0
 * to 49; from then on the call isn't repeated after a lost connection, and -9 may come with the job made. The file is read
 * once, just before that, so it may be a pipe.
 *
 * The job's files pass through the directory "impose.<job_id>" in the current one. Calls of this process for the same ID, on
 * whichever server, take turns there: TESSARY_RESULT_BUSY when the handle's timeout (without one 128 seconds) has passed before one
 * could begin. Those of several processes must not overlap.
 * Files that lie there already are removed; a link, or another user's directory, gives
 * TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH. On a share where all belongs to another user, so does any directory of that name that
 * is there before the call. A file of the job that comes shorter than it was told gives -10, and no new job. */
ZORP_CLIENT TessaryResult JOBM_duplicateAndReplaceSource(
    TessarySessionHandle *session,
    const char *job_id,
    const char *path,
    ZORP_NEW char **new_job_id,
    ZORP_TICKET);

/* The same with that directory in tmp_path, unless this is NULL or empty. */
ZORP_CLIENT TessaryResult JOBM_duplicateAndReplaceSource2(
    TessarySessionHandle *session,
    const char *job_id,
    const char *path,
    const char *tmp_path,
    ZORP_NEW char **new_job_id,
    ZORP_TICKET);

/* --- Editing pages. How pages are counted, and whether a range includes both its ends, is up to the server. */

/* After -9 from this or the next call, JOBM_getNumPages tells whether the edit was made. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_deletePageRange(
    TessarySessionHandle *session,
    const char *job_id,
    int32 first_page_number,
    int32 last_page_number,
    ZORP_TICKET);

/* Inserts pages of the source job into the destination job, at entry_page_number. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_insertPageRange(
    TessarySessionHandle *session,
    const char *source_job_id,
    int32 first_page_number,
    int32 last_page_number,
    const char *destination_job_id,
    int32 entry_page_number,
    ZORP_TICKET);

/* Has the server discard pages. It names no job, and the server decides what the number and the tags mean. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_discardPages(
    TessarySessionHandle *session,
    int32 desired_num_pages_remaining,
    ZORP_OUT int32 *last_page,
    ZORP_OUT ZORP_SIZE(256) char *last_pagetag,
    const char *resume_pagetag,
    ZORP_TICKET);

/* --- Preflight: the server's check of a job before it is printed. */

/* The server's path of the file with the result, which it is to make first if generate is set. */
ZORP_CLIENT TessaryResult JOBM_getPreflightResultFile(
    TessarySessionHandle *session,
    boolean generate,
    const char *job_id,
    ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *result_file,
    ZORP_TICKET);

/* Cancels or deletes the job's preflight. Despite its name and its mark this is an operation for applications like any other. */
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_performPreflightAction(
    TessarySessionHandle *session,
    const char *job_id,
    TessaryPreflightAction action,
    ZORP_TICKET);

/* --- Making archives. One lies on the server, in its directory archive_path, or with archive_to_client on this machine: in a
 * new directory "Ovu..." inside the local archive_path, which must exist. The job remembers that path as you give it, so give
 * an absolute one. The usual course for such a client archive:
 *
 *     JOBM_archiveJob                gives the new directory's name
 *     JOBM_getLocalArchiveList       later, to see what there is
 *     JOBM_unarchiveFromPath         with one of its paths; JOBM_unarchiveJob for a job that the server still lists
 *     JOBM_deleteClientArchivePath
 *
 * In this and the next three sections, unless said otherwise: a NULL or empty path, or NULL for an output, gives -1. A form
 * that ends in _s takes a single job and knows nothing of containers. A form with a 2 only adds utf8_path, which changes
 * nothing: paths go to the file system as they are. Once a call may have made a job or a full archive it isn't repeated after
 * a lost connection, and both -9 and -103 may come with finished work. */

/* Makes a full archive: the server may drop the job's data afterwards. So from then on no failure removes the directory, which
 * may be the only copy, and archive_name has its name. By then a client archive is on the disk and not in memory only, which
 * takes a while on a slow one. After an earlier failure the directory is gone, and the name is NULL or the server's.
 *
 * A server without the feature "FEAT_VKT_ARCHIVE_BUG_FIXED" also keeps a full client archive in its "/archive", without the
 * raster; see INIT_forceUnsafeArchiveBehaviour. A job that belongs to a container stays there: a duplicate is made and archived
 * in its place.
 *
 * Nothing is given up for a copy that may not be whole: a file that ends before its length, or a list of files that the server
 * hasn't sent, gives -10. A container whose children can't be read fails with that read's result; only a job of which the server
 * also refuses to tell "containerJob" counts as a single one then, here as in a restore or a move.
 *
 * A container is archived first and its children after it, each once, on the client into its directory. That runs to its end
 * also after a cancel, unless the connection stays down, and the ticket counts the jobs. When a child fails, what was archived
 * stays, but can only be restored one by one.
 *
 * What was archived in full may have no data on the server any more; some servers keep a copy. So restore it before you archive
 * it again, and keep the directory of an attempt that failed: it may hold the only copy. */
ZORP_CLIENT TessaryResult JOBM_archiveJob(
    TessarySessionHandle *session,
    const char *job_id,
    boolean save_thumbnail,
    boolean save_raster,
    boolean archive_to_client,
    const char *archive_path,
    ZORP_NEW char **archive_name,
    ZORP_TICKET);

/* Without full_archive the job stays as it is, and the archive is a copy of it. */
ZORP_CLIENT TessaryResult JOBM_archiveJobEx(
    TessarySessionHandle *session,
    const char *job_id,
    boolean save_thumbnail,
    boolean save_raster,
    boolean archive_to_client,
    const char *archive_path,
    ZORP_NEW char **archive_name,
    boolean full_archive,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_archiveJob2(
    TessarySessionHandle *session,
    const char *job_id,
    boolean save_thumbnail,
    boolean save_raster,
    boolean archive_to_client,
    const char *archive_path,
    ZORP_NEW char **archive_name,
    boolean full_archive,
    boolean utf8_path,
    ZORP_TICKET);

/* No children of a container, and no duplicate for a child. Here utf8_path has one effect: the title in a client archive is
 * converted to UTF-8 also for a server that says it has it so. */
ZORP_CLIENT TessaryResult JOBM_archiveJob2_s(
    TessarySessionHandle *session,
    const char *job_id,
    boolean save_thumbnail,
    boolean save_raster,
    boolean archive_to_client,
    const char *archive_path,
    ZORP_NEW char **archive_name,
    boolean full_archive,
    boolean utf8_path,
    ZORP_TICKET);

/* --- Restoring archives. Each restore makes a new job with a new ID, and the archive stays. A job that belonged to a
 * container comes back on its own. When the answer to the write that sets it free or gives it its title is lost, that is the
 * result, and the ID is handed out all the same.
 *
 * A container's children are restored first, then the container, and then they are tied together again. That runs to its end
 * also after a cancel, unless the connection stays down, and the ticket counts the jobs. Nothing is undone after a failure:
 * children without a container stay as jobs of their own, and a container that couldn't be tied to them is handed out with that
 * failure. One whose children can't be read fails with that read's result.
 *
 * Of a local archive only regular files are sent. A link, a pipe or the like among them, or a link in the place of a child's
 * directory, gives TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH. Other directories in it, and links to them, are passed over. The
 * path that you give may be a link. The files pass through a temporary directory on the server. It stays there when the server's
 * answer doesn't come, since the server may still be reading them, and may stay after a lost connection. */

/* From the archive that the job's attributes "is archived on client?" and "archive path" name. A local path that is no
 * archive's gives TESSARY_RESULT_ITEM_NOT_FOUND. From a local archive the new job gets the title that the job has now,
 * and keeps the archived one if the server refuses to tell that. */
ZORP_CLIENT TessaryResult JOBM_unarchiveJob(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_NEW char **new_job_id,
    ZORP_TICKET);

/* The same for this job alone: a child may still name its old container. */
ZORP_CLIENT TessaryResult JOBM_unarchiveJob_s(
    TessarySessionHandle *session,
    const char *job_id,
    ZORP_NEW char **new_job_id,
    ZORP_TICKET);

/* From an archive's directory, which is a local one with unarchive_from_client. One on the server always gives one job. A
 * local one without readable attributes gives TESSARY_RESULT_ITEM_NOT_FOUND. A container's directory without its list of
 * children gives TESSARY_RESULT_FILE_NOT_FOUND, and one whose list has another length TESSARY_RESULT_GENERAL_FAILURE; nothing
 * is restored then. */
ZORP_CLIENT TessaryResult JOBM_unarchiveFromPath(
    TessarySessionHandle *session,
    boolean unarchive_from_client,
    const char *path,
    ZORP_NEW char **job_id,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_unarchiveFromPath2(
    TessarySessionHandle *session,
    boolean unarchive_from_client,
    const char *path,
    ZORP_NEW char **job_id,
    boolean utf8_path,
    ZORP_TICKET);

/* One job from the files that lie directly in the directory, whatever they hold. job_id may be NULL. A directory that can't be
 * opened gives TESSARY_RESULT_ITEM_NOT_FOUND, and one that can't be listed whole TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH. */
ZORP_CLIENT TessaryResult JOBM_unarchiveFromPath_s(
    TessarySessionHandle *session,
    boolean unarchive_from_client,
    const char *path,
    ZORP_NEW char **job_id,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_unarchiveFromPath2_s(
    TessarySessionHandle *session,
    boolean unarchive_from_client,
    const char *path,
    ZORP_NEW char **job_id,
    boolean utf8_path,
    ZORP_TICKET);

/* JOBM_unarchiveFromPath from a local directory, and then the action on the new job or container. job_id may be NULL. It is
 * set when only the action fails, and when the job is back but the answer to one of the restore's last writes is lost; no action
 * follows then. After any other failure it is NULL. */
ZORP_CLIENT TessaryResult JOBM_unarchiveFromClientWithAction(
    TessarySessionHandle *session,
    const char *path,
    TessaryJobAction action,
    ZORP_NEW char **job_id,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_unarchiveFromClientWithAction2(
    TessarySessionHandle *session,
    const char *path,
    boolean utf8_path,
    TessaryJobAction action,
    ZORP_NEW char **job_id,
    ZORP_TICKET);

/* --- Listing archives. */

/* The archives that lie directly in a local directory, in no order: each one's title, the time of its directory in seconds
 * since 1970, and its path with a final "/". No server is asked, so pass NULL for the handle: one whose connection is down
 * gives -9. Without archives the arrays are NULL; a path that can't be opened gives TESSARY_RESULT_FILE_NOT_FOUND. */
ZORP_CLIENT TessaryResult JOBM_getLocalArchiveList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *path,
    ZORP_NEW_ARRAY(char *, titles, num_archives),
    ZORP_NEW_ARRAY(uint64, filetimes, num_archives),
    ZORP_NEW_ARRAY(char *, paths, num_archives),
    ZORP_OUT int32 *num_archives,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_getLocalArchiveList2(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *path,
    boolean utf8_path,
    ZORP_NEW_ARRAY(char *, titles, num_archives),
    ZORP_NEW_ARRAY(uint64, filetimes, num_archives),
    ZORP_NEW_ARRAY(char *, paths, num_archives),
    ZORP_OUT int32 *num_archives,
    ZORP_TICKET);

/* The same with each archive's attributes. Here a directory without archives gives TESSARY_RESULT_ITEM_NOT_FOUND. So does one
 * with an archive whose attributes can't be read, and then all arrays are filled, with NULL for that list. */
ZORP_CLIENT TessaryResult JOBM_getLocalArchiveListWithAttrs(
    const char *path,
    ZORP_NEW_ARRAY(char *, titles, num_archives),
    ZORP_NEW_ARRAY(uint64, filetimes, num_archives),
    ZORP_NEW_ARRAY(char *, paths, num_archives),
    ZORP_NEW_ARRAY(TessaryAttributes *, attrs, num_archives),
    ZORP_OUT int32 *num_archives,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_getLocalArchiveListWithAttrs2(
    const char *path,
    boolean utf8_path,
    ZORP_NEW_ARRAY(char *, titles, num_archives),
    ZORP_NEW_ARRAY(uint64, filetimes, num_archives),
    ZORP_NEW_ARRAY(char *, paths, num_archives),
    ZORP_NEW_ARRAY(TessaryAttributes *, attrs, num_archives),
    ZORP_OUT int32 *num_archives,
    ZORP_TICKET);

/* The attributes that the job in a local archive had, on every level in the reverse of their stored order. A damaged file
 * gives what could be read of it, and TESSARY_RESULT_ITEM_NOT_FOUND if that is nothing. So does a NULL client_path. */
ZORP_LOCAL TessaryResult JOBM_getLocalArchiveAttributes(
    const char *client_path,
    ZORP_NEW TessaryAttributes **archived_attrs);

ZORP_LOCAL TessaryResult JOBM_getLocalArchiveAttributes2(
    const char *client_path,
    boolean utf8_path,
    ZORP_NEW TessaryAttributes **archived_attrs);

/* As JOBM_getLocalArchiveList, for a directory on the server, which judges the path. What the times mean is up to the server,
 * and a text may be NULL. */
ZORP_REMOTE TessaryResult JOBM_getRemoteArchiveList(
    TessarySessionHandle *session,
    const char *path,
    ZORP_NEW_ARRAY(char *, titles, num_archives),
    ZORP_NEW_ARRAY(uint64, filetimes, num_archives),
    ZORP_NEW_ARRAY(char *, paths, num_archives),
    ZORP_OUT int32 *num_archives,
    ZORP_TICKET);

/* --- Deleting archives. The job on the server stays, and still names its archive. */

/* Removes the local directory that the job's "archive path" names, with the children's in it. One that isn't there is no
 * failure; -3: something is left. TESSARY_RESULT_ACTION_NOT_SUPPORTED: the job isn't archived on the client, or the path is no
 * archive's. */
ZORP_CLIENT TessaryResult JOBM_deleteLocalArchiveDir(TessarySessionHandle *session, const char *job_id, ZORP_TICKET);

/* Removes path/archive with all in it, and doesn't ask whether that is an archive. Beware: a NULL or empty archive removes the
 * whole directory path. With an empty path, archive is the path. Links are removed, never followed. One that isn't there is no
 * failure; -3: something is left. */
ZORP_CLIENT TessaryResult JOBM_deleteClientArchivePath(const char *path, const char *archive, ZORP_TICKET);

/* Removes the job's archive wherever it lies, and hands out its "archive path" whatever the result. ft_session comes from
 * FT_openSession. TESSARY_RESULT_ACTION_NOT_SUPPORTED: the job has no archive. On the server, "/archive" itself is left with
 * result 0, and any failure is TESSARY_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH. On the client only the directory's own files go:
 * a container's children stay, which like any failure gives TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH and a syscode of -1. */
ZORP_CLIENT TessaryResult JOBM_deleteArchivePath(
    TessarySessionHandle *jobm_session,
    ZORP_CARRIER TessarySessionHandle *ft_session,
    const char *job_id,
    ZORP_NEW char **archive_path,
    ZORP_OUT int32 *syscode,
    ZORP_TICKET);

/* --- Moving jobs to another server. */

/* Tells the server that you have finished exporting the job; what follows is up to the server. No other operation sends or
 * needs it. */
ZORP_REMOTE TessaryResult JOBM_exportFinished(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *job_id,
    ZORP_TICKET);

/* Copies jobs to the server at destination, a host name or an IPv4 address, and logs in there as remoteuser. It must take a
 * "plq4" connection (init.h) on the usual port; one that doesn't gives -9. Beware: with NULL for new_job_ids the jobs are
 * MOVED, each deleted here once it has arrived there. A deletion that fails isn't reported, and leaves the job on both servers.
 *
 * The call makes connections of its own to the destination. They use neither TLS nor INIT_encrypt, whatever the session's
 * does: the jobs travel plain, and nothing proves who the destination is.
 *
 * The session's server is asked to send them. "localhost" means the caller's machine all the same: the server is told the
 * address that the destination has in its settings. If that is wrong, the call ends with -9. But if it is no valid address or
 * means the session's server itself, or if that server can't send the jobs for some other reason, they pass through the
 * directory "JOBM_relocateJobs" in the current one. A job that couldn't be archived there has TESSARY_RESULT_JOB_NOT_FOUND in
 * results, whatever the cause, and stays here. Such causes are a file that comes shorter than it was told (-10), and a link or
 * another user's directory of that name (-25). On a share where all belongs to another user, that is also a directory that
 * another process has made or left there. Once the destination is lost (-9), or has kept silent for two jobs in a row (-102), the
 * jobs that are left end so at once.
 * A server that failed halfway may leave a job at the destination twice. One whose answer is lost (-9, -102), makes no sense or
 * lacks the results that you have asked for (-10), may have sent them, so the library doesn't step in then. The call is never
 * repeated: look at both servers.
 *
 * A container takes its children along, of which only listed ones are deleted here. If they can't be read, nothing is sent. If
 * one doesn't arrive, the copies of all are deleted again, as far as the destination still answers. A listed container that
 * stays here keeps all its children. Hidden copies may stay behind: of children whose container didn't arrive, of those that
 * it names twice, and of those that are listed too. So to move a container, list it alone, and afterwards delete its children
 * here. A move doesn't tell the new IDs; where you need them, copy and then delete.
 *
 * Result 0 doesn't say that every job has arrived, so look at results. The call's own result is the server's when that sends
 * the whole list, and else that of the last job. Where that is 0, a caller who wants neither output gets the first failure of
 * any job, as far as the server tells of it. Both arrays have *num_jobs entries, with a NULL ID for a job that hasn't arrived.
 * With containers or children in the list they come only with result 0, but for one case: the copy of a child that goes without
 * its container is set free of that, and when nothing is known of this write (-9, -102, -10, -12, -3), that is the result of the
 * job and of the call. The arrays come all the same, with its ID, and the child isn't deleted here. */
ZORP_CLIENT TessaryResult JOBM_relocateJobs(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, joblist, num_jobs),
    ZORP_NEW_ARRAY(char *, new_job_ids, num_jobs),
    ZORP_NEW_ARRAY(TessaryResult, results, num_jobs),
    ZORP_INOUT int32 *num_jobs,
    const char *destination,
    ZORP_CREDENTIAL const char *remoteuser,
    ZORP_MASKED ZORP_CREDENTIAL const char *remotepassword,
    ZORP_TICKET);

/* The server does all of it, to any port: the library adds no children, and has no way of its own. So "localhost" means the
 * server's own machine. Here too, NULL for new_job_ids lets the server move the jobs instead of copying them. */
ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_relocateJobs2(
    TessarySessionHandle *session,
    ZORP_ARRAY(char *, joblist, num_jobs),
    ZORP_NEW_ARRAY(char *, new_job_ids, num_jobs),
    ZORP_NEW_ARRAY(TessaryResult, results, num_jobs),
    ZORP_INOUT int32 *num_jobs,
    const char *destination,
    ZORP_CREDENTIAL const char *remoteuser,
    ZORP_MASKED ZORP_CREDENTIAL const char *remotepassword,
    int32 dest_port,
    ZORP_TICKET);

/* --- Resources: files that belong to a job, each with a type and a name of your choice. The server keeps a directory for the
 * job, one in that for each type, and a file in that for each resource. So a type or a name that is empty, "." or "..", or
 * holds a "/", gives -1, as does a NULL argument; nothing is sent then, and no output is written.
 *
 * Each of the six operations opens a file transfer session of its own with the connection's login, and begins anew after a
 * reconnection, unless it has read or written a pipe (see ft.h). A server that names no directory for the job, or doesn't tell
 * an upload whether one exists, gives -10. They report no progress, and while the connection stands a cancel doesn't stop them. */

/* The two lists are in the server's order, with "." and ".." if it lists them. An empty one is NULL and 0, and so is that of a
 * directory which the server refuses to list, since that is how it tells of a missing one. A listing that didn't come through
 * is a failure: -3, -9, -10, -12, -99, -100 or -102. */
ZORP_CLIENT TessaryResult JOBM_listJobResourceTypes(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_NEW_ARRAY(char *, resource_types, n_types),
    ZORP_OUT int32 *n_types,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult JOBM_listJobResourceNames(
    TessarySessionHandle *session,
    const char *JobID,
    const char *resource_type,
    ZORP_NEW_ARRAY(char *, resource_names, n_names),
    ZORP_OUT int32 *n_names,
    ZORP_TICKET);

/* As FT_getFile: for a resource that isn't there, the local file stays untouched. */
ZORP_CLIENT TessaryResult JOBM_getJobResourceFile(
    TessarySessionHandle *session,
    const char *JobID,
    const char *resource_type,
    const char *resource_name,
    const char *local_path,
    ZORP_TICKET);

/* Makes the directories that are missing, and goes on as FT_putFile. A resource of the same type and name is deleted before
 * the new one is sent, so a failure on the way loses it. A local file that can't be opened is TESSARY_RESULT_FILE_NOT_FOUND
 * and leaves it alone. After any failure the directories stay, so the type is listed. */
ZORP_CLIENT TessaryResult JOBM_putJobResourceFile(
    TessarySessionHandle *session,
    const char *JobID,
    const char *resource_type,
    const char *resource_name,
    const char *local_path,
    ZORP_TICKET);

/* Deletes the resource called resource_name, or with match_substring all whose names contain it; case counts. This name is
 * only compared, so it may be any text. Beware: NULL or an empty one deletes every resource of the type. The type itself
 * stays, and so do directories within it.
 *
 * It is no failure when nothing matches, or a file is gone already; a listing that didn't come through is one. After a
 * deletion that fails the others are still tried, and the first failure is the result. Only -9 and -102 end it at once, and
 * are the result then. A listed name that would lead out of the type's directory isn't deleted, and counts as -10. */
ZORP_CLIENT TessaryResult JOBM_removeJobResources(
    TessarySessionHandle *session,
    const char *JobID,
    const char *resource_type,
    const char *resource_name,
    boolean match_substring,
    ZORP_TICKET);

/* With everything in its directory. A type that the job doesn't have is no failure. */
ZORP_CLIENT TessaryResult JOBM_removeJobResourceType(
    TessarySessionHandle *session,
    const char *JobID,
    const char *resource_type,
    ZORP_TICKET);

/* --- Analysis of a job by the server. What it examines, and what the level of a revert means, is up to the server. */

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_startAnalysis(TessarySessionHandle *session, const char *JobID, ZORP_TICKET);
ZORP_REMOTE TessaryResult JOBM_cancelAnalysis(TessarySessionHandle *session, const char *JobID, ZORP_TICKET);

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_revertAnalysis(
    TessarySessionHandle *session,
    const char *JobID,
    int32 level,
    ZORP_TICKET);

/* The text of the error, in a locale such as "en_US". */
ZORP_REMOTE TessaryResult JOBM_getAnalysisError(
    TessarySessionHandle *session,
    const char *JobID,
    const char *locale,
    ZORP_NEW char **errorMessage,
    ZORP_TICKET);

/* --- External modules, which process jobs on the server. Which there are, and what their setup means, is up to the server. */

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_startExternalModules(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_ARRAY(char *, selected_modules, n_selected),
    int32 n_selected,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_cancelExternalModules(TessarySessionHandle *session, const char *JobID, ZORP_TICKET);

ZORP_REMOTE ZORP_ONCE TessaryResult JOBM_revertExternalModuleActions(
    TessarySessionHandle *session,
    const char *JobID,
    ZORP_ARRAY(char *, selected_modules, n_selected),
    int32 n_selected,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult JOBM_externalModuleSetup(TessarySessionHandle *session, const char *setup_data, ZORP_TICKET);

/* Takes bytes in place of a text, and brings the modules' answer. */
ZORP_REMOTE TessaryResult JOBM_externalModuleSetup2(
    TessarySessionHandle *session,
    ZORP_ARRAY(const uint8, input_data, input_size),
    int32 input_size,
    ZORP_NEW_ARRAY(uint8, output_data, output_size),
    ZORP_OUT int32 *output_size,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(3, 85) void JOBM_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void JOBM_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

/* The server's version of this interface, as a text. */
ZORP_REMOTE TessaryResult JOBM_getVKTVersion(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT ZORP_SIZE(64) char *version,
    ZORP_TICKET);

ZORP_END

#endif
