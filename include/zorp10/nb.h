#ifndef ZORP10_NB_H
#define ZORP10_NB_H

#include <zorp10/common.h>

ZORP_BEGIN

ZORP_LOCAL TessaryResult NB_zero(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_cancel(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_block(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_waitForProgress(TessaryNBTicket *ticket, float32 percent_increment, int32 count_increment);

ZORP_LOCAL TessaryResult NB_checkTicket(
    TessaryNBTicket *ticket,
    ZORP_OUT float32 *percent,
    ZORP_OUT int32 *count,
    ZORP_OUT TessaryResult *result);

ZORP_LOCAL TessaryResult NB_updateProgress(TessaryNBTicket *ticket, float32 percent, int32 count);

ZORP_LOCAL TessaryResult NB_registerCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

ZORP_LOCAL TessaryResult NB_registerAuxCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

ZORP_LOCAL TessaryResult NB_registerProgressCallback(
    TessaryNBTicket *ticket,
    float32 percent_step,
    int32 count_step,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

ZORP_LOCAL TessaryResult NB_destroy(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_abandon(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_cancel_block_destroy(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_blockAndCheck(TessaryNBTicket *ticket, ZORP_OUT TessaryResult *result);

ZORP_CLIENT TessaryResult NB_spawn(TessaryResult (MSWSTDCALL *callback)(void *), void * local_state, ZORP_TICKET);

ZORP_VERSION(2, 0) void NB_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
