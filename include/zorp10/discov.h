#ifndef ZORP10_DISCOV_H
#define ZORP10_DISCOV_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryDiscoveredQuarnEx TessaryDiscoveredQuarnEx;
typedef struct TessaryDiscoveredQuarn TessaryDiscoveredQuarn;

struct TessaryDiscoveredQuarnEx {
    char *ip_address;
    char *server_name;
    ZORP_ARRAY(char *, device_pretty_names, num_devices);
    ZORP_ARRAY(char *, device_ugly_names, num_devices);
    int32 num_devices;
    TessaryAttributes *quarn_info;
};

struct TessaryDiscoveredQuarn {
    char *ip_address;
    char *server_name;
    char *device_name;
};

ZORP_VERSION(2, 3) void DISCOV_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_freeDiscoveredQuarnEx(TessaryDiscoveredQuarnEx *quarn, ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_freeDiscoveredQuarnExList(
    TessaryDiscoveredQuarnEx **quarns,
    int32 num_quarns,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_freeQuarnList(TessaryDiscoveredQuarn ***quarns, int32 num_quarns, ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_getQuarnList(
    int32 timeout_seconds,
    int32 packets_per_second,
    char *ip_lo,
    char *ip_hi,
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
    char *ip_lo,
    char *ip_hi,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_getQuarnListExCallback(
    int32 timeout_seconds,
    char *ip_lo,
    char *ip_hi,
    void (MSWSTDCALL *callback)(TessaryDiscoveredQuarn *, void *local_state),
    void * local_state,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult DISCOV_isHostLocal(char *host, ZORP_OUT int32 *flag, ZORP_TICKET);

ZORP_END

#endif
