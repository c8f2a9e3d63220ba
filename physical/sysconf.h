// Remote calls of the SYSCONF family that only bodies written by hand make.
#pragma once

#include <zorp10/sysconf.h>

// Declares calls that save a server's system configuration to a file and restore it, whole or by
// category. A save gives back the name of its file in server_file, and a restore takes a file name
// as input. They work on a server handle and take no user name or password.
ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_SYSCONF_saveConfiguration(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                    ZORP_NEW char **server_file, ZORP_TICKET);

// n_categories goes in as the length of categories and comes out as the length of results, which
// hold a status for each category beside the overall result.
ZORP_PHYSICAL TessaryResult trpc_physical_SYSCONF_saveConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle, ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories), ZORP_INOUT int32 *n_categories, ZORP_NEW char **server_file,
    ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SYSCONF_restoreConfiguration(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                                 const char *filename, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE ZORP_VERDICT TessaryResult trpc_physical_SYSCONF_restoreConfigByCategories(
    ZORP_INOUT TessaryServerHandle *server_handle, ZORP_ARRAY(char *, categories, n_categories),
    ZORP_NEW_ARRAY(TessarySaveRestoreStatus, results, n_categories), ZORP_INOUT int32 *n_categories, const char *filename,
    ZORP_TICKET);

// results is one status despite its name: no count goes with it, so the caller provides room for a
// single TessaryEcsStatus.
ZORP_PHYSICAL TessaryResult trpc_physical_SYSCONF_getSystemConfiguration(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                         TessaryEcsFlags ecs_flags,
                                                                         TessaryEcsFileFormat file_format,
                                                                         const char *client_locale, ZORP_NEW char **filename,
                                                                         ZORP_OUT TessaryEcsStatus *results, ZORP_TICKET);

ZORP_END
