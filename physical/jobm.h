// Remote calls of the JOBM family that only bodies written by hand make.
#pragma once

#include <zorp10/jobm.h>

// Declares calls that open a job session and then reorder, merge, preview, archive and move jobs
// through it. openSession fills the TessarySessionHandle that the other calls take, apart from
// checkRipDuplication, which works from a server handle. Archiving takes two steps, a prepare call
// and then finalizeArchive, and an unarchive call makes a job of the archive again. Array markers
// name the count parameter that belongs to them, so renaming a count means changing the markers as
// well.
ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_openSession(ZORP_INOUT TessaryServerHandle *server_handle,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *username,
                                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                           ZORP_OUT TessarySessionHandle *session, ZORP_TICKET);

// No parameter hands events back; the caller gets just the result of having asked for them.
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_getInitialJobEvents(TessarySessionHandle *session, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_registerMask(TessarySessionHandle *session, int32 con_handle,
                                                            TessaryAttributes *mask, ZORP_TICKET);

// One result stands for the whole list. Unlike relocateJobs there is no array of results per job,
// so a failure does not tell through the parameters which job caused it.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_performAction(TessarySessionHandle *session,
                                                                       ZORP_ARRAY(char *, joblist, num_jobs), int32 num_jobs,
                                                                       TessaryJobAction action, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_setJobPosition(TessarySessionHandle *session, const char *job_id,
                                                              JobQueue which_queue, const char *ref_job_id, int32 direction_flag,
                                                              ZORP_TICKET);

// n_jobs works both ways: it goes in as the length of child_job_ids and comes out as the length of
// child_job_tags. A caller that still needs the length of its own array afterwards must keep a
// copy.
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_createMergedDocumentFile(TessarySessionHandle *session, const char *hostname,
                                                                        ZORP_ARRAY(char *, child_job_ids, n_jobs),
                                                                        ZORP_NEW_ARRAY(char *, child_job_tags, n_jobs),
                                                                        ZORP_INOUT int32 *n_jobs, ZORP_NEW char **jobfile,
                                                                        ZORP_TICKET);

// Both id arrays share n_jobs, so they must be equally long: with n_jobs 3, indexes 0 to 2 must
// exist in both. The count goes by value here, since no array comes back.
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_updateMergedDocumentJob(TessarySessionHandle *session, const char *JobID,
                                                                       const char *hostname,
                                                                       ZORP_ARRAY(char *, original_child_ids, n_jobs),
                                                                       ZORP_ARRAY(char *, updated_child_ids, n_jobs),
                                                                       int32 n_jobs, ZORP_TICKET);

// The call sets the caller's char pointer for remote_path, but writes rotation into an int32 that
// the caller provides.
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_previewFirstPage2(TessarySessionHandle *session, const char *JobID,
                                                                 boolean prefer_cache, ZORP_NEW char **remote_path,
                                                                 ZORP_OUT int32 *rotation, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_sendThumbnailEvents(TessarySessionHandle *session, ZORP_TICKET);

// result_file is a buffer of the caller, not a string that the call makes. A char pointer carries
// no length, so the 512 in the declaration is what tells how much room there must be.
ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_getPreflightResultFile(TessarySessionHandle *session, boolean generate,
                                                                      const char *job_id,
                                                                      ZORP_OUT ZORP_SIZE(512) ZORP_WHOLE char *result_file,
                                                                      ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_checkRipDuplication(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                   ZORP_OUT boolean *dup_flag, ZORP_TICKET);

// Has the parameters of prepareArchive with full_archive added just before the ticket. The
// printserver's Archive answers both names with one handler, so a change to the shared parameters
// or their order has to be made in both declarations.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_prepareArchiveEx(
    TessarySessionHandle *session, const char *job_id, boolean save_thumbnail, boolean save_raster, boolean archive_to_client,
    ZORP_NEW_ARRAY(char *, server_names, num_files), ZORP_NEW_ARRAY(char *, client_names, num_files), ZORP_OUT int32 *num_files,
    ZORP_NEW char **job_title, ZORP_NEW char **user_name, ZORP_NEW char **job_notes1, ZORP_NEW char **job_notes2,
    ZORP_NEW char **job_notes3, const char *archive_path, ZORP_NEW char **archive_name, boolean full_archive, ZORP_TICKET);

// server_names and client_names run in parallel under num_files: entry i of one is the file on the
// server, entry i of the other its name at the client.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_prepareArchive(
    TessarySessionHandle *session, const char *job_id, boolean save_thumbnail, boolean save_raster, boolean archive_to_client,
    ZORP_NEW_ARRAY(char *, server_names, num_files), ZORP_NEW_ARRAY(char *, client_names, num_files), ZORP_OUT int32 *num_files,
    ZORP_NEW char **job_title, ZORP_NEW char **user_name, ZORP_NEW char **job_notes1, ZORP_NEW char **job_notes2,
    ZORP_NEW char **job_notes3, const char *archive_path, ZORP_NEW char **archive_name, ZORP_TICKET);

// Comes after a prepare call for the same job; the printserver refuses a job that was never
// prepared. It takes the job's own data away, so files for a client should have been fetched by
// then.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_finalizeArchive(TessarySessionHandle *session, const char *job_id,
                                                                         boolean archive_to_client, const char *archive_path,
                                                                         ZORP_TICKET);

// Gives the id of a newly added job, which differs in role from job_id, the archived job whose
// directory is looked up.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_unarchiveJob(TessarySessionHandle *session, const char *job_id,
                                                                      ZORP_NEW char **new_job_id, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_unarchiveFromPath(TessarySessionHandle *session,
                                                                           boolean unarchive_from_client, const char *path,
                                                                           ZORP_NEW char **job_id, ZORP_TICKET);

// num_jobs goes in as the length of joblist and comes out as the length of new_job_ids and
// results. Since there is a result for each job beside the one returned, a caller should look at
// both.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_JOBM_relocateJobs(
    TessarySessionHandle *session, ZORP_ARRAY(char *, joblist, num_jobs), ZORP_NEW_ARRAY(char *, new_job_ids, num_jobs),
    ZORP_NEW_ARRAY(TessaryResult, results, num_jobs), ZORP_INOUT int32 *num_jobs, const char *destination,
    ZORP_CREDENTIAL const char *remoteuser, ZORP_MASKED ZORP_CREDENTIAL const char *remotepassword, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_JOBM_getJobResourcePath(TessarySessionHandle *session, const char *JobID,
                                                                  ZORP_NEW char **resource_path, ZORP_TICKET);

ZORP_END
