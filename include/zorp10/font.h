/* The fonts of a server's printer devices. */
#ifndef ZORP10_FONT_H
#define ZORP10_FONT_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryFontType TessaryFontType;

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

struct TessaryFontType {
    char *name;
    TessaryServerPdlType pdl_type;
    TessaryFontAttrs attributes;
    TessaryFontFormatType format;
    int32 stroke_weight;
    int32 locked;
    char *filename;
};

/* Sessions. */
ZORP_CLIENT TessaryResult FONT_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FONT_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* List fonts. */
ZORP_REMOTE TessaryResult FONT_getFontList(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryFontFormatType font_format_mask,
    TessaryServerPdlType pdl_mask,
    ZORP_NEW_ARRAY(TessaryFontType *, fontlist, num_fonts),
    ZORP_OUT int32 *num_fonts,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FONT_getFontListEx(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryFontFormatType font_format_mask,
    TessaryServerPdlType pdl_mask,
    ZORP_NEW_ARRAY(char *, CMAPlist, num_fonts),
    ZORP_NEW_ARRAY(TessaryFontType *, fontlist, num_fonts),
    ZORP_OUT int32 *num_fonts,
    ZORP_TICKET);

/* Releases the records and the array, the latter whatever the count. A list of CMAPs goes to freeStringList. After a
 * disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult FONT_freeFontList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_BOUND(num_fonts) ZORP_ORIGINAL TessaryFontType **fontlist,
    int32 num_fonts,
    ZORP_TICKET);

/* Install and delete them. path and filename are local. */
ZORP_CLIENT TessaryResult FONT_download(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *filename,
    TessaryFontFormatType font_format,
    TessaryServerPdlType pdl,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FONT_delete(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *font_name,
    TessaryFontFormatType font_format,
    TessaryServerPdlType pdl,
    ZORP_TICKET);

/* Sends the font to the printer as a job. */
ZORP_CLIENT TessaryResult FONT_downloadEx(
    TessarySessionHandle *handle,
    const char *filename,
    TessaryFontFormatType font_format,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult FONT_deleteEx(TessarySessionHandle *handle, const char *font_name, ZORP_TICKET);

/* The whole font store in an archive, on the server or in a local directory. */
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

/* The interface's version, the library's and the server's. */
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
