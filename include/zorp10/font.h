/* The fonts of a server's print devices. The usual course:
 *
 *     FONT_openSession     on a connected handle
 *     FONT_getFontList     and FONT_freeFontList, to see what a device has
 *     FONT_download ...    to install a font; or delete one, or back them all up
 *     FONT_closeSession
 *
 * There are two ways to install and delete: FONT_download and FONT_delete ask the server, for one device; FONT_downloadEx
 * and FONT_deleteEx send print jobs.
 *
 * Sections: Sessions; Lists; Installing and deleting through the server; through print jobs; Backup and restore; Versions. */
#ifndef ZORP10_FONT_H
#define ZORP10_FONT_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryFontType TessaryFontType;

/* A font's format. Those above 0 are bits, and add up to a mask for the lists. */
typedef enum TessaryFontFormatType ZORP_INT32_ENUM {
    TESSARY_FONT_FORMAT_UNKNOWN = -1,
    TESSARY_FONT_FORMAT_ALL = 0,
    TESSARY_FONT_FORMAT_PS = 1,
    TESSARY_FONT_FORMAT_PCL_DISK = 2,
    TESSARY_FONT_FORMAT_PCL_SOFT = 4,
    TESSARY_FONT_FORMAT_PCL_INTERNAL = 8,
    TESSARY_FONT_FORMAT_TTF = 16,
    TESSARY_FONT_FORMAT_TAB = 32
} TessaryFontFormatType;
ZORP_LOOKUPS(TessaryFontFormatType);

/* The page description language that a font is for. These add up to a mask too. */
typedef enum TessaryServerPdlType ZORP_INT32_ENUM {
    TESSARY_SERVER_PDL_ALL = 0,
    TESSARY_SERVER_PDL_PSCRIPT = 1,
    TESSARY_SERVER_PDL_PCL5 = 2,
    TESSARY_SERVER_PDL_PCL_XL = 4
} TessaryServerPdlType;
ZORP_LOOKUPS(TessaryServerPdlType);

typedef enum TessaryFontAttrs ZORP_INT32_ENUM {
    TESSARY_FONTATTRS_ITALIC = 1,
    TESSARY_FONTATTRS_BOLD = 2
} TessaryFontAttrs;
ZORP_LOOKUPS(TessaryFontAttrs);

/* As the server lists it. Either text may be NULL. */
struct TessaryFontType {
    char *name;
    TessaryServerPdlType pdl_type;
    TessaryFontAttrs attributes;
    TessaryFontFormatType format;
    int32 stroke_weight;
    int32 locked;
    char *filename;
};

/* --- Sessions. */

/* Logs in as the connection's user. Only the result tells whether a session is open: a refusal fills the handle too. */
ZORP_CLIENT TessaryResult FONT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FONT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Lists. */

/* The fonts of one device. Each mask is a sum of its enumeration's values, or 0 for all. Release the list with
 * FONT_freeFontList. */
ZORP_REMOTE TessaryResult FONT_getFontList(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryFontFormatType font_format_mask,
    TessaryServerPdlType pdl_mask,
    ZORP_NEW_ARRAY(TessaryFontType *, fontlist, num_fonts),
    ZORP_OUT int32 *num_fonts,
    ZORP_TICKET);

/* The same with a CMAP text for each font, which may be NULL. num_fonts counts both lists; release the texts with
 * freeStringList. */
ZORP_REMOTE TessaryResult FONT_getFontListEx(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryFontFormatType font_format_mask,
    TessaryServerPdlType pdl_mask,
    ZORP_NEW_ARRAY(char *, CMAPlist, num_fonts),
    ZORP_NEW_ARRAY(TessaryFontType *, fontlist, num_fonts),
    ZORP_OUT int32 *num_fonts,
    ZORP_TICKET);

/* Releases the records and the array, the latter whatever the count. After -103 the list is gone all the same. */
ZORP_RELEASE TessaryResult FONT_freeFontList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_BOUND(num_fonts) ZORP_ORIGINAL TessaryFontType **fontlist,
    int32 num_fonts,
    ZORP_TICKET);

/* --- Installing and deleting through the server. */

/* Uploads a local file into a temporary directory, and has the server install it from there. It keeps the name that follows
 * the last slash or backslash. TESSARY_RESULT_FILE_NOT_FOUND: the file can't be opened. There is no progress, and a cancel
 * stops nothing but the wait for a lost connection: the font may be installed although the result is -103. When the server's
 * answer doesn't come, it may still be reading the file, and the directory stays there. */
ZORP_CLIENT TessaryResult FONT_download(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *filename,
    TessaryFontFormatType font_format,
    TessaryServerPdlType pdl,
    ZORP_TICKET);

/* The name is the font's, not its file's, and goes to the server unchecked. */
ZORP_REMOTE TessaryResult FONT_delete(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *font_name,
    TessaryFontFormatType font_format,
    TessaryServerPdlType pdl,
    ZORP_TICKET);

/* --- Installing and deleting through print jobs, which go to the logical printer "direct" with the user "font". */

/* Stores a local font file on the printer. How depends on the format:
 *
 *   TESSARY_FONT_FORMAT_PS
 *     binary Type 1 (PFB)   a job that writes the font's text form into the printer's file fonts/<name>
 *     Type 3 text           an upload to /not-scsi0/adobe/fonts/<name>; if that is there already, a job with the file as it is
 *     any other file, and one in whose first megabyte no name is found: a job with the file as it is
 *   the three PCL formats   a job with the file as it is
 *   all other formats       BEWARE: nothing is sent, and the result is 0. Install TrueType fonts with FONT_download.
 *
 * Results of its own:
 *
 *     -1   a PFB file is damaged, or the name in the file is refused as by FONT_deleteEx; here a PFB font's name may have
 *          780 bytes and a Type 3 font's 999
 *     -3   a PFB file can't be read to its end
 *     -5   (TESSARY_RESULT_FILE_NOT_FOUND) the file is missing, or an empty PostScript file
 *     -9   the connection was lost after a job or an upload had begun; a reconnection doesn't start the call anew
 *   -102   one step, however large the file, took longer than the handle's timeout
 *   -103   also when a file that goes as it is can't be read, as with DL_writeFile, whose wait for a pipe no cancel ends
 *
 * After a failure or a cancel a job that hasn't been submitted is dropped, unless the connection is down or the server has
 * refused its close, and a part of one is never printed. But a submission whose answer is lost (-9, -102), or that a cancel
 * meets, may have stored the whole font.
 *
 * A partial upload is deleted, also after a restart of the server. That waits for an automatic connection for the handle's
 * timeout (128 seconds without one), but only a few seconds after a cancel. If the connection doesn't come back, half a Type 3
 * font may stay, and passes for installed until you remove it with FT_delete.
 *
 * Progress runs up to 99 for a PFB file, stops at 2 for other PostScript files, and there is none for PCL. */
ZORP_CLIENT ZORP_ONCE TessaryResult FONT_downloadEx(
    TessarySessionHandle *handle,
    const char *filename,
    TessaryFontFormatType font_format,
    ZORP_TICKET);

/* Sends a job that deletes the printer's file fonts/<name>. 0 says that the server took the job, not that there was such a font.
 * After -9 or -102 the job may have run; it is never sent twice. A cancel stops nothing but the wait for a lost connection.
 * -1, with nothing sent: the name is NULL, empty, "." or "..", holds a slash, a backslash or a control character, or is longer
 * than 986 bytes. */
ZORP_CLIENT ZORP_ONCE TessaryResult FONT_deleteEx(TessarySessionHandle *handle, const char *font_name, ZORP_TICKET);

/* Does nothing. It is there for programs that are linked against it. */
ZORP_PLAIN void pants_function(void);

/* --- Backup and restore of all fonts, to and from an archive named FONT1.DAT. */

/* With to_client or from_client set, path is a local directory that exists. With 0 the archive stays on the server, and
 * path is put in front of its name as it stands, so end a folder with "/". -1: path is NULL, or an empty local one.
 *
 * A local archive passes through a folder on the server that is named for the session, so run one such call at a time in
 * each. A backup gives TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH if it can't create the local file, and may leave a partial
 * one when it fails; with -10 less has come than the server had announced. A restore gives TESSARY_RESULT_FILE_NOT_FOUND
 * without the file. When the server's answer to it doesn't come, or you cancel it then, the server may still be reading the
 * archive, and the folder stays there until the session's next backup. Another restore replaces the archive in it. Give the
 * server time before either.
 *
 * Both report progress. After a cancel no further step begins, but the server may complete one that it has been asked for.
 * A cancelled step, and every restore that reaches the server, write a line to standard error. */
ZORP_CLIENT TessaryResult FONT_backup(
    TessarySessionHandle *handle,
    int32 to_client,
    const char *path,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult FONT_restore(
    TessarySessionHandle *handle,
    int32 from_client,
    const char *path,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(4, 4) void FONT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void FONT_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
