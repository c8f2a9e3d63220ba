// Remote calls of the SERVER family that only bodies written by hand make.
#pragma once

#include <zorp10/server.h>

// Declares calls that ask a server about itself, stop or restart it, wipe it, and save or restore
// its configuration. They work on a server handle, without a session, so the ones that change the
// server, and saveConfiguration too, take a user name and password with the call itself. The plain
// queries take neither.
ZORP_BEGIN

ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_getInfo64(ZORP_INOUT TessaryServerHandle *server_handle,
                                                           ZORP_NEW TessaryServerInfo64 **info, ZORP_TICKET);

// product_id is set by the call, so the caller passes the address of a char pointer and not a
// buffer.
ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_getProductID(ZORP_INOUT TessaryServerHandle *server_handle,
                                                              ZORP_NEW char **product_id, ZORP_TICKET);

// Both figures are 64 bits wide because a disk easily exceeds 2147483647, the largest int32. Keep
// them in int64 when computing the used share from the two.
ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_getDiskInfo(ZORP_INOUT TessaryServerHandle *server_handle,
                                                             ZORP_OUT int64 *disk_free, ZORP_OUT int64 *disk_total, ZORP_TICKET);

// Gives three parallel arrays of num_servers entries: disk_free[i] and disk_total[i] belong to
// servers[i]. The count is purely an output, unlike the counts that also give the length of an
// input array.
ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_getDiskInfoEx(ZORP_INOUT TessaryServerHandle *server_handle,
                                                               ZORP_NEW_ARRAY(char *, servers, num_servers),
                                                               ZORP_NEW_ARRAY(int64, disk_free, num_servers),
                                                               ZORP_NEW_ARRAY(int64, disk_total, num_servers),
                                                               ZORP_OUT int32 *num_servers, ZORP_TICKET);

// The password carries ZORP_MASKED and the user name does not, here and in the other calls of this
// family that take both. JOBM's openSession marks both, so the markers cannot be copied blindly
// between families.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_restart(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                   ZORP_CREDENTIAL const char *username,
                                                                   ZORP_MASKED ZORP_CREDENTIAL const char *password, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_reboot(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                  ZORP_CREDENTIAL const char *username,
                                                                  ZORP_MASKED ZORP_CREDENTIAL const char *password, ZORP_TICKET);

// Joins the two calls above in one, with do_reboot choosing between them, and adds a delay that is
// counted in seconds.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_waitAndRestart(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                          ZORP_CREDENTIAL const char *username,
                                                                          ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                          boolean do_reboot, int32 delay_seconds, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_shutdown(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                    ZORP_CREDENTIAL const char *username,
                                                                    ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                    ZORP_TICKET);

// Takes no list or filter, so a caller cannot limit through the parameters what is cleared.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_clear(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                 ZORP_CREDENTIAL const char *username,
                                                                 ZORP_MASKED ZORP_CREDENTIAL const char *password, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_restoreDefaults(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                           ZORP_CREDENTIAL const char *username,
                                                                           ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                           ZORP_TICKET);

// Has the same parameters as restoreDefaults. The compiler cannot tell a mix-up of the two, so
// check the name when editing a call.
ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_restoreNetworkFactoryDefaults(
    ZORP_INOUT TessaryServerHandle *server_handle, ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_clearVideoMailboxJobs(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                                 ZORP_CREDENTIAL const char *username,
                                                                                 ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                                 ZORP_TICKET);

// The caller chooses filename, in contrast to the SYSCONF call of the same name, which gives back
// a file name in server_file. It lacks the ZORP_ONCE that restoreConfiguration has.
ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_saveConfiguration(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                   ZORP_CREDENTIAL const char *username,
                                                                   ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                   const char *filename, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_SERVER_restoreConfiguration(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                                ZORP_CREDENTIAL const char *username,
                                                                                ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                                const char *filename, ZORP_TICKET);

// The time comes in two parts, seconds and microseconds, named as in the POSIX timeval. Widen to
// 64 bits before joining them: 4295 seconds times 1000000 is 4295000000, already more than the
// 4294967295 that a uint32 can hold.
ZORP_PHYSICAL TessaryResult trpc_physical_SERVER_getTimeOfDay(ZORP_INOUT TessaryServerHandle *server_handle,
                                                              ZORP_OUT uint32 *tv_sec, ZORP_OUT uint32 *tv_usec, ZORP_TICKET);

ZORP_END
