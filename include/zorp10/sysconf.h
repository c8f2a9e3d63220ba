/* The server's configuration: save it to a file, restore it, and print or fetch a report. */
#ifndef ZORP10_SYSCONF_H
#define ZORP10_SYSCONF_H

#include <zorp10/common.h>

ZORP_BEGIN

/* What became of one category. */
typedef enum TessarySaveRestoreStatus ZORP_INT32_ENUM {
    TESSARY_SAVE_RESTORE_STATUS_OK = 0 ZORP_MEANS("Operation completed successfully."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_UNKNOWN = -1 ZORP_MEANS("Specified category is unkown."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_NOT_FOUND = -2 ZORP_MEANS("Specified category not found in backup file."),
    TESSARY_SAVE_RESTORE_STATUS_WRONG_SYSINFO = -3 ZORP_MEANS("backup file has different product name with server."),
    TESSARY_SAVE_RESTORE_STATUS_DIFF_BRVERSION = -4 ZORP_MEANS("Backup file has different backup/restore verion with server."),
    TESSARY_SAVE_RESTORE_STATUS_CAT_DISABLE = -5 ZORP_MEANS("Specified category is not supported by server.")
} TessarySaveRestoreStatus;
ZORP_LOOKUPS(TessarySaveRestoreStatus);

/* The sections of a report. */
typedef enum TessaryEcsFlags ZORP_INT32_ENUM {
    SYSCONF_ECS_FLAG_ALL_SECTIONS = 0 ZORP_MEANS("Fetch all the information/section required for PLQ Setup-Summary."),
    SYSCONF_ECS_FLAG_SERVER_INFO = 1 ZORP_MEANS("Fetch Server Info."),
    SYSCONF_ECS_FLAG_SERVER_SETUP = 2 ZORP_MEANS("Fetch Server Setup."),
    SYSCONF_ECS_FLAG_NETWORK_SETUP = 4 ZORP_MEANS("Fetch Network Setup."),
    SYSCONF_ECS_FLAG_PRINTER_SETUP = 8 ZORP_MEANS("Fetch Printer Setup."),
    SYSCONF_ECS_FLAG_PRINTER_INFO = 16 ZORP_MEANS("Fetch Printer Info."),
    SYSCONF_ECS_FLAG_PRINTER_INSTALLED_OPTIONS = 32 ZORP_MEANS("Fetch Printer Installed Option."),
    SYSCONF_ECS_FLAG_SYSTEM_UPDATES = 64 ZORP_MEANS("Fetch System Updates.")
} TessaryEcsFlags;
ZORP_LOOKUPS(TessaryEcsFlags);

typedef enum TessaryEcsStatus ZORP_INT32_ENUM {
    TESSARY_ECS_OK = 0 ZORP_MEANS("ECS operation successful."),
    TESSARY_ECS_ERR = -1 ZORP_MEANS("ECS operation failed.")
} TessaryEcsStatus;
ZORP_LOOKUPS(TessaryEcsStatus);

typedef enum TessaryEcsFileFormat ZORP_INT32_ENUM {
    SYSCONF_ECS_PDF_FILE = 0 ZORP_MEANS("PDF Format"),
    SYSCONF_ECS_TEXT_FILE = 1 ZORP_MEANS("Text Format"),
    SYSCONF_ECS_XML_FILE = 2 ZORP_MEANS("XML Format")
} TessaryEcsFileFormat;
ZORP_LOOKUPS(TessaryEcsFileFormat);

/* Save. Categories carry the names that SYSCONF_listServerCategories gives. *n_categories is their number, then the
 * number of results. */
ZORP_REMOTE TessaryResult SYSCONF_listServerCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, categories, n_categories),
    ZORP_OUT int32 *n_categories,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_saveConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_saveConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

/* Leaves the file on the server and names it in *server_file. */
ZORP_CLIENT TessaryResult SYSCONF_saveConfigByCategoriesEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    ZORP_NEW char **server_file,
    ZORP_TICKET);

/* Restore. */

/* Not offered: it leaves its outputs as they are. */
ZORP_CLIENT TessaryResult SYSCONF_getFileCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, categories, n_categories),
    ZORP_OUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_restoreConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_restoreConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *filename,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult SYSCONF_restoreConfigByCategoriesEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories),
    ZORP_INOUT int32 *n_categories,
    const char *server_name,
    ZORP_TICKET);

/* Reports. */
ZORP_CLIENT TessaryResult SYSCONF_getSystemConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryEcsFlags ecs_flags,
    TessaryEcsFileFormat file_format,
    const char *client_locale,
    const char *filename,
    ZORP_OUT TessaryEcsStatus *results,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult SYSCONF_printSystemConfiguration(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAttributes *attributes,
    ZORP_OUT TessaryEcsStatus *results,
    ZORP_TICKET);

/* The interface's version, the library's and the server's. */
ZORP_VERSION(2, 2) void SYSCONF_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void SYSCONF_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
