/* Finds print servers on the local network, without a connection. */
#ifndef ZORP10_DISCOV_H
#define ZORP10_DISCOV_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryDiscoveredQuarnEx TessaryDiscoveredQuarnEx;
typedef struct TessaryDiscoveredQuarn TessaryDiscoveredQuarn;

/* A print server as it was found. What isn't known is NULL. */
struct TessaryDiscoveredQuarnEx {
    char *ip_address;
    char *server_name;
    ZORP_ARRAY(char *, device_pretty_names, num_devices);
    ZORP_ARRAY(char *, device_ugly_names, num_devices); /* the technical names of the same devices */
    int32 num_devices;
    TessaryAttributes *quarn_info;                      /* the server's versions */
};

struct TessaryDiscoveredQuarn {
    char *ip_address;
    char *server_name;
    char *device_name; /* the first device */
};

/* Search for timeout_seconds or until their ticket is cancelled, and give what was found by then. Asked are every address
 * from ip_lo to ip_hi (NULL: ip_lo alone); or the broadcast address of an ip_lo like 10.0.0.0/24 or 10.0.0.0/255.255.255.0;
 * or, when ip_lo is NULL, the whole local network. Servers listed in ./ovuwubo.ini are added. An address that can't be read
 * gives TESSARY_RESULT_BAD_PARAM after the same time. callback may be NULL; otherwise it gets each server once, as it answers
 * or at the end, in a record that is only lent. */

/* packets_per_second -1 means 5000, 0 no limit. extra_config has no effect. quarns, when given, is filled and must be
 * released whatever the result; without it num_quarns isn't written. */
ZORP_CLIENT TessaryResult DISCOV_getQuarnList(
    int32 timeout_seconds,
    int32 packets_per_second,
    const char *ip_lo,
    const char *ip_hi,
    TessaryAttributes *extra_config,
    void (MSWSTDCALL *callback)(TessaryDiscoveredQuarnEx *, void *local_state),
    void * local_state,
    ZORP_NEW_ARRAY(TessaryDiscoveredQuarnEx *, quarns, num_quarns),
    ZORP_OUT int32 *num_quarns,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_getQuarnListEx(
    int32 timeout_seconds,
    ZORP_NEW_ARRAY(TessaryDiscoveredQuarn *, quarns, num_quarns),
    ZORP_OUT int32 *num_quarns,
    const char *ip_lo,
    const char *ip_hi,
    ZORP_TICKET);

/* Its ticket shows no progress and can't be cancelled. */
ZORP_CLIENT TessaryResult DISCOV_getQuarnListExCallback(
    int32 timeout_seconds,
    const char *ip_lo,
    const char *ip_hi,
    void (MSWSTDCALL *callback)(TessaryDiscoveredQuarn *, void *local_state),
    void * local_state,
    ZORP_TICKET);

/* Releases one record that a search returned, with its names and attributes. */
ZORP_RELEASE TessaryResult DISCOV_freeDiscoveredQuarnEx(ZORP_ORIGINAL TessaryDiscoveredQuarnEx *quarn, ZORP_TICKET);

/* Releases the records. The array stays; release it with tessary_free. */
ZORP_RELEASE ZORP_KEEPS_ARRAY TessaryResult DISCOV_freeDiscoveredQuarnExList(
    ZORP_BOUND(num_quarns) ZORP_ORIGINAL TessaryDiscoveredQuarnEx **quarns,
    int32 num_quarns,
    ZORP_TICKET);

/* Releases the records and the array. *quarns keeps its value. */
ZORP_RELEASE TessaryResult DISCOV_freeQuarnList(
    ZORP_BOUND(num_quarns) ZORP_ORIGINAL TessaryDiscoveredQuarn ***quarns,
    int32 num_quarns,
    ZORP_TICKET);

/* Whether host is 127.0.0.1, this machine's name or the address of an interface that can broadcast. */
ZORP_CLIENT TessaryResult DISCOV_isHostLocal(const char *host, ZORP_OUT int32 *flag, ZORP_TICKET);

/* The interface's version. */
ZORP_VERSION(2, 3) void DISCOV_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
