/* Files on the print server's disks. The usual course:
 *
 *     FT_openSession        on a connected handle
 *     FT_mktmpdir           if you need a place of your own
 *     FT_putFile ...        any number of transfers, listings and changes
 *     FT_rmrfdir            nobody else removes that place
 *     FT_closeSession
 *
 * Paths on the server go to it as they are, unchecked, and the result for one that is missing or not allowed is the server's.
 * Lengths and offsets count bytes.
 *
 * Sections: Sessions; Whole files; Blocks of a file; Single files; Locks; Directories; Drive events; Versions. */
#ifndef ZORP10_FT_H
#define ZORP10_FT_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryDirList TessaryDirList;
typedef struct TessaryFTDriveEvent TessaryFTDriveEvent;

/* What an entry of a listing is, in any combination. */
typedef enum TessaryFileAttributeMask ZORP_INT32_ENUM {
    TESSARY_FILE_READABLE = 1 ZORP_MEANS("File is readable"),
    TESSARY_FILE_WRITABLE = 2,
    TESSARY_FILE_IS_DIR = 4 ZORP_MEANS("Is a directory"),
    TESSARY_FILE_IS_REMOVABLE = 8 ZORP_MEANS("Is Removable Media"),
    TESSARY_FILE_IS_CDROM = 16,
    TESSARY_FILE_IS_FLOPPY = 32,
    TESSARY_FILE_IS_JAZ = 64,
    TESSARY_FILE_IS_ZIP = 128,
    TESSARY_FILE_IS_HARDDISK = 256
} TessaryFileAttributeMask;
ZORP_LOOKUPS(TessaryFileAttributeMask);

/* A directory's listing. A name may be NULL. The order of the entries, whether "." and ".." are among them, and the units of
 * times and sizes are the server's. */
struct TessaryDirList {
    ZORP_REQUIRED ZORP_ARRAY(char *, elements, num_elements);  /* names, without the directory's path */
    ZORP_REQUIRED ZORP_ARRAY(int32, attributes, num_elements); /* bits of TessaryFileAttributeMask */
    ZORP_REQUIRED ZORP_ARRAY(int64, mtime, num_elements);      /* of the last change */
    ZORP_REQUIRED ZORP_ARRAY(int64, fsize, num_elements);
    int32 num_elements;
};

/* A drive of the server has changed. */
struct TessaryFTDriveEvent {
    char *drivename; /* may be NULL */
    int32 action;    /* the server's own code */
};

/* --- Sessions. They log in as the connection's user. */

ZORP_CLIENT TessaryResult FT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Whole files. They travel in pieces of 128 KiB, and after each the ticket shows the progress and a cancel is noticed. What
 * has arrived stays after a failure or a cancel. A server without the 64-bit calls ends a file beyond 2 GiB with
 * TESSARY_RESULT_OFFSET_OUT_OF_RANGE. The variants with utf8_path do just the same: no path is converted.
 *
 * The local file may be a pipe, or anything else that isn't a regular file. Once that has been read or written, the transfer
 * isn't begun again after a reconnection, and neither is any other operation that transfers it: the result is then
 * TESSARY_RESULT_CONNECTION_FAILED. While the connection stands, a cancel doesn't end the wait for a pipe's other end. A pipe
 * whose reader leaves is a file that can't be written, and raises no SIGPIPE. */

/* An upload first deletes the file that is already there. If that fails, it goes on only when the server says that there is no
 * such file, or is too old to be asked; otherwise that failure is the result and nothing is written. Without an answer to the
 * deletion (-9, -102) it never goes on, since the server may still delete what is there by then. An empty local file has
 * nothing to write, so it leaves no file on the server at all. A local file that can't be opened is
 * TESSARY_RESULT_FILE_NOT_FOUND and deletes nothing; one that can't be read is -3. */
ZORP_CLIENT TessaryResult FT_putFile(
    TessarySessionHandle *handle,
    const char *localFileName,
    const char *remoteFileName,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult FT_putFileEx(
    TessarySessionHandle *handle,
    const char *localFileName,
    boolean utf8_path,
    const char *remoteFileName,
    ZORP_TICKET);

/* Faster than FT_putFile where the server takes one-way writes, but 0 then only says that all was sent: you don't hear of a bad
 * path or a full disk. It ends with an empty write, of which a server may make an empty file. A session that the server has
 * lost before the first piece gives -12. */
ZORP_CLIENT TessaryResult FT_pushFile(
    TessarySessionHandle *handle,
    const char *localFileName,
    const char *remoteFileName,
    ZORP_TICKET);

/* Whether the server could keep what the session has written. FT_putFile asks by itself. */
ZORP_REMOTE TessaryResult FT_checkError(TessarySessionHandle *handle, ZORP_TICKET);

/* A download creates or empties the local file once the server has told the remote one's length, so a missing remote file leaves
 * it alone. Local failures are TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH for the open, TESSARY_RESULT_DISK_FULL, and else -3. */
ZORP_CLIENT TessaryResult FT_getFile(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    const char *localFileName,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult FT_getFileEx(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    const char *localFileName,
    boolean utf8_path,
    ZORP_TICKET);

/* A download in which the server sends the file without being asked for each piece. It shows no progress, notices a cancel only
 * when it has ended, and is one request, so the whole file must be sent within the handle's timeout. The local file is emptied
 * first, also when the remote one turns out to be missing. One that can't be opened is TESSARY_RESULT_BAD_PATH; one that can't
 * be written is TESSARY_RESULT_GENERAL_FAILURE, or -103 while the server is still sending.
 *
 * A session carries one such file at a time. After a failure the server may still be sending: go on with another session. */
ZORP_CLIENT TessaryResult FT_streamFile(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    const char *localFileName,
    ZORP_TICKET);

/* --- Blocks of a file. FT_write and FT_read work in pieces, with progress and a cancel as for whole files; a length below 1 is
 * -1, and a piece that would begin at 2 GiB or beyond is TESSARY_RESULT_OFFSET_OUT_OF_RANGE. The two with "64" reach any offset,
 * but make a single request, of less than 256 MiB, and older servers answer them with -100. */

/* A write creates the file if need be, overwrites in place and never shortens it. */
ZORP_CLIENT TessaryResult FT_write(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_ARRAY(const char, buf, length),
    int32 offset,
    int32 length,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult FT_write64(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_ARRAY(const char, buf, length),
    int64 offset,
    int32 length,
    ZORP_TICKET);

/* *length is the room in buf, then the number of bytes read: 0 at the file's end. FT_read goes on until buf is full or the file
 * ends, and its count holds after a failed piece too. FT_read64 gives what the server sends at once, which may be less. A
 * reply with neither bytes nor their number is -10, not the file's end; that goes for the downloads too. */
ZORP_CLIENT TessaryResult FT_read(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_OUT ZORP_ARRAY(char, buf, length),
    int32 offset,
    ZORP_INOUT int32 *length,
    ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult FT_read64(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(char, buf, length),
    int64 offset,
    ZORP_INOUT int32 *length,
    ZORP_TICKET);

/* These two do nothing: no block needs them. */
ZORP_CLIENT TessaryResult FT_open(TessarySessionHandle *handle, const char *remoteFileName, ZORP_TICKET);
ZORP_CLIENT TessaryResult FT_close(TessarySessionHandle *handle, const char *remoteFileName, ZORP_TICKET);

/* --- Single files. */

/* For a file of 2 GiB or more only the second can be right; older servers answer it with -100. */
ZORP_REMOTE TessaryResult FT_getFileLength(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_OUT int32 *length,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_getFileLength64(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_OUT int64 *length,
    ZORP_TICKET);

/* True for a directory too. */
ZORP_REMOTE TessaryResult FT_fileExists(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    ZORP_OUT boolean *fileExists,
    ZORP_TICKET);

/* Both paths are on the server, which decides whether a destination that exists is replaced. */
ZORP_REMOTE TessaryResult FT_copy(
    TessarySessionHandle *handle,
    const char *remoteFileNameSource,
    const char *remoteFileNameDestination,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_move(
    TessarySessionHandle *handle,
    const char *remoteFileNameSource,
    const char *remoteFileNameDestination,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_delete(TessarySessionHandle *handle, const char *remoteFileName, ZORP_TICKET);

/* --- Locks. What a lock keeps others from, and when it lapses, is up to the server: the library neither heeds nor clears one.
 * A file that is locked already may give TESSARY_RESULT_FILE_LOCKED. */

ZORP_REMOTE TessaryResult FT_lockFile(TessarySessionHandle *handle, const char *filename, ZORP_TICKET);
ZORP_REMOTE TessaryResult FT_unlockFile(TessarySessionHandle *handle, const char *filename, ZORP_TICKET);

/* Whether the file is locked shows only in the result, whose codes are the server's. *mySelf: the lock is your own. */
ZORP_REMOTE TessaryResult FT_isFileLocked(
    TessarySessionHandle *handle,
    const char *filename,
    ZORP_OUT boolean *mySelf,
    ZORP_TICKET);

/* --- Directories. */

/* Make one level at a time, and ask FT_fileExists first: a server may refuse a directory that is there. */
ZORP_REMOTE TessaryResult FT_mkdir(TessarySessionHandle *handle, const char *dirName, ZORP_TICKET);

/* Removes a directory with everything in it. */
ZORP_REMOTE TessaryResult FT_rmrfdir(TessarySessionHandle *handle, const char *dirName, ZORP_TICKET);

/* Makes a new directory. A file's name can be put right behind *dirName, without a separator. Remove the directory with
 * FT_rmrfdir, and release the text with tessary_free. */
ZORP_REMOTE TessaryResult FT_mktmpdir(TessarySessionHandle *handle, ZORP_NEW char **dirName, ZORP_TICKET);

/* All entries, or num_entries of them from offset on; FT_getDirListSize tells how many there are. Release a listing with
 * FT_freeDirList. */
ZORP_REMOTE TessaryResult FT_dirList(
    TessarySessionHandle *handle,
    const char *remoteDirName,
    ZORP_NEW TessaryDirList **dirlist,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_getPartialDirList(
    TessarySessionHandle *handle,
    const char *remoteDirName,
    int32 offset,
    int32 num_entries,
    ZORP_NEW TessaryDirList **dirlist,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_getDirListSize(
    TessarySessionHandle *handle,
    const char *remoteDirName,
    ZORP_OUT int32 *num_elements,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult FT_freeDirList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryDirList *dirlist,
    ZORP_TICKET);

/* --- Drive events. */

/* Every change of any of the server's drives; the session only names the connection. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult FT_getDriveEvents(
    TessarySessionHandle *handle,
    ZORP_REQUIRED void (MSWSTDCALL *callback)(TessaryFTDriveEvent *, void *),
    void * local_state,
    ZORP_REQUIRED ZORP_TICKET);

/* Keeps an event beyond its callback, until FT_freeDriveEvent. Set *dest to NULL first: it is NULL afterwards if no
 * copy was made. */
ZORP_COPY ZORP_KEEPS_PLACE void FT_duplicateDriveEvent(
    ZORP_INOUT TessaryFTDriveEvent **dest,
    TessaryFTDriveEvent *source);

ZORP_RELEASE void FT_freeDriveEvent(TessaryFTDriveEvent *evt);

/* --- Versions. */

ZORP_VERSION(1, 12) void FT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void FT_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
