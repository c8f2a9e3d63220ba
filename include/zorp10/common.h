/* The types that all families share, and the result codes. */
#ifndef ZORP10_COMMON_H
#define ZORP10_COMMON_H

#include <stdint.h>

#include <zorp10/marks.h>

typedef int8_t int8;
typedef uint8_t uint8;
typedef int32_t int32;
typedef uint32_t uint32;
typedef int64_t int64;
typedef uint64_t uint64;
typedef float float32;
typedef uint8_t boolean; /* 0 is false, everything else true */

#define MSWSTDCALL

typedef struct TessaryServerHandle TessaryServerHandle;

/* One connection to one print server. A zeroed record is ready for a connect operation. Only the library writes it. */
struct TessaryServerHandle {
    char *hostname;
    char *username;
    char *password;
    int32 uid;             /* the core's connection number, above 0 while connected */
    int32 timeout_seconds; /* for each remote call; 0 or less: no limit */
    int32 trpc_version;
    int32 bridge;
    int32 dedicated_thread;
    int32 encrypted;
    const char *last_call;
    int32 use_lpc;
    void *bridge_context;
    TessaryServerHandle *self; /* the record's own address while the handle is valid */
};

/* A session with one service of a server. */
typedef struct TessarySessionHandle {
    int32 session_id;
    TessaryServerHandle *server_handle;
} TessarySessionHandle;

/* A call that runs in the background. NB_zero prepares one. */
typedef struct TessaryNBTicket {
    int64 ID; /* -1: not in use */
    TessaryServerHandle *server_handle;
} TessaryNBTicket;

#endif
