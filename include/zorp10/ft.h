/* Files on the print server: sessions on its file system, transfers, listings and drive events. Paths on the server are
 * passed on as they are. */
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

/* A directory's listing. Entry i of each array belongs to the same file. A listing with entries has all four. */
struct TessaryDirList {
    ZORP_REQUIRED ZORP_ARRAY(char *, elements, num_elements);  /* names, without the directory's path */
    ZORP_REQUIRED ZORP_ARRAY(int32, attributes, num_elements); /* bits of TessaryFileAttributeMask */
    ZORP_REQUIRED ZORP_ARRAY(int64, mtime, num_elements);
    ZORP_REQUIRED ZORP_ARRAY(int64, fsize, num_elements);
    int32 num_elements;
};

/* A drive of the server has changed. */
struct TessaryFTDriveEvent {
    char *drivename;
    int32 action;
};

/* Sessions. */
ZORP_CLIENT TessaryResult FT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Whole files. Their tickets show the progress, except for FT_streamFile. */

/* An upload first deletes the file that is already there; if the server refuses that, the refusal is the result and nothing
 * is written. An empty local file has nothing to write, so it leaves no file on the server at all. A cancelled upload leaves
 * the pieces sent so far. */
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

/* Faster than FT_putFile where the server takes one-way writes, but the server doesn't confirm what it got. It
 * ends with an empty write, of which a server may make an empty file. */
ZORP_CLIENT TessaryResult FT_pushFile(
    TessarySessionHandle *handle,
    const char *localFileName,
    const char *remoteFileName,
    ZORP_TICKET);

/* Whether the server could keep what was written. */
ZORP_REMOTE TessaryResult FT_checkError(TessarySessionHandle *handle, ZORP_TICKET);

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

/* The server sends the file without being asked for each piece. A session carries one such file at a time. After a failure
 * the server may still be sending: go on with another session. Unlike FT_getFile it shows no progress, notices a cancel
 * only when it has ended, and is one remote call, so the whole file must be sent within the handle's timeout. The local
 * file is emptied first, also when the remote one turns out to be missing. */
ZORP_CLIENT TessaryResult FT_streamFile(
    TessarySessionHandle *handle,
    const char *remoteFileName,
    const char *localFileName,
    ZORP_TICKET);

/* Blocks. A write creates the file if need be, overwrites in place and never shortens it. */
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

/* *length is the room in buf, then the number of bytes read; 0 at the file's end. */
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

/* One file. */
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
ZORP_REMOTE TessaryResult FT_lockFile(TessarySessionHandle *handle, const char *filename, ZORP_TICKET);
ZORP_REMOTE TessaryResult FT_unlockFile(TessarySessionHandle *handle, const char *filename, ZORP_TICKET);

ZORP_REMOTE TessaryResult FT_isFileLocked(
    TessarySessionHandle *handle,
    const char *filename,
    ZORP_OUT boolean *mySelf,
    ZORP_TICKET);

/* Directories. */

/* One level at a time. */
ZORP_REMOTE TessaryResult FT_mkdir(TessarySessionHandle *handle, const char *dirName, ZORP_TICKET);

/* With everything in it. */
ZORP_REMOTE TessaryResult FT_rmrfdir(TessarySessionHandle *handle, const char *dirName, ZORP_TICKET);

/* A file's name can be put right behind *dirName. */
ZORP_REMOTE TessaryResult FT_mktmpdir(TessarySessionHandle *handle, ZORP_NEW char **dirName, ZORP_TICKET);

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

/* Releases the listing with its names and arrays. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult FT_freeDirList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryDirList *dirlist,
    ZORP_TICKET);

/* Drive events, until the ticket is cancelled. A record is only lent to the callback; duplicate it to keep it. */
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

/* The interface's version, the library's and the server's. */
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
