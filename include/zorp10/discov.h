/* Finding print servers ("quarns") on the local IPv4 network, without a connection. The usual course:
 *
 *     TessaryDiscoveredQuarn **found = NULL;
 *     int32 count = 0;
 *     DISCOV_getQuarnListEx(3, &found, &count, NULL, NULL, NULL);
 *     ...                                       found[i]->ip_address is a host for INIT_connect
 *     DISCOV_freeQuarnList(&found, count, NULL);
 *
 * Mind the names: the operations with "Ex" give the short record, and the one without gives the record with "Ex".
 *
 * Each address is sent a probe (UDP port 9906) and an SNMP query. SNMP finds servers only once the environment variable
 * ZORP_SNMP_ENTERPRISE_ARC holds "1.3.6.1.4.1." and the number of their maker; ZORP_SNMP_COMMUNITY replaces the community
 * "tandem". Servers that ./ovuwubo.ini lists between ip_lo and ip_hi are added without being asked. A machine that has no
 * interface that can broadcast sends nothing at all. */
#ifndef ZORP10_DISCOV_H
#define ZORP10_DISCOV_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryDiscoveredQuarnEx TessaryDiscoveredQuarnEx;
typedef struct TessaryDiscoveredQuarn TessaryDiscoveredQuarn;

/* A print server as it was found. What isn't known is NULL: only one that has answered the probe has device_ugly_names and
 * quarn_info. That has the keys "trpc version", "serial number", "server version", "operating system", "build type" and
 * "VKT version". A server on this machine has the address "127.0.0.1". */
struct TessaryDiscoveredQuarnEx {
    char *ip_address;
    char *server_name;
    ZORP_ARRAY(char *, device_pretty_names, num_devices); /* for people */
    ZORP_ARRAY(char *, device_ugly_names, num_devices);   /* the technical names of the same devices */
    int32 num_devices;
    TessaryAttributes *quarn_info;
};

/* The short record of the same. */
struct TessaryDiscoveredQuarn {
    char *ip_address;
    char *server_name;
    char *device_name; /* the first device's name for people; NULL without devices */
};

/* --- Searching. Where:
 *
 *     ip_lo NULL                                      by a broadcast on every interface
 *     ip_lo "10.0.0.0/24", "10.0.0.0/255.255.255.0"   by a broadcast to that network
 *     ip_lo "10.0.0.5", ip_hi "10.0.1.9"              at every address from one to the other; ip_hi NULL: at ip_lo alone
 *
 * A search always takes timeout_seconds and one more for late answers, also when it ends with -1 for an address that can't be
 * read. Its ticket counts the seconds. A cancel ends it early, with result 0 and what was found by then.
 *
 * An array has each server once, the last one found first, and is NULL when there is none. A callback may be NULL. It gets each
 * server once, as that answers the probe or else at the end, and none after a cancel. Its record is only lent. */

/* Full records, by callback, as an array or both. packets_per_second limits the sending, two packets an address: -1 means 5000,
 * 0 no limit. extra_config has no effect. The array is filled whatever the result; release it with
 * DISCOV_freeDiscoveredQuarnExList and then tessary_free. With quarns NULL, *num_quarns isn't written either. */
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

/* Short records as an array, for DISCOV_freeQuarnList. Both outputs must be given. After a failure *quarns is as it was,
 * whatever *num_quarns says. */
ZORP_CLIENT TessaryResult DISCOV_getQuarnListEx(
    int32 timeout_seconds,
    ZORP_NEW_ARRAY(TessaryDiscoveredQuarn *, quarns, num_quarns),
    ZORP_OUT int32 *num_quarns,
    const char *ip_lo,
    const char *ip_hi,
    ZORP_TICKET);

/* Short records by callback. Its ticket shows no progress, and a cancel has no effect. */
ZORP_CLIENT TessaryResult DISCOV_getQuarnListExCallback(
    int32 timeout_seconds,
    const char *ip_lo,
    const char *ip_hi,
    void (MSWSTDCALL *callback)(TessaryDiscoveredQuarn *, void *local_state),
    void * local_state,
    ZORP_TICKET);

/* --- Releasing what a search has handed out. */

/* One full record, with its names and attributes. */
ZORP_RELEASE TessaryResult DISCOV_freeDiscoveredQuarnEx(ZORP_ORIGINAL TessaryDiscoveredQuarnEx *quarn, ZORP_TICKET);

/* The full records of an array. The array stays; release it with tessary_free. */
ZORP_RELEASE ZORP_KEEPS_ARRAY TessaryResult DISCOV_freeDiscoveredQuarnExList(
    ZORP_BOUND(num_quarns) ZORP_ORIGINAL TessaryDiscoveredQuarnEx **quarns,
    int32 num_quarns,
    ZORP_TICKET);

/* The short records and their array. Pass the address of your variable, which keeps its value. */
ZORP_RELEASE TessaryResult DISCOV_freeQuarnList(
    ZORP_BOUND(num_quarns) ZORP_ORIGINAL TessaryDiscoveredQuarn ***quarns,
    int32 num_quarns,
    ZORP_TICKET);

/* --- This machine. */

/* *flag is 1 when host is "127.0.0.1", this machine's name or the address of one of its interfaces that can broadcast. The
 * texts are only compared, so "localhost" gives 0. */
ZORP_CLIENT TessaryResult DISCOV_isHostLocal(const char *host, ZORP_OUT int32 *flag, ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(2, 3) void DISCOV_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
